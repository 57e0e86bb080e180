import { readFileSync } from "node:fs";
import { join } from "node:path";

/** Server of a build without a flavour or an override. */
export const PRODUCTION_SERVER = "https://velmo.example";
/** Application id of the released application on macOS and Windows. Another application with the same id would open Velmo. */
export const VELMO_APP_ID = "example.velmo.velmo";
export const TEST_SERVER_PORT = 47390;
const PRODUCTION_HOSTS = new Set(["velmo.example", "www.velmo.example", "192.0.2.10", "192.0.2.11"]);
export const DEV_ONLY_ENV = ["VELMO_DESKTOP_URL", "VELMO_DESKTOP_UI_URL", "VELMO_CODE_PROXY_URL", "VELMO_OPENCODE_BIN"] as const;

export type Flavor = {
  staging: boolean;
  test: boolean;
  preview: boolean;
  /** Installed next to the released application, with its own name and data, and without updates, analytics and links. */
  separate: boolean;
  /** Application id on macOS and Windows. */
  appId: string;
  name: string;
  title: string;
  appUrl: string | null;
  localServerPort: number | null;
};

const NORMAL: Flavor = {
  staging: false,
  test: false,
  preview: false,
  separate: false,
  appId: VELMO_APP_ID,
  name: "Velmo",
  title: "Velmo",
  appUrl: null,
  localServerPort: null,
};

/** Reads the flavour from `flavor.json` in a folder. Without a valid file, it is the released application. */
export function readFlavor(folder: string): Flavor {
  let file: { name?: unknown; appUrl?: unknown; port?: unknown };
  try {
    file = JSON.parse(readFileSync(join(folder, "flavor.json"), "utf8")) ?? {};
  } catch {
    return NORMAL;
  }
  if (file.name === "preview") {
    const host = new URL(PRODUCTION_SERVER).hostname;
    const title = `Velmo Preview - PREVIEW (new desktop code, real ${host} account)`;
    const appId = `${VELMO_APP_ID}-preview`;
    return { ...NORMAL, preview: true, separate: true, appId, name: "Velmo Preview", title, appUrl: PRODUCTION_SERVER };
  }
  if (file.name === "test") {
    const port = "port" in file ? file.port : TEST_SERVER_PORT;
    if (typeof port !== "number" || !Number.isInteger(port) || port < 1024 || port > 65535) return NORMAL;
    return {
      ...NORMAL,
      test: true,
      separate: true,
      appId: `${VELMO_APP_ID}-test`,
      name: "Velmo Test",
      title: "Velmo Test - TEST (local server, not production)",
      appUrl: `http://127.0.0.1:${port}`,
      localServerPort: port,
    };
  }
  const appUrl = trimAddress(file.appUrl);
  if (file.name !== "staging" || !/^https?:\/\/[^/\s]+$/.test(appUrl) || isProduction(appUrl)) return NORMAL;
  return {
    ...NORMAL,
    staging: true,
    separate: true,
    appId: `${VELMO_APP_ID}-staging`,
    name: "Velmo Staging",
    title: "Velmo Staging - STAGING (not production)",
    appUrl,
  };
}

export function isProduction(address: string): boolean {
  return URL.canParse(address) && PRODUCTION_HOSTS.has(new URL(address).hostname.toLowerCase());
}

/**
 * Returns the server of a build. An override can't change the server of a test or preview build, nor connect a separate build to
 * production.
 */
export function desktopServer(override: string | null | undefined, flavor: Flavor): string {
  if ((flavor.test || flavor.preview) && flavor.appUrl) return flavor.appUrl;
  const wanted = override?.trim() ?? "";
  const allowed = flavor.separate && isProduction(wanted) ? "" : wanted;
  return trimAddress(allowed || flavor.appUrl || PRODUCTION_SERVER);
}

/** Returns a variable that only works in development. An installed application ignores it. */
export function devOverride(env: NodeJS.ProcessEnv, name: string, packaged: boolean): string | undefined {
  if (packaged || !(DEV_ONLY_ENV as readonly string[]).includes(name)) return undefined;
  return env[name] || undefined;
}

export function trimAddress(address: unknown): string {
  if (typeof address !== "string") return "";
  let end = address.trim().length;
  const text = address.trim();
  while (text[end - 1] === "/") end--;
  return text.slice(0, end);
}

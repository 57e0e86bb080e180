import { createHash } from "node:crypto";
import { EventEmitter } from "node:events";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { createConnection, createServer, type Server } from "node:net";
import { homedir, tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";

type PathName = "home" | "appData" | "userData" | "sessionData" | "temp" | "exe" | "downloads" | "documents" | "desktop" | "logs";

/** Event object for listeners that may prevent the default action. */
export class Preventable {
  defaultPrevented = false;
  preventDefault = () => {
    this.defaultPrevented = true;
  };
}

const manifest = readManifest();
// Set the resources folder of an installed application, as Electron does.
if (basename(dirname(manifest.folder)) === "resources") {
  Object.defineProperty(process, "resourcesPath", { value: dirname(manifest.folder) });
}

function readManifest(): { folder: string; name: string; version: string } {
  for (let folder = resolve(dirname(process.argv[1] ?? ".")); ; folder = dirname(folder)) {
    const file = join(folder, "package.json");
    if (existsSync(file)) {
      const { name, productName, version } = JSON.parse(readFileSync(file, "utf8"));
      return { folder, name: productName ?? name, version: version ?? "0.0.0" };
    }
    if (folder === dirname(folder)) return { folder: process.cwd(), name: "Velmo", version: "0.0.0" };
  }
}

/** Functions of `window.ts` that the application calls. `window.ts` assigns them, which avoids a circular import. */
export const windows = {
  closeAll: () => true as boolean,
  refresh: async () => {},
  shutDown: async () => {},
};

/** Maximum length in bytes of a socket's path on Linux and macOS. */
const MAX_SOCKET_PATH = 103;

/**
 * The address of the socket that only one instance can bind. It is in the data folder, which is private: another account could bind an
 * address elsewhere first, and block the start.
 */
function lockAddress(folder: string): string {
  const path = join(folder, "instance.sock");
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH) return path;
  const name = `velmo-${createHash("sha256").update(folder).digest("hex").slice(0, 24)}`;
  return process.platform === "linux" ? `\0${name}` : join(tmpdir(), name);
}

/** Whether a process has bound this socket. Linux only. Elsewhere returns false, and the single-instance lock doesn't work. */
const isBound = (path: string) =>
  process.platform === "linux" &&
  readFileSync("/proc/net/unix", "utf8")
    .split("\n")
    .some((line) => line.endsWith(` ${path}`));

class App extends EventEmitter {
  readonly isPackaged = Boolean(process.resourcesPath);
  readonly dock: { setIcon: (icon: unknown) => void; bounce: (kind: "critical") => number } | undefined = undefined;
  /** Whether windows are shown on a screen. Without one everything works the same way in headless mode. */
  readonly hasScreen = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
  #name = manifest.name;
  #paths: Partial<Record<PathName, string>> = {};
  #ready: Promise<void>;
  #isReady = false;
  #lock: Server | null = null;
  #quitting = false;
  #ended = false;
  #skipErrorBox: (() => void) | null = null;

  /** Resolves when the person has closed the last error box. The process exits only then. */
  errorBoxClosed: () => Promise<unknown> = async () => {};

  readonly commandLine = {
    appendSwitch: (name: string) => void this.#switches.push(`--${name}`),
    hasSwitch: (name: string) => this.#switches.some((item) => item === `--${name}` || item.startsWith(`--${name}=`)),
    getSwitchValue: (name: string) => this.#switches.find((item) => item.startsWith(`--${name}=`))?.slice(name.length + 3) ?? "",
    forChromium: () => this.#switches,
  };
  #switches = process.argv.slice(2).filter((item) => item.startsWith("--"));

  constructor() {
    super();
    // Emit `ready` one turn later, so that modules can still run code that must come before it.
    this.#ready = new Promise((done) =>
      setImmediate(() => {
        this.#isReady = true;
        done();
        if (!this.#quitting) this.emit("ready", new Preventable());
      }),
    );
  }

  whenReady = () => this.#ready;
  isReady = () => this.#isReady;
  getName = () => this.#name;
  setName = (name: string) => {
    this.#name = name;
  };
  get name() {
    return this.#name;
  }
  set name(name: string) {
    this.#name = name;
  }
  getVersion = () => manifest.version;
  getAppPath = () => manifest.folder;
  getLocale = () => Intl.DateTimeFormat().resolvedOptions().locale;
  setAsDefaultProtocolClient = (_scheme: string) => false;
  setAppUserModelId = (_id: string) => {};
  focus = (_options?: { steal: boolean }) => {};

  getPath(name: PathName): string {
    const chosen = this.#paths[name];
    if (chosen) return chosen;
    const home = homedir();
    switch (name) {
      case "home":
        return home;
      case "appData":
        return process.env.XDG_CONFIG_HOME || join(home, ".config");
      case "userData":
      case "sessionData":
        return join(this.getPath("appData"), this.#name);
      case "temp":
        return tmpdir();
      case "exe":
        return process.execPath;
      case "logs":
        return join(this.getPath("userData"), "logs");
      default:
        return join(home, name[0]!.toUpperCase() + name.slice(1));
    }
  }

  setPath(name: PathName, path: string) {
    this.#paths[name] = path;
  }

  /** Allows one instance per data folder. A later instance sends its arguments to the first one, gets false, and must quit. */
  requestSingleInstanceLock(): boolean {
    if (this.#lock) return true;
    const folder = this.getPath("userData");
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const address = lockAddress(folder);
    // A crash leaves the socket's file behind.
    if (!address.startsWith("\0") && !isBound(address)) rmSync(address, { force: true });
    const server = createServer((socket) => {
      let text = "";
      socket.on("data", (chunk) => {
        text += chunk;
      });
      socket.on("error", () => {});
      socket.on("end", async () => {
        const { argv, cwd } = JSON.parse(text || "{}");
        await windows.refresh();
        this.emit("second-instance", new Preventable(), argv ?? [], cwd ?? "", undefined);
      });
    });
    // Binding a local socket is synchronous, so the result is known when `listen` returns.
    let free = true;
    server.on("error", () => {
      free = false;
    });
    server.listen(address);
    if (!server.listening) free = false;
    if (!free) {
      const other = createConnection(address);
      other.on("error", () => {});
      other.end(JSON.stringify({ argv: process.argv, cwd: process.cwd() }));
      return false;
    }
    server.unref();
    this.#lock = server;
    // Closing deletes the socket's file.
    process.once("exit", () => this.releaseSingleInstanceLock());
    return true;
  }

  releaseSingleInstanceLock() {
    this.#lock?.close();
    this.#lock = null;
  }

  quit = () => {
    // Quitting was requested again while an error box is open: don't wait for an answer any longer.
    if (this.#ended) return this.#skipErrorBox?.();
    const event = new Preventable();
    this.emit("before-quit", event);
    if (event.defaultPrevented) return;
    this.#quitting = true;
    if (!windows.closeAll()) {
      this.#quitting = false;
      return;
    }
    this.#leave();
  };

  exit = (code = Number(process.exitCode ?? 0)) => {
    this.#ended = true;
    this.emit("quit", new Preventable(), code);
    const skipped = new Promise<void>((resolve) => {
      this.#skipErrorBox = resolve;
    });
    void Promise.race([this.errorBoxClosed(), skipped])
      .then(() => windows.shutDown())
      .finally(() => process.exit(code));
  };

  /** Called after the last window was closed. Quits the application, unless `window-all-closed` has a listener. */
  lastWindowClosed() {
    if (this.#quitting) return;
    if (!this.emit("window-all-closed")) this.quit();
  }

  #leave() {
    const event = new Preventable();
    this.emit("will-quit", event);
    if (event.defaultPrevented) {
      this.#quitting = false;
      return;
    }
    this.exit();
  }
}

export const app = new App();

/** How the mobile runtime is started. */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { writeFileAtomic } from "../../common/atomic-write.ts";
import type { PhoneServer } from "../phone-server.ts";
import { stripJsonComments, velmoRuntimeConfig } from "./model-config.ts";

type Given = {
  home: string;
  guardFolder: string;
  server: Pick<PhoneServer, "guardUrl" | "guardToken">;
  /** Which phone it drives, and how it reaches its models. */
  environment?: Record<string, string>;
};

/** Never without the guard, which Python finds first in its search path. */
export const runtimeCommand = ({ home, guardFolder, server, environment }: Given) => ({
  command: [join(home, ".venv/bin/python"), "-m", "mcp_server"],
  // Python looks for the module here first: a project has no say in what drives the phone.
  cwd: home,
  environment: {
    ...environment,
    PYTHONPATH: `${guardFolder}:${home}`,
    OOAHZ_GCZMF_GUARD_URL: server.guardUrl,
    OOAHZ_GCZMF_GUARD_TOKEN: server.guardToken,
  },
});
export type RuntimeCommand = ReturnType<typeof runtimeCommand>;

/**
 * The variables by which the runtime reaches the person's models; none when its own configuration can't be read. Its name for the
 * variable that leads to another configuration is made of its package's name and the configuration file's.
 */
export function modelRoute(home: string, file: string, proxy: { url: string; key: string }): Record<string, string> {
  try {
    const configuration = readdirSync(join(home, "config")).find((name) => name.endsWith(".jsonc"));
    const itsPackage = readdirSync(home).find((name) => existsSync(join(home, name, "mcp/action_session.py")));
    if (!configuration || !itsPackage) throw new Error("it has no configuration that Velmo knows");
    const text = readFileSync(join(home, "config", configuration), "utf8");
    const config = velmoRuntimeConfig(JSON.parse(stripJsonComments(text)));
    writeFileAtomic(file, `${JSON.stringify(config, null, 2)}\n`);
    const variable = `${itsPackage}_${configuration.split(".", 1)[0]}`.toUpperCase().replace(/\W/g, "_");
    return { OPENAI_BASE_URL: `${proxy.url}/phone`, OPENAI_API_KEY: proxy.key, [variable]: file };
  } catch (error) {
    console.warn("[velmo] could not prepare the mobile runtime config:", (error as Error).message);
    return {};
  }
}

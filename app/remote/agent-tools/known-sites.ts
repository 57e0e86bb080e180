/** The websites that a server is known to serve: those that the person confirmed, and those that the first look found. */
import type { KnownLook } from "../server-context.ts";
import type { ServerRecord } from "../server-profile.ts";

const LABEL = "[a-z\\d](?:[a-z\\d-]*[a-z\\d])?";
const PUBLIC_NAME = new RegExp(`^(?!\\d{1,3}(?:\\.\\d{1,3}){3}$)(?!.*\\.(?:localhost|invalid|local)$)${LABEL}(?:\\.${LABEL})+$`);

const bareName = (host: string) => host.toLowerCase().replace(/^www\./, "");

/** The public host names in the text of a first look, each once. */
export function siteHostsOf(text: string): string[] {
  const found = new Set<string>();
  const add = (name: string) => {
    const host = bareName(name.trim()).replace(/\.$/, "");
    if (host.length <= 253 && PUBLIC_NAME.test(host)) found.add(host);
  };
  let section = "";
  for (const line of text.split("\n")) {
    section = /^##\s+(.*)/.exec(line)?.[1]?.toLowerCase() ?? section;
    const served = /^\s*(?:server_?name|serveralias)\s+(\S.*)/i.exec(line)?.[1];
    for (const name of served?.split(/[\s;]+/) ?? []) add(name);
    if (!section.startsWith("site addresses")) continue;
    for (const [, host = ""] of line.matchAll(/https?:\/\/([^\s/:?#"']+)/gi)) add(host);
  }
  return [...found];
}

/** The bare host names of a server's sites. */
export function sitesOf(host: ServerRecord, look: KnownLook | null): string[] {
  const saved = [...(host.sites ?? []), host.previewUrl ?? ""].flatMap((address) =>
    URL.canParse(address) ? [bareName(new URL(address).hostname)] : [],
  );
  return [...new Set([...saved, ...siteHostsOf(look?.text ?? "")])];
}

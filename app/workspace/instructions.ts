/** The agent's instructions: a core that goes with every message, and groups that only some messages need. */
export type Instructions = { core: string; groups: Record<string, string> };

const GROUP = /<!-- group:([a-z]+) -->\n([\s\S]*?)<!-- \/group:\1 -->\n?/g;

/** Splits the instruction file at its group markers. Without markers, all of it is the core. */
export function splitInstructions(markdown = ""): Instructions {
  const groups: Record<string, string> = {};
  const core = markdown.replaceAll("\r\n", "\n").replace(GROUP, (_block, name: string, text: string) => {
    groups[name] = text.trim();
    return "";
  });
  return { core: core.replace(/\n{3,}/g, "\n\n"), groups };
}

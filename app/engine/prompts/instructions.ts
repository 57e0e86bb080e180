/** The agent's instructions: a core for every message, and groups that only some messages need. */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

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

/** Reads the instructions that ship with the application, again at each call. */
export function createInstructions(shippedFile: string) {
  return {
    instructionGroups(): Instructions {
      try {
        return splitInstructions(readFileSync(shippedFile, "utf8"));
      } catch {
        return splitInstructions();
      }
    },
    /** Writes the core to a file for the engine and returns its path. If that fails, returns the path of the complete instructions. */
    instructionsPath(engineFolder: string): string {
      const file = join(engineFolder, "velmo-app-builder.md");
      try {
        const { core } = splitInstructions(readFileSync(shippedFile, "utf8"));
        mkdirSync(engineFolder, { recursive: true });
        writeFileSync(file, core);
        return file;
      } catch {
        return shippedFile;
      }
    },
  };
}

/** Project settings that an export needs and that Godot doesn't enable itself. */

const SECTION = "[rendering]";
const KEY = "textures/vram_compression/import_etc2_astc";
export const TURNED_ON = `Turned on ${KEY} in project.godot: macOS, iOS and Android exports need ETC2/ASTC textures.`;

/** Returns `project.godot` with the texture format that macOS exports need. Null if the project already has the setting, with any value. */
export function withMacTextures(project: string): string | null {
  if (new RegExp(`^${KEY}[ \\t]*=`, "m").test(project)) return null;
  const line = `${KEY}=true`;
  const lines = project.split("\n");
  const header = lines.findIndex((text) => text.trim() === SECTION);
  if (header < 0) return `${project.replace(/\n*$/, "\n")}\n${SECTION}\n\n${line}\n`;
  const next = lines.findIndex((text, index) => index > header && /^\[.*\]\s*$/.test(text));
  let end = next < 0 ? lines.length : next;
  while (end > header + 1 && !lines[end - 1]!.trim()) end--;
  return lines.toSpliced(end, 0, line).join("\n");
}

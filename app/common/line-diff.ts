/**
 * A short diff of two texts, for people and for the agent: hunks headed "@@ line 12 @@", lines marked " ", "-" or "+".
 * `before` is null when there was no file. Texts too large to compare give one line that says so. It uses nothing from outside
 * of itself, so that a thread can be started from its own text.
 */
export function lineDiff(before: string | null, after: string, { context = 3, maxCells = 4_000_000 } = {}): string {
  const old = before === null ? [] : before.split("\n");
  // A new file's last line break ends its last line and begins no other.
  const now = (before === null ? after.replace(/\n$/, "") : after).split("\n");
  if (old.length * now.length > maxCells) {
    return `(${old.length} lines → ${now.length} lines; too large to show line by line)`;
  }
  if (before === after) return "(no changes)";

  let start = 0;
  while (start < old.length && start < now.length && old[start] === now[start]) start++;
  let alike = 0;
  while (alike < Math.min(old.length, now.length) - start && old.at(-1 - alike) === now.at(-1 - alike)) alike++;
  const oldEnd = old.length - alike;
  const nowEnd = now.length - alike;
  const common = commonLengths(old.slice(start, oldEnd), now.slice(start, nowEnd));
  const width = nowEnd - start + 1;

  const steps: { mark: " " | "-" | "+"; text: string; line: number }[] = [];
  let i = 0;
  let j = 0;
  while (i < old.length || j < now.length) {
    const line = i;
    if (i === oldEnd && j === nowEnd) {
      for (; i < old.length; i++, j++) steps.push({ mark: " ", text: old[i]!, line: i });
      break;
    }
    if (i < oldEnd && j < nowEnd && old[i] === now[j]) {
      steps.push({ mark: " ", text: old[i++]!, line });
      j++;
      continue;
    }
    const cell = (i - start) * width + (j - start);
    if (j < nowEnd && (i === oldEnd || common[cell + 1]! > common[cell + width]!)) {
      steps.push({ mark: "+", text: now[j++]!, line });
    } else {
      steps.push({ mark: "-", text: old[i++]!, line });
    }
  }

  const shown = new Uint8Array(steps.length);
  steps.forEach((step, at) => {
    if (step.mark !== " ") shown.fill(1, Math.max(0, at - context), at + context + 1);
  });
  const lines: string[] = [];
  steps.forEach((step, at) => {
    if (!shown[at]) return;
    if (!shown[at - 1]) lines.push(`@@ line ${step.line + 1} @@`);
    lines.push(step.mark + step.text);
  });
  return lines.join("\n");

  /** For each pair of positions, how many lines the rest of both texts have in common, in order. */
  function commonLengths(old: string[], now: string[]): Uint32Array {
    // Numbers compare faster than lines, millions of times over.
    const numbers = new Map<string, number>();
    const numbered = (lines: string[]) =>
      Uint32Array.from(lines, (line) => {
        const known = numbers.get(line) ?? numbers.size;
        numbers.set(line, known);
        return known;
      });
    const a = numbered(old);
    const b = numbered(now);
    const width = b.length + 1;
    const cells = new Uint32Array((a.length + 1) * width);
    for (let i = a.length - 1; i >= 0; i--) {
      const row = i * width;
      for (let j = b.length - 1; j >= 0; j--) {
        const below = cells[row + width + j]!;
        const right = cells[row + j + 1]!;
        cells[row + j] = a[i] === b[j] ? cells[row + width + j + 1]! + 1 : Math.max(below, right);
      }
    }
    return cells;
  }
}

const ESCAPES: Record<string, string> = { n: "\n", t: "\t", r: "\r", b: "\b", f: "\f" };

/**
 * Incremental JSON parser for streamed tool arguments. Emits the pieces of top-level strings as they arrive. Reads each character once, so
 * the time is linear in the file's length.
 */
export function createArgumentReader(told: (field: string, piece: string, done: boolean) => void) {
  let depth = 0;
  let inText = false;
  let isKey = true;
  let key = "";
  let piece = "";
  /** An incomplete escape sequence after a backslash. */
  let escaped: string | null = null;

  function add(text: string) {
    if (depth !== 1) return;
    if (isKey) key += text;
    else piece += text;
  }
  function decode(character: string) {
    escaped += character;
    if (escaped!.startsWith("u")) {
      if (escaped!.length < 5) return;
      add(String.fromCharCode(Number.parseInt(escaped!.slice(1), 16) || 0xfffd));
    } else add(ESCAPES[character] ?? character);
    escaped = null;
  }

  return function push(delta: string) {
    for (const character of delta) {
      if (escaped !== null) decode(character);
      else if (inText) {
        if (character === "\\") escaped = "";
        else if (character !== '"') add(character);
        else {
          inText = false;
          if (depth === 1 && !isKey) {
            told(key, piece, true);
            piece = "";
          }
        }
      } else if (character === '"') {
        inText = true;
        if (depth === 1 && isKey) key = "";
      } else if (character === "{" || character === "[") depth++;
      else if (character === "}" || character === "]") depth--;
      else if (depth === 1 && character === ":") isKey = false;
      else if (depth === 1 && character === ",") isKey = true;
    }
    // Hold back half of a surrogate pair until the other half arrives.
    const whole = /[\ud800-\udbff]$/.test(piece) ? piece.slice(0, -1) : piece;
    if (whole) told(key, whole, false);
    piece = piece.slice(whole.length);
  };
}

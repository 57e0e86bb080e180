import { stripAnsi } from "../../common/redact.ts";

/** The address on this computer that a line of a dev server's output names, ready to open. */
export function findLocalUrl(line: string): string | null {
  const found = /https?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])(?::\d+)?(?:\/[^\s"'<>)]*)?/i.exec(
    stripAnsi(line),
  )?.[0];
  return found?.replace("0.0.0.0", "localhost").replace(/[.,;]+$/, "") ?? null;
}

import type { ParsedKey } from "ssh2";

type Sign = (data: Buffer, hash: string | undefined, done: (error: Error | null, signature?: Buffer) => void) => void;

/** A key to offer. Its private half is asked for only when the server would take it. */
export type OfferedKey = {
  label: string;
  publicKey: ParsedKey;
  /** Absent while the key is locked: then the server is only asked whether it would take it. */
  sign?: Sign;
  /** The key's own program asks the person before it signs. */
  inAgent?: boolean;
};

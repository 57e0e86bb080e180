import type { ParsedKey } from "ssh2";

type Sign = (data: Buffer, hash: string | undefined, done: (error: Error | null, signature?: Buffer) => void) => void;

/** A key to offer to a server. The private key is used only if the server accepts the public one. */
export type OfferedKey = {
  label: string;
  publicKey: ParsedKey;
  /** Missing if the key is locked. The server is then only asked whether it would accept the key. */
  sign?: Sign;
  /** Whether the key is in an SSH agent, which may ask the person before signing. */
  inAgent?: boolean;
};

import type { RpcSessionOptions } from "capnweb";
import { rpcMessageProblem } from "../app/common/rpc-message-check.ts";
import { isLong } from "./memory-quota.ts";
import { PublicError } from "./public-error.ts";

type TextChannel = {
  send: (text: string) => void;
  receive: () => Promise<string>;
  /** Called between the steps of processing a long message. */
  pause?: () => Promise<void>;
  /** Returns the message that replaces an unsafe one. By default, an unsafe message ends the session. */
  replaceUnsafe?: (text: string) => string;
  abort?: () => void;
};

/** RPC transport for messages of untrusted clients. */
export function createJsonTransport(
  { send, receive, pause, replaceUnsafe, abort }: TextChannel,
  { limits }: RpcSessionOptions = {},
) {
  return {
    encodingLevel: "jsonCompatible" as const,
    send(message: unknown) {
      const text = JSON.stringify(message);
      send(text);
      return text.length;
    },
    async receive(): Promise<unknown> {
      const text = await receive();
      if (text.length > (limits?.maxMessageSize ?? Number.POSITIVE_INFINITY))
        throw new PublicError("That is too much for one call.");
      if (isLong(text)) await pause?.();
      const message: unknown = JSON.parse(text);
      if (isLong(text)) await pause?.();
      const problem = rpcMessageProblem(message);
      if (problem && replaceUnsafe) return JSON.parse(replaceUnsafe(text));
      if (problem) throw new PublicError(problem);
      if (isLong(text)) await pause?.();
      return message;
    },
    abort,
  };
}

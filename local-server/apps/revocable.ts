import { RpcSession, type RpcStub, type RpcTarget } from "capnweb";
import { PublicError } from "../public-error.ts";

/** The error for people whose access has ended. */
export const accessEndedError = ({ reason }: AbortSignal): PublicError =>
  reason instanceof PublicError ? reason : new PublicError("Invalid session token");

/** A message queue for one direction of an RPC connection. `cut` closes it and drops all waiting messages. */
export function createMessageQueue<Message>() {
  const waiting: Message[] = [];
  let reader: { take: (message: Message) => void; fail: (reason: unknown) => void } | null = null;
  let end: { reason: unknown } | null = null;
  return {
    send(message: Message) {
      if (end) return;
      if (!reader) return void waiting.push(message);
      reader.take(message);
      reader = null;
    },
    /** Resolves with the next message. Only one call may be pending. */
    receive: () =>
      new Promise<Message>((take, fail) => {
        if (end) fail(end.reason);
        else if (waiting.length) take(waiting.shift()!);
        else reader = { take, fail };
      }),
    cut(reason: unknown) {
      end ??= { reason };
      waiting.length = 0;
      reader?.fail(reason);
    },
  };
}

/**
 * An RPC stub that can be revoked. When `ended` aborts, pending calls fail, and so do all objects that were passed through them in either
 * direction, such as stored callbacks.
 */
export function createRevocableStub<Target extends RpcTarget>(ended: AbortSignal, target: Target): RpcStub<Target> {
  const [there, back] = [createMessageQueue<unknown>(), createMessageQueue<unknown>()];
  const encodingLevel = "structuredClonable";
  new RpcSession({ encodingLevel, send: back.send, receive: there.receive }, target);
  const cut = () => [there, back].forEach((lane) => void lane.cut(accessEndedError(ended)));
  if (ended.aborted) cut();
  else ended.addEventListener("abort", cut, { once: true });
  return new RpcSession<Target>({ encodingLevel, send: there.send, receive: back.receive }).getRemoteMain() as RpcStub<Target>;
}

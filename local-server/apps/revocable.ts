import { RpcSession, type RpcStub, type RpcTarget } from "capnweb";
import { PublicError } from "../public-error.ts";

/** What somebody is told whose access has ended. */
export const whyEnded = ({ reason }: AbortSignal): PublicError =>
  reason instanceof PublicError ? reason : new PublicError("Invalid session token");

/** One direction of a connection. What is still on its way when it is cut never arrives. */
export function createLane<Message>() {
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
    /** One at a time. */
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
 * The object, lent until the signal: then calls under way fail, and so does whatever came through them in either direction, such
 * as callbacks that the object kept.
 */
export function lendUntil<Target extends RpcTarget>(ended: AbortSignal, target: Target): RpcStub<Target> {
  const [there, back] = [createLane<unknown>(), createLane<unknown>()];
  const encodingLevel = "structuredClonable";
  new RpcSession({ encodingLevel, send: back.send, receive: there.receive }, target);
  const cut = () => [there, back].forEach((lane) => void lane.cut(whyEnded(ended)));
  if (ended.aborted) cut();
  else ended.addEventListener("abort", cut, { once: true });
  return new RpcSession<Target>({ encodingLevel, send: there.send, receive: back.receive }).getRemoteMain() as RpcStub<Target>;
}

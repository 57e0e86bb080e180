import { RpcSession, type RpcStub, type RpcTarget } from "capnweb";
import { Refusal } from "../refusal.ts";

/** What somebody is told whose access has ended. */
export const whyEnded = ({ reason }: AbortSignal): Refusal =>
  reason instanceof Refusal ? reason : new Refusal("Invalid session token");

/** One direction of a connection within this process. What is still on its way when it is cut never arrives. */
function createLane() {
  let lane!: ReadableStreamDefaultController<unknown>;
  const start = (controller: typeof lane) => {
    lane = controller;
  };
  const reader = new ReadableStream<unknown>({ start }).getReader();
  return {
    send: (message: unknown) => lane.enqueue(message),
    receive: async () => (await reader.read()).value,
    cut: (reason: unknown) => lane.error(reason),
  };
}

/**
 * The object, lent until the signal: then calls under way fail, and so does whatever came through them in either direction, such
 * as callbacks that the object kept.
 */
export function lendUntil<Target extends RpcTarget>(ended: AbortSignal, target: Target): RpcStub<Target> {
  const [there, back] = [createLane(), createLane()];
  const encodingLevel = "structuredClonable";
  new RpcSession({ encodingLevel, send: back.send, receive: there.receive }, target);
  const cut = () => [there, back].forEach((lane) => void lane.cut(whyEnded(ended)));
  if (ended.aborted) cut();
  else ended.addEventListener("abort", cut, { once: true });
  return new RpcSession<Target>({ encodingLevel, send: there.send, receive: back.receive }).getRemoteMain() as RpcStub<Target>;
}

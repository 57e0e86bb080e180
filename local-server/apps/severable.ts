import { RpcSession, type RpcStub, type RpcTarget } from "capnweb";
import { Refusal } from "../refusal.ts";

/** What somebody is told whose access has ended. */
export const whyEnded = ({ reason }: AbortSignal): Refusal =>
  reason instanceof Refusal ? reason : new Refusal("Invalid session token");

/** One direction of a connection. What is still on its way when it is cut never arrives. */
export function createLane<Message>() {
  let lane!: ReadableStreamDefaultController<Message>;
  const start = (controller: typeof lane) => {
    lane = controller;
  };
  const reader = new ReadableStream<Message>({ start }).getReader();
  return {
    send: (message: Message) => lane.enqueue(message),
    receive: async () => (await reader.read()).value as Message,
    cut: (reason: unknown) => lane.error(reason),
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

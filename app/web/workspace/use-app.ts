import type { RpcStub } from "capnweb";
import { useEffect, useMemo } from "react";
import type { Brimlo, BrimloConnection, Workpiece } from "../../../server-api/index.ts";
import { isRecord } from "../../common/is-record.ts";
import { type WorkspaceStub, withApp } from "../foundation/open-workspace.ts";
import { lastingCall } from "../foundation/session/lasting-call.ts";
import { addToast } from "../ui/index.ts";
import type { Told } from "./app-frame/app-host.ts";

/** Apps of these formats keep a thing once, however often they are told. */
const KEEPING_ONCE = ["document", "spreadsheet", "presentation"];

/** Brings to an app what its page could not before the person left it, as soon as there is a connection. */
export function sendLater(workspaceId: string, { id: brimloId, title, output }: Workpiece): Told["onLeft"] {
  if (!KEEPING_ONCE.includes(output?.id ?? "")) return undefined;
  return (calls, { chatId, page }) =>
    // Whoever only read there has nothing to bring.
    calls.some(({ name }) => name !== "look") &&
    void lastingCall((api) =>
      withApp(api, { workspaceId, brimloId }, async (app) => {
        const connection = (await app.connectToBrimlo(chatId, page)) as unknown as RpcStub<BrimloConnection>;
        try {
          for (const { name, values } of calls) {
            const answer: unknown = await connection[name]!(...values);
            if (isRecord(answer) && answer.isKept === false) throw new Error("Others changed what this was written in.");
          }
        } finally {
          connection[Symbol.dispose]();
        }
      }),
    ).catch((error) => {
      console.warn("What was entered last could not be saved:", error);
      addToast({ title: `“${title}” doesn't have your last changes`, description: "They couldn't be saved.", variant: "error" });
    });
}

/** The object of an app. It is there together with the choice of the app, so that nothing is drawn in between. */
export function useApp(overseer: WorkspaceStub, appId: number | undefined): RpcStub<Brimlo> | null {
  const held = useMemo(() => {
    if (appId === undefined) return null;
    const app = overseer.getBrimlo(appId) as unknown as RpcStub<Brimlo>;
    // Whoever calls it hears of a refusal.
    (app as unknown as Promise<unknown>).then(
      () => {},
      () => {},
    );
    return { app };
  }, [overseer, appId]);
  useEffect(() => () => held?.app[Symbol.dispose](), [held]);
  return held?.app ?? null;
}

/** Runs `page/element.js` on one element of a page. */

import type { PageConnection } from "../page-connection.ts";
import ON_ELEMENT from "./page/element.js?raw";
import { type PageFrame, worldIn } from "./page-frames.ts";

const DECLARATION = ON_ELEMENT.trim().replace(/;$/, "");
const GONE = "That element is no longer on the page. Call read_page or find again.";

export type PageElement = { frame: PageFrame; objectId: string; name: string };

export async function handleOf(page: PageConnection, frame: PageFrame, backendNodeId: number): Promise<string> {
  const executionContextId = await worldIn(page, frame);
  const { object } = await page
    .send("DOM.resolveNode", { backendNodeId, executionContextId, objectGroup: "velmo-agent" }, frame.session)
    .catch(() => ({ object: null }));
  if (!object?.objectId) throw new Error(GONE);
  return object.objectId;
}

export async function callOn(page: PageConnection, { frame, objectId }: PageElement, args: unknown[], returnByValue: boolean) {
  const { result, exceptionDetails } = await page.send(
    "Runtime.callFunctionOn",
    {
      functionDeclaration: DECLARATION,
      objectId,
      arguments: args.map((value) => ({ value })),
      returnByValue,
      objectGroup: "velmo-agent",
    },
    frame.session,
  );
  if (exceptionDetails) throw new Error("The page would not let that happen.");
  return result;
}

/** Runs an action of `page/element.js` and returns its value. */
export async function onElement<Value>(
  page: PageConnection,
  element: PageElement,
  action: string,
  ...args: unknown[]
): Promise<Value> {
  return (await callOn(page, element, [action, ...args], true)).value as Value;
}

/** Runs the scripts `page/element.js` and `page/insert-text.js` on one element of a page. */

import type { PageConnection } from "../page-connection.ts";
import ON_ELEMENT from "./page/element.js?raw";
import INSERT_TEXT from "./page/insert-text.js?raw";
import { type PageFrame, worldIn } from "./page-frames.ts";

/** Each script consists of one function. */
const [ACT, INSERT] = [ON_ELEMENT, INSERT_TEXT].map((script) => script.trim().replace(/;$/, ""));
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

export async function callOn(
  page: PageConnection,
  { frame, objectId }: PageElement,
  args: unknown[],
  returnByValue: boolean,
  { functionDeclaration = ACT!, userGesture = false } = {},
) {
  const { result, exceptionDetails } = await page.send(
    "Runtime.callFunctionOn",
    {
      functionDeclaration,
      objectId,
      arguments: args.map((value) => ({ value })),
      returnByValue,
      userGesture,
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

/** Inserts text at the caret of a field, in its own document. Returns false if the field doesn't have the focus. */
export async function insertText(page: PageConnection, field: PageElement, text: string, isCode: boolean): Promise<boolean> {
  const { value } = await callOn(page, field, [text, isCode], true, { functionDeclaration: INSERT!, userGesture: true });
  return value === true;
}

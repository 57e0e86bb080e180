/** Asks the person before the agent leaves a page that has a `beforeunload` handler. */
import type { WebContents } from "electron";
import type { QuestionView } from "../../bridge/records.ts";
import { guardOf } from "../before-unload.ts";
import { PAGE_ASKS } from "../navigation-prompts.ts";
import { siteOf } from "./site-policy.ts";

/** Asks the person to confirm an action that can't be undone. */
export type Confirm = (words: { message: string; detail: string; view?: QuestionView }) => Promise<{ ok: boolean }>;

const STAYS =
  "The user wants to stay on this page, and it stays as it is. Do not try it again unless they ask; you may open a tab of your own with tabs_create.";

/** Runs `work`, which may navigate. Throws an error that the agent can read if the person chooses to stay on the page. */
export async function withUnloadPrompt<Result>(
  confirm: Confirm,
  page: WebContents,
  work: () => Promise<Result>,
): Promise<Result> {
  let isKept = false;
  async function ask() {
    const message = `Let Velmo Code leave the page on ${siteOf(page.getURL()) ?? "this address"}?`;
    isKept = !(await confirm({ message, detail: PAGE_ASKS })).ok;
    return !isKept;
  }
  const result = await (guardOf(page)?.during(ask, work) ?? work());
  if (isKept) throw new Error(STAYS);
  return result;
}

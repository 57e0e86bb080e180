import type { RpcStub } from "capnweb";
import type { BrimloConnection, Workpiece } from "../../../server-api/index.ts";
import { isRecord } from "../../common/is-record.ts";
import { copyToClipboard } from "../foundation/clipboard.ts";
import { withApp } from "../foundation/open-workspace.ts";
import { callWithRetry } from "../foundation/session/retry-call.ts";
import { signedInAccount } from "../foundation/session/token-store.ts";
import { addToast } from "../ui/index.ts";
import type { AppEvents } from "./app-frame/app-host.ts";
import { type Call, send } from "./app-frame/app-link.ts";

/** App types that save all input and whose calls are idempotent. */
const SAVING_ALL = ["document", "spreadsheet", "presentation"];
/** Returns whether the call adds a list entry with its own key. The key makes the call idempotent on every server. */
const isEntry = ({ name, values: [entry] }: Call) => name === "add" && isRecord(entry) && typeof entry.key === "string";
/** Maximum number of characters of the lost text in the message. */
const MAX_SHOWN = 80;
/** Fields of a cell or a slide block that contain text. */
const TEXT_FIELDS = ["value", "eyebrow", "title", "body", "label", "text"];

const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const htmlToText = (html: string) =>
  new DOMParser().parseFromString(html.replace(/<br>|<\/(?:li|p|t[dhr])>/g, "\n$&"), "text/html").body.textContent.trim();
/** Text of a call in readable form, one line per cell, text or paragraph. */
function callText({ values: [sent] }: Call): string {
  const { blocks, changes } = Object(sent);
  // Unchanged paragraphs are sent as indexes instead of HTML.
  const paragraphs = listIn(blocks).map((block) => (typeof block === "string" ? htmlToText(block) : ""));
  const records: object = Object.assign({}, ...listIn(changes).map((change) => Object(change).records));
  const texts = Object.values(records).flatMap((record) => {
    const fields = { ...record, ...record?.props };
    return TEXT_FIELDS.map((name) => String(fields[name] ?? ""));
  });
  return [...paragraphs, ...texts].filter((text) => text.trim()).join("\n");
}

/** Like `callText`, for other types of apps. */
function callFields({ values: [sent] }: Call): string {
  const { key: _key, ...fields } = isRecord(sent) ? sent : { sent };
  return Object.values(fields)
    .filter((field) => field && ["string", "number"].includes(typeof field))
    .join(", ");
}

/** Shows text that couldn't be saved, with a button to copy it. The message stays until the text was copied or the person closes it. */
function offerLostText(title: string, words: string) {
  const onClick = async () => {
    if (await copyToClipboard(words)) addToast({ title: "Copied", variant: "success" });
    else offerLostText(title, words);
  };
  const toast = { title: `“${title}” doesn't have your last changes`, variant: "error" } as const;
  if (!words) return addToast({ ...toast, description: "They couldn't be saved." });
  const shown = words.length > MAX_SHOWN ? `${words.slice(0, MAX_SHOWN).toWellFormed()}…` : words;
  const description = `They couldn't be saved: “${shown.replace(/\s+/g, " ")}”`;
  addToast({ ...toast, description, action: { label: "Copy them", onClick } }, { timeout: 0 });
}

/** Sends the last edits of an app page that was closed before the app had saved them. Retries after a reconnect. */
export function sendLater(
  workspaceId: string,
  { id: brimloId, title, output }: Workpiece,
): Required<Pick<AppEvents, "savesAll" | "onLeft">> {
  const savesAll = SAVING_ALL.includes(output?.id ?? "");
  const onLeft: AppEvents["onLeft"] = (calls, { chatId, page }) => {
    const given = calls.filter((call) => (savesAll ? call.name !== "look" : call.key || isEntry(call)));
    // Calls without changes don't need to be repeated.
    if (!given.length) return;
    const writer = signedInAccount();
    let lost = given;
    callWithRetry((api) =>
      withApp(api, { workspaceId, brimloId }, async (app) => {
        const connection = (await app.connectToBrimlo(chatId, page)) as unknown as RpcStub<BrimloConnection>;
        // Continues after a refused call, so that the others are saved.
        const refused: Call[] = [];
        let failure: unknown = null;
        for (const call of given) {
          try {
            const answer = await send(connection, call);
            if (isRecord(answer) && answer.isKept === false) throw new Error("Others changed what this was written in.");
          } catch (error) {
            refused.push(call);
            failure = error;
          }
        }
        connection[Symbol.dispose]();
        lost = refused;
        if (failure) throw failure;
      }),
    ).catch((error) => {
      console.warn("Failed to save the last edits of a closed app:", error);
      // In apps that save all input, the last call contains the text of the earlier ones.
      const words = savesAll ? lost.slice(-1).map(callText) : lost.map(callFields);
      // Shows the text only to its author: another account may have signed in since.
      offerLostText(title, signedInAccount() === writer ? words.join("\n") : "");
    });
  };
  return { savesAll, onLeft };
}

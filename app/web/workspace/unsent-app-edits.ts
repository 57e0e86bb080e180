import type { RpcStub } from "capnweb";
import type { BrimloConnection, Workpiece } from "../../../server-api/index.ts";
import { isRecord } from "../../common/is-record.ts";
import { copyToClipboard } from "../foundation/clipboard.ts";
import { withApp } from "../foundation/open-workspace.ts";
import { callWithRetry } from "../foundation/session/retry-call.ts";
import { signedInAccount } from "../foundation/session/token-store.ts";
import { addToast } from "../ui/index.ts";
import type { Told } from "./app-frame/app-host.ts";
import { type Call, send } from "./app-frame/app-link.ts";

/** Apps of these formats save all that is written in them, and keep it once, however often they are told. */
const SAVING_ALL = ["document", "spreadsheet", "presentation"];
/** What is added to a list has a key of its own, by which the list knows it again on any server. */
const isEntry = ({ name, values: [entry] }: Call) => name === "add" && isRecord(entry) && typeof entry.key === "string";
/** So many letters tell people which of their words these are. */
const MAX_SHOWN = 80;
/** Where a cell or a block of a slide has what was written in it. */
const WRITTEN = ["value", "eyebrow", "title", "body", "label", "text"];

const listIn = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const textOf = (html: string) =>
  new DOMParser().parseFromString(html.replace(/<br>|<\/(?:li|p|t[dhr])>/g, "\n$&"), "text/html").body.textContent.trim();
/** What somebody wrote, as their page would have saved it: a line for each cell, text or paragraph. */
function wordsIn({ values: [sent] }: Call): string {
  const { blocks, changes } = Object(sent);
  // Paragraphs that stayed as they were are named by their places.
  const paragraphs = listIn(blocks).map((block) => (typeof block === "string" ? textOf(block) : ""));
  const records: object = Object.assign({}, ...listIn(changes).map((change) => Object(change).records));
  const texts = Object.values(records).flatMap((record) => {
    const fields = { ...record, ...record?.props };
    return WRITTEN.map((name) => String(fields[name] ?? ""));
  });
  return [...paragraphs, ...texts].filter((text) => text.trim()).join("\n");
}

/** The same for any other app. */
function fieldsIn({ values: [sent] }: Call): string {
  const { key: _key, ...fields } = isRecord(sent) ? sent : { sent };
  return Object.values(fields)
    .filter((field) => field && ["string", "number"].includes(typeof field))
    .join(", ");
}

/** Offers words that an app can't have any more, until the person has them or lets them go. */
function offer(title: string, words: string) {
  const onClick = async () => {
    if (await copyToClipboard(words)) addToast({ title: "Copied", variant: "success" });
    else offer(title, words);
  };
  const toast = { title: `“${title}” doesn't have your last changes`, variant: "error" } as const;
  if (!words) return addToast({ ...toast, description: "They couldn't be saved." });
  const shown = words.length > MAX_SHOWN ? `${words.slice(0, MAX_SHOWN).toWellFormed()}…` : words;
  const description = `They couldn't be saved: “${shown.replace(/\s+/g, " ")}”`;
  addToast({ ...toast, description, action: { label: "Copy them", onClick } }, { timeout: 0 });
}

/** Brings to an app what its page could not before the person left it, as soon as there is a connection. */
export function sendLater(
  workspaceId: string,
  { id: brimloId, title, output }: Workpiece,
): Required<Pick<Told, "savesAll" | "onLeft">> {
  const savesAll = SAVING_ALL.includes(output?.id ?? "");
  const onLeft: Told["onLeft"] = (calls, { chatId, page }) => {
    const given = calls.filter((call) => (savesAll ? call.name !== "look" : call.key || isEntry(call)));
    // Whoever only read there has nothing to bring.
    if (!given.length) return;
    const writer = signedInAccount();
    let lost = given;
    callWithRetry((api) =>
      withApp(api, { workspaceId, brimloId }, async (app) => {
        const connection = (await app.connectToBrimlo(chatId, page)) as unknown as RpcStub<BrimloConnection>;
        // What the app refuses of it keeps nothing else back.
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
      console.warn("What was entered last could not be saved:", error);
      // Where all is saved, the last call has what those before it have.
      const words = savesAll ? lost.slice(-1).map(wordsIn) : lost.map(fieldsIn);
      // It is for nobody else's eyes.
      offer(title, signedInAccount() === writer ? words.join("\n") : "");
    });
  };
  return { savesAll, onLeft };
}

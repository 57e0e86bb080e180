/**
 * The DevTools connection to a tab's page. It opens with the page, so that Velmo's page scripts run before the page's own, and no
 * dialog is missed.
 */

import { setTimeout as pause } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import type { WebContents } from "electron";

type Commands = ProtocolMapping.Commands;
export type Command = keyof Commands;
export type ProtocolResult<Name extends Command> = Commands[Name]["returnType"];

/** A command that takes longer than this is not answered: the page hangs, or shows a dialog. */
const TIMEOUT_MS = 10_000;
/** A long page is described whole, or not at all. */
const TREE_TIMEOUT_MS = 30_000;

export type PageConnection = {
  send: <Name extends Command>(
    method: Name,
    params?: Commands[Name]["paramsType"][0],
    session?: string,
  ) => Promise<ProtocolResult<Name>>;
  /** The sessions of the frames that have a process of their own. */
  frameSessions: () => readonly string[];
  /** Lets the agent press, type and move the caret here for as long as that is true; null ends it. */
  actWhile: (isLeftAlone: (() => boolean) | null) => void;
  /** How often the page has asked for a file, as far as it is told. */
  choosers: () => number;
  /** What the page's own dialog says while one is open; it waits for the person. */
  dialog: () => string | null;
};

export const TAKEN_OVER =
  "The user has taken over this tab: read on here or open a tab of your own with tabs_create, and act here again once they hand it back or write to you.";
/** The person has pressed something in a page where the agent was acting. */
export class Disturbed extends Error {}
/** What `agent/page/element.js` does that moves the caret or changes a field. */
const MOVES = new Set(["focus", "mark", "set", "choose", "paste"]);
/** Whether the command presses, types or edits something. Letting go doesn't count, so that a press never stays down. */
function isInput(method: string, params: object = {}): boolean {
  const { type = "", arguments: given } = params as { type?: string; arguments?: { value?: string }[] };
  return method.startsWith("Input.") ? !/Released|keyUp/.test(type) : MOVES.has(given?.[0]?.value ?? "");
}

/** A script of Velmo's own, in a world that the page's scripts can't reach. */
export type PageScript = {
  world: string;
  source: string;
  /** A function there that tells Velmo something. */
  tells?: { name: string; hear: (text: string) => void };
};

const connections = new WeakMap<WebContents, PageConnection>();
const pageScripts = new WeakMap<WebContents, readonly PageScript[]>();
/** The pages whose fields take the focus although the person is somewhere else. */
const focused = new WeakSet<WebContents>();

/** What the page's own dialog says while one is open: until the person answers it, the page answers nothing. */
export const dialogOf = (page: WebContents): string | null => connections.get(page)?.dialog() ?? null;

/** Fails while DevTools is open on the page. */
export function attach(page: WebContents): PageConnection {
  const connection = connections.get(page) ?? listen(page);
  connections.set(page, connection);
  if (page.debugger.isAttached()) return connection;
  page.debugger.attach("1.3");
  focused.delete(page);
  for (const sent of prepare(connection, pageScripts.get(page) ?? [])) sent.catch(() => {});
  return connection;
}

/** Sent together, and not waited for: a page begins as soon as it is led somewhere, and one that shows a dialog answers late. */
function prepare({ send }: Pick<PageConnection, "send">, scripts: readonly PageScript[], session?: string): Promise<unknown>[] {
  return [
    send("Page.enable", undefined, session),
    // Else the worlds of later documents get no functions that tell something.
    send("Runtime.enable", undefined, session),
    send("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1_000_000 }, session),
    send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }, session),
    ...scripts.flatMap(({ world: worldName, source, tells }) => [
      ...(tells ? [send("Runtime.addBinding", { name: tells.name, executionContextName: worldName }, session)] : []),
      send("Page.addScriptToEvaluateOnNewDocument", { source, worldName, runImmediately: true }, session),
    ]),
  ];
}

/** Runs scripts in every document of a new page, also in its frames, before the page's own. */
export function runPageScripts(page: WebContents, scripts: readonly PageScript[]) {
  pageScripts.set(page, scripts);
  const follow = () => {
    try {
      attach(page);
    } catch {
      // DevTools is open on it; the next document is followed again.
    }
  };
  follow();
  page.on("did-start-navigation", follow);
}

/** Puts a document in place of the one that a page shows. */
export async function writeDocument(page: WebContents, html: string) {
  const { send } = attach(page);
  const { frameTree } = await send("Page.getFrameTree");
  await send("Page.setDocumentContent", { frameId: frameTree.frame.id, html });
}

/** Runs code in the world of such a script, in the page and each of its frames; what hangs or goes meanwhile gives no answer. */
export async function askPageScripts<Answer>(page: WebContents, worldName: string, expression: string, patience: number) {
  const answers: { frame: Protocol.Page.Frame; answer: Answer }[] = [];
  if (page.isDestroyed() || !page.getURL()) return answers;
  const { send, frameSessions } = attach(page);
  async function askIn({ frame, childFrames = [] }: Protocol.Page.FrameTree, session: string): Promise<void> {
    const inner = childFrames.map((child) => askIn(child, session));
    const ask = async () => {
      const { executionContextId } = await send("Page.createIsolatedWorld", { frameId: frame.id, worldName }, session);
      const { result } = await send(
        "Runtime.evaluate",
        { expression, contextId: executionContextId, returnByValue: true },
        session,
      );
      if (result.value !== undefined) answers.push({ frame, answer: result.value });
    };
    await Promise.allSettled([ask(), ...inner]);
  }
  const all = ["", ...frameSessions()].map(async (session) =>
    askIn((await send("Page.getFrameTree", undefined, session)).frameTree, session),
  );
  const over = new AbortController();
  await Promise.race([Promise.allSettled(all), pause(patience, null, { signal: over.signal }).catch(() => {})]);
  over.abort();
  return [...answers];
}

/** Fails with a sentence for the agent when the page cannot be reached. */
export async function connectTo(page: WebContents, purpose: "read" | "act on"): Promise<PageConnection> {
  let connection: PageConnection;
  try {
    connection = attach(page);
  } catch (error) {
    throw new Error(
      `Could not ${purpose} this tab's page (${(error as Error).message}). If DevTools is open on it, close DevTools and try again.`,
    );
  }
  if (!focused.has(page)) await connection.send("Emulation.setFocusEmulationEnabled", { enabled: true });
  focused.add(page);
  return connection;
}

function listen(page: WebContents): PageConnection {
  const frames = new Set<string>();
  let dialog: string | null = null;
  let isLeftAlone: (() => boolean) | null = null;
  let choosers = 0;

  const send: PageConnection["send"] = async (method, params, session) => {
    if (isLeftAlone?.() === false && isInput(method, params)) throw new Disturbed(TAKEN_OVER);
    let timer: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_resolve, reject) => {
      const tell = () =>
        reject(
          new Error(
            dialog === null
              ? `The page did not answer (${method}). Try again once it has loaded.`
              : "The page shows a dialog of its own that waits for the user. Ask them to answer it first.",
          ),
        );
      timer = setTimeout(tell, method === "Accessibility.getFullAXTree" ? TREE_TIMEOUT_MS : TIMEOUT_MS);
    });
    try {
      return await Promise.race([page.debugger.sendCommand(method, params, session || undefined), late]);
    } finally {
      clearTimeout(timer);
    }
  };
  page.debugger.on("message", (_event, method: string, params) => {
    if (method === "Target.attachedToTarget" && params.targetInfo.type === "iframe") {
      frames.add(params.sessionId);
      for (const sent of prepare({ send }, pageScripts.get(page) ?? [], params.sessionId)) sent.catch(() => {});
    }
    if (method === "Runtime.bindingCalled") {
      for (const { tells } of pageScripts.get(page) ?? []) if (tells && tells.name === params.name) tells.hear(params.payload);
    }
    if (method === "Target.detachedFromTarget") frames.delete(params.sessionId);
    if (method === "Page.fileChooserOpened") choosers++;
    // "Leave site?" is answered by whoever leads the page away.
    if (method === "Page.javascriptDialogOpening" && params.type !== "beforeunload") dialog = params.message;
    if (method === "Page.javascriptDialogClosed") dialog = null;
  });
  page.debugger.on("detach", () => {
    frames.clear();
    dialog = null;
  });
  return {
    send,
    frameSessions: () => [...frames],
    actWhile(check) {
      isLeftAlone = check;
    },
    choosers: () => choosers,
    dialog: () => dialog,
  };
}

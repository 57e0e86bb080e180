/**
 * The DevTools protocol connection to a page. It is attached when the page is created, so that Velmo's page scripts run before the page's
 * own scripts and no dialog is missed.
 */

import { setTimeout as pause } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import type { WebContents } from "electron";

type Commands = ProtocolMapping.Commands;
export type Command = keyof Commands;
export type ProtocolResult<Name extends Command> = Commands[Name]["returnType"];

/** Timeout in ms for a DevTools command. Above it, the page hangs or shows a dialog. */
const TIMEOUT_MS = 10_000;
/** Timeout in ms for the full accessibility tree, which takes long on large pages. */
const TREE_TIMEOUT_MS = 30_000;

export type PageConnection = {
  send: <Name extends Command>(
    method: Name,
    params?: Commands[Name]["paramsType"][0],
    session?: string,
  ) => Promise<ProtocolResult<Name>>;
  /** Session ids of out-of-process frames. */
  frameSessions: () => readonly string[];
  /** Allows input commands only while the function returns true; otherwise `send` throws. Null removes the check. */
  actWhile: (isLeftAlone: (() => boolean) | null) => void;
  /** Number of file choosers that the page has opened, as far as DevTools reports them. */
  choosers: () => number;
  /** Message of the open JavaScript dialog, or null. Only the person can answer the dialog. */
  dialog: () => string | null;
};

export const TAKEN_OVER =
  "The user has taken over this tab: read on here or open a tab of your own with tabs_create, and act here again once they hand it back or write to you.";
/** Thrown when the person clicks or types in a page where the agent is acting. */
export class TabTakenOver extends Error {}
/** Actions of `agent/page/element.js` that move the caret or change a field. */
const MOVES = new Set(["focus", "mark", "set", "choose"]);
/** Whether the command is input. Releasing a key or mouse button is always allowed, so that none stays pressed. */
function isInput(method: string, params: object = {}): boolean {
  type Input = { type?: string; userGesture?: boolean; arguments?: { value?: string }[] };
  const { type = "", userGesture = false, arguments: given } = params as Input;
  return method.startsWith("Input.") ? !/Released|keyUp/.test(type) : userGesture || MOVES.has(given?.[0]?.value ?? "");
}

/** A script in an isolated world, which the page's own scripts can't access. */
export type PageScript = {
  world: string;
  source: string;
  /** A function in that world that sends a string to Velmo. */
  tells?: { name: string; hear: (text: string) => void };
};

const connections = new WeakMap<WebContents, PageConnection>();
const pageScripts = new WeakMap<WebContents, readonly PageScript[]>();
/** Pages with focus emulation: their fields can be focused while the person works elsewhere. */
const focused = new WeakSet<WebContents>();

/** Message of the page's open JavaScript dialog, or null. The page answers no commands until the person closes the dialog. */
export const dialogOf = (page: WebContents): string | null => connections.get(page)?.dialog() ?? null;

/** Returns the page's connection. Throws while DevTools is open on the page. */
export function attach(page: WebContents): PageConnection {
  const connection = connections.get(page) ?? listen(page);
  connections.set(page, connection);
  if (page.debugger.isAttached()) return connection;
  page.debugger.attach("1.3");
  focused.delete(page);
  for (const sent of prepare(connection, pageScripts.get(page) ?? [])) sent.catch(() => {});
  return connection;
}

/** Sends the set-up commands without awaiting them: a navigation may start immediately, and a page with an open dialog responds late. */
function prepare({ send }: Pick<PageConnection, "send">, scripts: readonly PageScript[], session?: string): Promise<unknown>[] {
  return [
    send("Page.enable", undefined, session),
    // Without `Runtime.enable`, bindings are missing in the isolated worlds of later documents.
    send("Runtime.enable", undefined, session),
    send("Network.enable", { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1_000_000 }, session),
    send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }, session),
    ...scripts.flatMap(({ world: worldName, source, tells }) => [
      ...(tells ? [send("Runtime.addBinding", { name: tells.name, executionContextName: worldName }, session)] : []),
      send("Page.addScriptToEvaluateOnNewDocument", { source, worldName, runImmediately: true }, session),
    ]),
  ];
}

/** Runs scripts in every document of a page and its frames, before the page's own scripts. */
export function runPageScripts(page: WebContents, scripts: readonly PageScript[]) {
  pageScripts.set(page, scripts);
  const follow = () => {
    try {
      attach(page);
    } catch {
      // DevTools is open on the page. The next navigation tries again.
    }
  };
  follow();
  page.on("did-start-navigation", follow);
}

/** Replaces the content of the page's current document. */
export async function writeDocument(page: WebContents, html: string) {
  const { send } = attach(page);
  const { frameTree } = await send("Page.getFrameTree");
  await send("Page.setDocumentContent", { frameId: frameTree.frame.id, html });
}

/**
 * Evaluates an expression in an isolated world of the page and each of its frames. Frames that don't respond within `patience` ms are
 * missing in the result.
 */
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

/** Attaches to the page and enables focus emulation. Throws an error that the agent can read if the page can't be reached. */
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
    if (isLeftAlone?.() === false && isInput(method, params)) throw new TabTakenOver(TAKEN_OVER);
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
    // `before-unload.ts` handles "Leave site?" dialogs.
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

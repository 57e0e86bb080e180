/** The DevTools connection to a tab's page. It stays open once it is there, so that the page's own dialogs are known of. */

import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import type { WebContents } from "electron";

type Commands = ProtocolMapping.Commands;
export type Command = keyof Commands;
export type Answer<Name extends Command> = Commands[Name]["returnType"];

/** A command that takes longer than this is not answered: the page hangs, or shows a dialog. */
const TIMEOUT_MS = 10_000;
/** A long page is described whole, or not at all. */
const TREE_TIMEOUT_MS = 30_000;

export type PageConnection = {
  send: <Name extends Command>(method: Name, params?: Commands[Name]["paramsType"][0], session?: string) => Promise<Answer<Name>>;
  /** The sessions of the frames that have a process of their own. */
  frameSessions: () => readonly string[];
  /** What the page's own dialog says while one is open; it waits for the person. */
  dialog: () => string | null;
};

const connections = new WeakMap<WebContents, PageConnection>();

/** Fails with a sentence for the agent when the page cannot be reached. */
export async function connectTo(page: WebContents, purpose: "read" | "act on"): Promise<PageConnection> {
  const known = connections.get(page);
  if (known && page.debugger.isAttached()) return known;
  try {
    if (!page.debugger.isAttached()) page.debugger.attach("1.3");
  } catch (error) {
    throw new Error(
      `Could not ${purpose} this tab's page (${(error as Error).message}). If DevTools is open on it, close DevTools and try again.`,
    );
  }
  const connection = known ?? listen(page);
  connections.set(page, connection);
  const follow = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
  // A page that shows a dialog answers some of these only later.
  const ready = Promise.all([
    connection.send("Page.enable"),
    connection.send("Target.setAutoAttach", follow),
    // Fields take the focus although the person is somewhere else.
    connection.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
  ]);
  await ready;
  return connection;
}

function listen(page: WebContents): PageConnection {
  const frames = new Set<string>();
  let dialog: string | null = null;

  const send: PageConnection["send"] = async (method, params, session) => {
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
      const follow = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
      void send("Target.setAutoAttach", follow, params.sessionId).catch(() => {});
    }
    if (method === "Target.detachedFromTarget") frames.delete(params.sessionId);
    if (method === "Page.javascriptDialogOpening") dialog = params.message;
    if (method === "Page.javascriptDialogClosed") dialog = null;
  });
  page.debugger.on("detach", () => {
    frames.clear();
    dialog = null;
  });
  return { send, frameSessions: () => [...frames], dialog: () => dialog };
}

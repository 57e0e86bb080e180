import type { RpcStub } from "capnweb";
import type { OutputKind, Workpiece, WorkpiecesListener, WorkspaceRole } from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import { ListenersByTopic, releaseCall } from "../listeners.ts";
import { PublicError, WorkspaceAccessError } from "../public-error.ts";
import type { Store } from "../store.ts";
import { keptKind } from "../workspaces/output-formats.ts";
import type { Branch } from "./app-data.ts";

type Row = {
  id: number;
  workspace_id: string;
  title: string;
  chat_id: number | null;
  output: string | null;
  code_version: number;
};
type Listener = RpcStub<WorkpiecesListener>;
export type Brimlos = ReturnType<typeof createBrimlos>;

const workpiece = (row: Row): Workpiece => {
  const output = keptKind(row.output);
  return {
    id: row.id,
    type: "brimlo",
    title: row.title,
    ...(row.chat_id !== null && { chatId: row.chat_id }),
    ...(output && { output }),
    filesRoot: String(row.id),
    codeVersion: row.code_version,
  };
};

/** Whether the app is a website published from a folder. Such an app serves visitors itself, and its methods replace the site's files. */
export const isFolderSite = ({ output }: Workpiece) => output?.id === "site";

/** The apps of all workspaces: names, output kinds, and whether an app exists only in a chat's proposed changes. */
export function createBrimlos(store: Store) {
  store.define(`create table if not exists brimlos (
    id integer primary key autoincrement,
    workspace_id text not null references workspaces(id) on delete cascade,
    title text not null,
    chat_id integer,
    output text
  )`);
  store.addColumn("brimlos", "code_version", "integer not null default 0");
  const audiences = new ListenersByTopic<Listener>();

  /** Notifies subscribed pages. People with the role "use" aren't told about proposed apps. */
  function tell(workspaceId: string, each: (listener: Listener) => void, proposed = false) {
    for (const role of proposed ? ["build"] : ["build", "use"])
      store.afterwards(() => audiences.of(`${workspaceId}/${role}`).tell(each));
  }
  function tellOf(row: Row) {
    const entry = workpiece(row);
    tell(row.workspace_id, (listener) => releaseCall(listener.entry(entry)), row.chat_id !== null);
  }
  function find(workspaceId: string, id: unknown): Row {
    const row = store.get<Row>("select * from brimlos where workspace_id = ? and id = ?", workspaceId, Number(id));
    if (!row) throw new WorkspaceAccessError("This app doesn’t exist, or it was deleted.", "BRIMLO_NOT_FOUND");
    return row;
  }
  const rows = (workspaceId: string) => store.all<Row>("select * from brimlos where workspace_id = ? order by id", workspaceId);

  return {
    /** Creates an app without code. With a `chatId`, it exists only in that chat until its changes are accepted. */
    create(workspaceId: string, title: unknown, chatId: number | null, output?: OutputKind): Workpiece {
      const named =
        String(title ?? "")
          .trim()
          .slice(0, 200) || "App";
      const kept = output ? JSON.stringify(output) : null;
      store.insert("brimlos", { workspace_id: workspaceId, title: named, chat_id: chatId, output: kept });
      const row = rows(workspaceId).at(-1)!;
      tellOf(row);
      return workpiece(row);
    },
    get: (workspaceId: string, id: unknown): Workpiece => workpiece(find(workspaceId, id)),
    exists: (workspaceId: string, id: number) => rows(workspaceId).some((row) => row.id === id),
    list: (workspaceId: string): Workpiece[] => rows(workspaceId).map(workpiece),
    /** All apps of all workspaces. Proposed apps have the id of their chat. */
    everywhere: (): Branch[] =>
      store.all<Branch>(
        "select workspace_id as workspaceId, id as brimloId, chat_id as chatId from brimlos order by workspace_id",
      ),
    rename(workspaceId: string, id: unknown, title: unknown) {
      const row = find(workspaceId, id);
      const named = String(title).trim().slice(0, 200);
      if (!named) throw new PublicError("Give the app a name.");
      store.run("update brimlos set title = ? where id = ?", named, row.id);
      tellOf({ ...row, title: named });
    },
    /** Increases the code version of these apps after changes were accepted. */
    changed(workspaceId: string, ids: Set<number>) {
      for (const id of ids) {
        if (store.run("update brimlos set code_version = code_version + 1 where workspace_id = ? and id = ?", workspaceId, id))
          tellOf(find(workspaceId, id));
      }
    },
    /** Sends the app's entry again after something related has changed, such as its backups or its website, so that pages reload it. */
    tellAgain({ brimloId }: { brimloId: number }) {
      const row = store.get<Row>("select * from brimlos where id = ?", brimloId);
      if (row) tellOf(row);
    },
    /** Turns proposed apps into accepted ones. */
    accept(workspaceId: string, ids: number[]) {
      for (const id of ids) {
        store.run("update brimlos set chat_id = null where id = ?", id);
        tellOf(find(workspaceId, id));
      }
    },
    /** Turns accepted apps back into proposed ones of the chat. */
    handBack(workspaceId: string, ids: number[], chatId: number) {
      for (const id of ids) {
        store.run("update brimlos set chat_id = ? where id = ?", chatId, id);
        tellOf(find(workspaceId, id));
        store.afterwards(() => audiences.of(`${workspaceId}/use`).tell((listener) => releaseCall(listener.removed(id))));
      }
    },
    remove(workspaceId: string, ids: number[]) {
      for (const id of ids) {
        if (store.run("delete from brimlos where workspace_id = ? and id = ?", workspaceId, id))
          tell(workspaceId, (listener) => releaseCall(listener.removed(id)));
      }
    },
    subscribe({ signal }: Session, workspaceId: string, role: WorkspaceRole, listener: Listener) {
      return audiences.of(`${workspaceId}/${role}`).add(listener, signal, (newcomer) => {
        for (const row of rows(workspaceId))
          if (role === "build" || row.chat_id === null) releaseCall(newcomer.entry(workpiece(row)));
        releaseCall(newcomer.ready());
      });
    },
  };
}

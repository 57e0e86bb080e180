import type { RpcStub } from "capnweb";
import type { OutputKind, Workpiece, WorkpiecesListener, WorkspaceRole } from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import { Audiences, say } from "../listeners.ts";
import { PublicError, WorkspaceRefusal } from "../public-error.ts";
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

/** Whether the app is a website that somebody published from a folder: it answers visitors itself, and its methods replace that site. */
export const isFolderSite = ({ output }: Workpiece) => output?.id === "site";

/** The apps of every workspace: their names, and whether one exists only in a chat's proposed changes. */
export function createBrimlos(store: Store) {
  store.define(`create table if not exists brimlos (
    id integer primary key autoincrement,
    workspace_id text not null references workspaces(id) on delete cascade,
    title text not null,
    chat_id integer,
    output text
  )`);
  store.addColumn("brimlos", "code_version", "integer not null default 0");
  const audiences = new Audiences<Listener>();

  /** People who only use the apps don't hear of those that are still proposed. */
  function tell(workspaceId: string, each: (listener: Listener) => void, proposed = false) {
    for (const role of proposed ? ["build"] : ["build", "use"])
      store.afterwards(() => audiences.of(`${workspaceId}/${role}`).tell(each));
  }
  function tellOf(row: Row) {
    const entry = workpiece(row);
    tell(row.workspace_id, (listener) => say(listener.entry(entry)), row.chat_id !== null);
  }
  function find(workspaceId: string, id: unknown): Row {
    const row = store.get<Row>("select * from brimlos where workspace_id = ? and id = ?", workspaceId, Number(id));
    if (!row) throw new WorkspaceRefusal("This app doesn’t exist, or it was deleted.", "BRIMLO_NOT_FOUND");
    return row;
  }
  const rows = (workspaceId: string) => store.all<Row>("select * from brimlos where workspace_id = ? order by id", workspaceId);

  return {
    /** A new app without code. With a chat, it exists only there until the chat's changes are accepted. */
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
    /** The apps of all workspaces, those that a chat proposes in its version. */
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
    /** Changes to these apps were accepted. */
    changed(workspaceId: string, ids: Set<number>) {
      for (const id of ids) {
        if (store.run("update brimlos set code_version = code_version + 1 where workspace_id = ? and id = ?", workspaceId, id))
          tellOf(find(workspaceId, id));
      }
    },
    /** Something that belongs to the app, such as its earlier entries or its website, is news: whoever follows it looks again. */
    tellAgain({ brimloId }: { brimloId: number }) {
      const row = store.get<Row>("select * from brimlos where id = ?", brimloId);
      if (row) tellOf(row);
    },
    /** They belong to the workspace from now on. */
    accept(workspaceId: string, ids: number[]) {
      for (const id of ids) {
        store.run("update brimlos set chat_id = null where id = ?", id);
        tellOf(find(workspaceId, id));
      }
    },
    /** They exist only in the chat again, until its changes are accepted. */
    handBack(workspaceId: string, ids: number[], chatId: number) {
      for (const id of ids) {
        store.run("update brimlos set chat_id = ? where id = ?", chatId, id);
        tellOf(find(workspaceId, id));
        store.afterwards(() => audiences.of(`${workspaceId}/use`).tell((listener) => say(listener.removed(id))));
      }
    },
    remove(workspaceId: string, ids: number[]) {
      for (const id of ids) {
        if (store.run("delete from brimlos where workspace_id = ? and id = ?", workspaceId, id))
          tell(workspaceId, (listener) => say(listener.removed(id)));
      }
    },
    subscribe({ signal }: Session, workspaceId: string, role: WorkspaceRole, listener: Listener) {
      return audiences.of(`${workspaceId}/${role}`).add(listener, signal, (newcomer) => {
        for (const row of rows(workspaceId)) if (role === "build" || row.chat_id === null) say(newcomer.entry(workpiece(row)));
        say(newcomer.ready());
      });
    },
  };
}

import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { newWebSocketRpcSession, type RpcStub, RpcTarget } from "capnweb";
import { expect, onTestFinished, vi } from "vitest";
import * as Y from "yjs";
import type { AccountApi, CodeUpdate, ObserverNeed, PublicApi, Workspace } from "../server-api/index.ts";
import { startServer } from "./server.ts";

/** A fake 32-byte password hash, as a page would send it. */
export const hashOf = (password: string) => new Uint8Array(Buffer.alloc(32, password));

class Nothing extends RpcTarget {
  update(_update: CodeUpdate) {}
  ready() {}
}

/** Creates an app and writes its files, as the code view does. */
export async function writeApp(workspace: RpcStub<Workspace>, title: string, files: Record<string, string>, kind?: string) {
  const app = await workspace.createBrimlo(title, null, kind);
  const code = new Y.Doc();
  const root = code.getMap(String(await app.getId()));
  for (const [name, text] of Object.entries(files)) root.set(name, new Y.Text(text));
  await workspace.subscribeToCode(new Nothing() as never, 0);
  await workspace.updateCode(Y.encodeStateAsUpdate(code));
  return app;
}

/** Connects an account of the simulated drive with all its resources. Returns the account's id. */
export async function connectDrive(api: RpcStub<AccountApi>): Promise<string> {
  const { url } = await api.connectAccount("sample-drive");
  const ids: string[] = [];
  class Listener extends RpcTarget {
    add(id: string) {
      ids.push(id);
    }
    remove() {}
    ready() {}
  }
  await api.subscribeConnectedAccounts(new Listener() as never);
  const form = new URLSearchParams({ name: "ann" });
  for (const kind of ["documents/:document", "folders/:folder"]) form.append("allow", `https://drive.example/${kind}`);
  await fetch(url, { method: "POST", body: form });
  await vi.waitFor(() => expect(ids).toHaveLength(1), 10_000);
  return ids[0]!;
}

/** Answers the server's access check with this account, for every connection of a workspace. */
export class WithAccount extends RpcTarget {
  #accountId: string;
  constructor(accountId: string) {
    super();
    this.#accountId = accountId;
  }
  configure(needs: ObserverNeed[]) {
    return needs.map(({ gatekeeperId }) => ({ gatekeeperId, accountId: this.#accountId }));
  }
}

/** Waits until no agent is running in the workspace. */
export const idle = (workspace: RpcStub<Workspace>) =>
  vi.waitFor(async () => expect((await workspace.listChats()).some(({ activeAgent }) => activeAgent)).toBe(false), 50_000);

async function freePort(): Promise<number> {
  const server = createServer();
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as { port: number };
  await new Promise((resolve) => server.close(resolve));
  return port;
}

/** Starts a server with a temporary data folder, for clients that connect like a studio page. Stopped and deleted after the test. */
export async function serve(settings: object = {}, { openrouterKey = null as string | null } = {}) {
  const dataDir = mkdtempSync(join(tmpdir(), "velmo-server-"));
  const set = (changed: object) => writeFileSync(join(dataDir, "settings.json"), JSON.stringify(changed));
  set(settings);
  const log = vi.spyOn(console, "log").mockImplementation(() => {});
  const port = await freePort();
  const start = () => startServer({ port, dataDir, admins: ["testadmin"], openrouterKey });
  let server = await start();
  const connect = (): RpcStub<PublicApi> =>
    newWebSocketRpcSession<PublicApi>(`ws://127.0.0.1:${port}/api`, undefined, { limits: { maxMessageSize: 100 * 1024 * 1024 } });
  onTestFinished(async () => {
    await server.close();
    log.mockRestore();
    rmSync(dataDir, { recursive: true, force: true });
  });
  return {
    url: server.url,
    dataDir,
    set,
    connect,
    /** Restarts the server. `meanwhile` runs while the server is stopped. */
    async restart(meanwhile = () => {}) {
      await server.close();
      meanwhile();
      server = await start();
      return server;
    },
    /** The last e-mail. This server prints e-mails to its log. */
    lastEmail() {
      const mail = log.mock.calls.map(([line]) => String(line)).findLast((line) => line.includes("e-mail to")) ?? "";
      const link = new URL(/Link: (\S+)/.exec(mail)?.[1] ?? "http://none");
      return { to: /to (\S+):/.exec(mail)?.[1], code: /Code: (\d{6})/.exec(mail)?.[1] ?? "", link };
    },
    async signUp(name = "Ann") {
      const root = connect();
      const token = (await root.createAccount(name, name, hashOf("secret"), `${name}@example.com`)) ?? "";
      return { root, token, api: await root.authenticate(token) };
    },
  };
}

import { newWebSocketRpcSession, type RpcStub } from "capnweb";
import { WebSocket } from "ws";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import type { AccountApi } from "../server-api/account.ts";
import type { PublicApi } from "../server-api/index.ts";
import { launch, type Running } from "./launch.ts";
import { startModelServer } from "./model-server.ts";
import { afterFile } from "./test-cleanup.ts";

declare const velmoDesktop: VelmoDesktop;

// The session library reads constants from the global `WebSocket` class, which Node has only since version 22.
Object.assign(globalThis, { WebSocket: globalThis.WebSocket ?? WebSocket });

/** Creates an account on a running application's server without the studio's forms, and returns its session token. */
export async function newAccount({ server }: { server: string }, name: string): Promise<string> {
  const api = newWebSocketRpcSession<PublicApi>(`${server.replace(/^http/, "ws")}/api`);
  try {
    const token = await api.createAccount(name, name, new Uint8Array(32).fill(7), `${name}@example.com`);
    if (!token) throw new Error(`The name ${name} is taken.`);
    return token;
  } finally {
    api[Symbol.dispose]();
  }
}

/** Opens a session for an account, like another device of the same person. */
export async function connectAs({ server }: Pick<Running, "server">, token: string) {
  const root = newWebSocketRpcSession<PublicApi>(`${server.replace(/^http/, "ws")}/api`);
  const account = (await root.authenticate(token)) as unknown as RpcStub<AccountApi>;
  const end = () => root[Symbol.dispose]();
  afterFile(end);
  return { account, end };
}

/** Creates an account, completes its onboarding, and opens a session for it. */
export async function newPerson(app: Pick<Running, "server">, name: string) {
  const token = await newAccount(app, name);
  const connected = await connectAs(app, token);
  await connected.account.completeOnboarding();
  return { token, ...connected };
}

/** Signs the person in on the application's page. */
export async function signIn({ page }: Pick<Running, "page">, token: string): Promise<void> {
  await page.evaluate((token) => velmoDesktop.auth.set(token), token);
  await page.goto("http://velmo-app.localhost/");
  await page.getByRole("navigation", { name: "Primary" }).waitFor();
}

/** Starts the application with the account "ada" signed in, and with a scripted model. */
export async function launchForAda(words: Parameters<typeof startModelServer>[0] = {}) {
  const model = await startModelServer(words);
  const app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
  const person = await newPerson(app, "ada");
  await signIn(app, person.token);
  return { model, app, person };
}

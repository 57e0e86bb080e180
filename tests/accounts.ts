import { newWebSocketRpcSession, type RpcStub } from "capnweb";
import { WebSocket } from "ws";
import type { VelmoDesktop } from "../app/bridge/channels.ts";
import type { AccountApi } from "../server-api/account.ts";
import type { PublicApi } from "../server-api/index.ts";
import { launch, type Running } from "./launch.ts";
import { startModelServer } from "./model-server.ts";
import { atEnd } from "./test-cleanup.ts";

declare const velmoDesktop: VelmoDesktop;

// The session library asks the global class what state a socket is in; Node has one only since version 22.
Object.assign(globalThis, { WebSocket: globalThis.WebSocket ?? WebSocket });

/** Makes an account on a running application's server, without the studio's forms, and gives its session token. */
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

/** Works on an account as another device of the person would. */
export async function connectAs({ server }: Pick<Running, "server">, token: string) {
  const root = newWebSocketRpcSession<PublicApi>(`${server.replace(/^http/, "ws")}/api`);
  const account = (await root.authenticate(token)) as unknown as RpcStub<AccountApi>;
  const end = () => root[Symbol.dispose]();
  atEnd(end);
  return { account, end };
}

/** Makes an account that is set up, and works on it like the above. */
export async function newPerson(app: Pick<Running, "server">, name: string) {
  const token = await newAccount(app, name);
  const connected = await connectAs(app, token);
  await connected.account.completeOnboarding();
  return { token, ...connected };
}

/** The application's page with the person signed in. */
export async function signIn({ page }: Pick<Running, "page">, token: string): Promise<void> {
  await page.evaluate((token) => velmoDesktop.auth.set(token), token);
  await page.goto("http://velmo-app.localhost/");
  await page.getByRole("navigation", { name: "Primary" }).waitFor();
}

/** The application with Ada signed in, and a model that says what a test has it say. */
export async function launchForAda(words: Parameters<typeof startModelServer>[0] = {}) {
  const model = await startModelServer(words);
  const app = await launch({ env: { VELMO_TEST_MODEL_URL: model.url } });
  const person = await newPerson(app, "ada");
  await signIn(app, person.token);
  return { model, app, person };
}

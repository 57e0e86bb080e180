/*
 * Launches the application once and then, over the WebSocket RPC session, creates an account with
 * one agent, so that a frame inside the desktop page can show that agent after sign-in.
 */
import { newWebSocketRpcSession } from "capnweb";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocket } from "ws";
import type { PublicApi } from "../server-api/index.ts";
import { launch, type Running } from "./launch.ts";

Object.assign(globalThis, { WebSocket: globalThis.WebSocket ?? WebSocket });

let app: Running;
beforeAll(async () => {
  app = await launch();
});
afterAll(() => app?.stop());

test("the application signs its person in to the agents' pages", async () => {
  // Just the first "http" is replaced, so an https address would become wss.
  const root = newWebSocketRpcSession<PublicApi>(`${app.server.replace("http", "ws")}/api`);
  const token = (await root.createAccount("ann", "Ann", new Uint8Array(32), "ann@example.com")) ?? "";
  await (await root.authenticate(token)).createAgent({ name: "Researcher" });
  await app.page.evaluate(
    ({ token, address }) => {
      window.velmoDesktop!.auth.set(token);
      document.body.append(Object.assign(document.createElement("iframe"), { src: address, title: "agents" }));
    },
    { token, address: `${app.server}/coworkers/` },
  );
  await app.page.frameLocator("iframe[title=agents]").getByRole("link", { name: "Researcher" }).waitFor();
  // A request without the token gets 401, so the link found above depended on the sign-in.
  expect((await fetch(`${app.server}/coworkers/`)).status).toBe(401);
});

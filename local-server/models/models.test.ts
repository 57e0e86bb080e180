/*
 * Runs a studio server against a scripted model server and checks, over real HTTP, WebSocket and
 * RPC calls, how chat requests are forwarded, charged, refused and reported. A test queues the
 * model's replies with `model.say`, sends a request as a signed-up person, and then compares the
 * answer with what the model recorded in `model.requests`. Charges, titles and costs settle after
 * an answer or a disconnect, so the tests poll with `vi.waitFor` or wait with `idle` before they
 * read them.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { testModelUrl } from "../../app/common/test-model.ts";
import { startModel } from "../../tests/model-server.ts";
import { idle, serve } from "../testing.ts";

async function withModel(settings = {}) {
  const model = await startModel();
  const server = await serve(settings);
  const { token, api } = await server.signUp();
  // Sends a GET without a body and a POST with one. `init` is spread last, so its `headers`
  // replace the default ones entirely: `{ headers: {} }` sends a request without a token.
  const call = (path: string, body?: object, init: RequestInit = {}) =>
    fetch(`${server.url}/api/code/${path}`, {
      headers: { authorization: `Bearer ${token}` },
      ...(body && { method: "POST", body: JSON.stringify(body) }),
      ...init,
    });
  return { model, server, api, call, token };
}

test.each([
  ["http://127.0.0.1:8123/v1/", "http://127.0.0.1:8123/v1"],
  ["http://localhost:8123", "http://localhost:8123"],
  ["http://127.0.0.1.example.com/v1", null],
  ["https://models.example/v1", null],
  [undefined, null],
])("a test's model at %s counts as %s", (address, url) => expect(testModelUrl(address)).toBe(url));

test("answers are streamed; when the client disconnects, the model stops and its work is charged", async () => {
  const { model, api, call } = await withModel({ hostedAiLimitsEnabled: true });
  const catalog = (await (await call("v1/models")).json()) as { data: object[] };
  expect(catalog.data[0]).toEqual({ id: "velmo/pro", name: "Velmo Pro" });

  // A person who stops before the model responds pays for the question, not for the time.
  model.say(() => new Promise(() => {}));
  const stopped = new AbortController();
  const hi = { model: "velmo/pro", messages: [{ role: "user", content: "Hi" }], stream: true };
  // The abort makes this fetch reject. The handler is attached at once, so the rejection neither
  // fails the test nor goes unhandled.
  const unanswered = call("v1/chat/completions", hi, { signal: stopped.signal }).catch(() => {});
  // The request must have reached the model before the client leaves, or there would be no
  // question to charge.
  await vi.waitFor(() => expect(model.requests).toHaveLength(1), 10_000);
  // Charging this silent second like a second of reasoning, at about 100 tokens, would break the
  // limit of 100 below.
  await pause(1_000);
  stopped.abort();
  await unanswered;
  // The charge may be recorded after the disconnect. A usage of 0 becomes a rejection, which makes
  // `waitFor` try again for up to 10 seconds.
  const used = () => vi.waitFor(async () => (await api.getCloudflareUsage()).monthlyUsed || Promise.reject(), 10_000);
  expect(await used()).toBeLessThan(100);
  model.reset();

  // Hidden reasoning takes a second after the response has begun.
  const calls = [{ name: "upon", args: {} }];
  // `callsUntil` never resolves, so this answer can't end by itself: only the client's disconnect
  // can stop it.
  model.say({ text: "Once", until: pause(1_000), calls, callsUntil: new Promise(() => {}) });
  const leaving = new AbortController();
  const image = { type: "image_url", image_url: { url: "https://example.com/dragon.png" } };
  const messages = [{ role: "user", content: [{ type: "text", text: "A story about this" }, image] }];
  const answer = await call(
    "phone/v1/chat/completions",
    { model: "other/unknown", messages, stream: true },
    { signal: leaving.signal },
  );
  // The text is collected because a word can be split between two chunks.
  let heard = "";
  for await (const chunk of answer.body!.pipeThrough(new TextDecoderStream())) {
    heard += chunk;
    if (heard.includes("upon")) break;
  }
  leaving.abort();
  const [request] = model.requests;
  // False means that the model saw its response cut off before the end.
  expect(await request!.finished).toBe(false);
  // The client asked for "other/unknown", yet the model is asked for the server's own one.
  expect(request!.body.model).toBe("velmo/pro");
  // The person's session token must stay with the studio and not travel on to the model.
  expect(request!.headers.authorization).toBeUndefined();
  // About 1,500 tokens for the image, and 100 for the second of reasoning.
  await vi.waitFor(async () => expect((await api.getCloudflareUsage()).monthlyUsed).toBeGreaterThan(1_600), 10_000);
});

test("every error is a JSON record with a readable message", async () => {
  const { model, call } = await withModel();
  // Parsing is part of the check: an answer that isn't JSON, or has no `error` record, throws here
  // and fails the test.
  const failure = async (answer: Response) => {
    const { error } = (await answer.json()) as { error: { message: string } };
    return [answer.status, error.message];
  };
  const ask = { model: "velmo/pro", messages: [{ role: "user", content: "Hi" }] };

  // Here `error` is a bare string with spaces around it. It comes out trimmed, inside the usual
  // record.
  model.say({ fails: { status: 429, body: JSON.stringify({ error: " Slow down. " }) } });
  expect(await failure(await call("v1/chat/completions", ask))).toEqual([429, "Slow down."]);
  // An HTML error page isn't passed on. The person gets a sentence with the status instead.
  model.say({ fails: { status: 500, body: "<h1>Oops</h1>", type: "text/html" } });
  expect(await failure(await call("v1/chat/completions", ask))).toEqual([
    500,
    "The model service answered with an error (HTTP 500). Try again.",
  ]);
  expect(await failure(await call("v1/models", undefined, { headers: {} }))).toEqual([401, "Invalid session token"]);
  expect((await failure(await call("v1/embeddings", ask)))[0]).toBe(404);
  // From here on nothing listens at the model's address, so this has to follow the scripted
  // failures.
  await model.close();
  expect(await failure(await call("v1/chat/completions", ask))).toEqual([502, expect.stringContaining("could not be reached")]);

  // The variable is changed before a second server starts. That server has its own account, and
  // `call` is bound to the first one, so the request is made with `fetch` directly.
  vi.stubEnv("VELMO_TEST_MODEL_URL", "");
  const without = await serve();
  const headers = { authorization: `Bearer ${(await without.signUp()).token}` };
  const off = await fetch(`${without.url}/api/code/v1/chat/completions`, { method: "POST", headers, body: JSON.stringify(ask) });
  expect(await failure(off)).toEqual([403, expect.stringContaining("Use OpenRouter Key from Clipboard…")]);
});

test("runs on the person's computer are listed, in whatever order their reports arrive", async () => {
  const { server, token, api } = await withModel();
  const report = (body: object) =>
    fetch(`${server.url}/api/agent-runs`, {
      method: "POST",
      headers: { authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    });
  const start = { phase: "start", runId: "a", agentName: "Velmo Code", contextId: "ses_1", startedAt: 1_000 };
  // The end of run "a" arrives before its start. The start may then add the name and time, but
  // must not set the run back to running.
  expect((await report({ phase: "end", runId: "a", status: "failed", error: "It stopped." })).status).toBe(204);
  expect((await report(start)).status).toBe(204);
  expect((await report({ ...start, runId: "b", startedAt: 2_000 })).status).toBe(204);
  // An unknown status is refused and changes nothing: run "b" is still listed as running below.
  expect((await report({ phase: "end", runId: "b", status: "nonsense" })).status).toBe(400);
  // The latest start comes first: "b" began at 2,000 and "a" at 1,000.
  expect(await api.listAgentRuns()).toEqual([
    expect.objectContaining({ runId: "b", status: "running", runtime: "local" }),
    expect.objectContaining({ runId: "a", status: "failed", error: "It stopped.", agentName: "Velmo Code", startedAt: 1_000 }),
  ]);
  // Run "b" never reported an end, so after the restart it counts as cancelled. The session token
  // outlives the restart, but a new connection is needed.
  await server.restart();
  const root = server.connect();
  expect((await (await root.authenticate(token)).listAgentRuns())[0]).toMatchObject({ runId: "b", status: "cancelled" });
});

test("only pages of the studio's own origins can open a session", async () => {
  const server = await serve({ publicUrl: "http://velmo.test:8080/" });
  const port = Number(new URL(server.url).port);
  const { WebSocket } = await import("ws");
  const opens = (origin: string) =>
    new Promise((resolve) => {
      // Each socket goes to the same local address, so only the `Origin` header differs. A refused
      // handshake emits "error" and counts as false.
      const socket = new WebSocket(`ws://127.0.0.1:${port}/api`, { origin });
      socket.on("open", () => resolve(true)).on("error", () => resolve(false));
    });
  const origins = ["velmo://app", server.url, "http://velmo.test:8080", "http://velmo.test", "https://evil.example", "null"];
  expect(await Promise.all(origins.map(opens))).toEqual([true, true, true, false, false, false]);
});

test("without models of the server, people use their own with their own API keys, which nobody else can read", async () => {
  const { model, server, api, call } = await withModel({ aiGateway: false });
  const ask = (wanted: string) => call("v1/chat/completions", { model: wanted, messages: [{ role: "user", content: "Hi" }] });
  expect(await api.listModels()).toEqual([]);
  expect(await (await ask("velmo/pro")).text()).toContain("No AI model answers you yet.");

  const config = { provider: "openai", model: "gpt:1", apiToken: "sk-secret-token", apiUrl: `${model.url}/` } as const;
  // Only web addresses are accepted, and this is checked when the model is added, before any chat.
  await expect(api.addModel({ id: "gpt:1", name: "GPT", type: "agent" }, { ...config, apiUrl: "file:///etc" })).rejects.toThrow(
    "isn’t a web address",
  );
  await api.addModel({ id: "gpt:1", name: "GPT", type: "agent" }, config);
  // Replies are used in order: the first question gets "Hello", the second a refused token.
  model.say({ text: "Hello" }, { fails: { status: 401, body: "{}" } });
  expect(await (await ask("gpt:1")).text()).toContain("Hello");
  expect(model.requests.at(-1)).toMatchObject({ headers: { authorization: "Bearer sk-secret-token" }, body: { model: "gpt:1" } });
  expect(await (await ask("gpt:1")).text()).toContain("The provider of GPT refused your API token.");
  // The write-ahead log is searched too, because recent rows may not be in the database file yet.
  // Reading as latin1 turns each byte into one character, so binary files can be searched for the
  // token.
  const kept = readdirSync(server.dataDir).filter((name) => /\.(db|db-wal|json|key)$/.test(name));
  for (const name of kept) expect(readFileSync(join(server.dataDir, name), "latin1")).not.toContain("sk-secret-token");

  const bob = await server.signUp("Bob");
  expect(await bob.api.listModels()).toEqual([]);
  await expect(bob.api.deleteModel("gpt:1")).rejects.toThrow("isn’t yours");
});

test("on a public server, people's models can't lead into its own network, unless its settings list them", async () => {
  const settings = { aiGateway: false, publicUrl: "https://velmo.test" };
  const { model, server, api, call } = await withModel(settings);
  const { port } = new URL(model.url);
  // Adding the model succeeds even with a private address. The refusal comes as the answer to the
  // chat request.
  const ask = async (apiUrl: string) => {
    await api.addModel({ id: "own", name: "Own", type: "agent" }, { provider: "openai", model: "own", apiToken: "", apiUrl });
    return (await call("v1/chat/completions", { model: "own", messages: [{ role: "user", content: "Hi" }] })).text();
  };
  for (const host of ["127.0.0.1", "localhost", "0x7f.1"])
    expect(await ask(`http://${host}:${port}/v1`)).toContain("isn’t on the public internet");
  // A refusal in the answer isn't enough: no request may have reached the model.
  expect(model.requests).toEqual([]);
  // The entry has no path, yet it permits the address with "/v1" below it.
  server.set({ ...settings, privateModelUrls: [`http://127.0.0.1:${port}`] });
  model.say({ text: "Hello" });
  expect(await ask(`http://127.0.0.1:${port}/v1`)).toContain("Hello");
});

test("a gateway is called with the model's own name, and the quick model writes the titles of new chats", async () => {
  const { model, api } = await withModel();
  const add = (provider: "google" | "ollama") =>
    api.addModel({ id: "gemini", name: "Gemini", type: "agent" }, { provider, model: "gemini", apiToken: "" });
  await expect(add("ollama")).rejects.toThrow("no further models");
  await add("google");
  await api.setQuickModel("gemini");
  const workspace = await api.newBrimlo();
  model.say({ text: "Rye, oat or spelt?" });
  await workspace.newChat("I want to bake something with little gluten", "velmo/pro");
  // The title is written by a separate request, which may finish after `newChat` returns.
  await vi.waitFor(async () => expect((await workspace.listChats())[0]?.title).toBe("A scripted task"), 10_000);
  // The chat itself uses "velmo/pro". The title request goes to the quick model, with the
  // provider's name put before the model's: "google/gemini".
  expect(model.requests.find(({ isTitle }) => isTitle)?.body.model).toBe("google/gemini");
  await idle(workspace);
  // Deleting the model also clears the choice of quick model, so it can't point to a model that is
  // gone.
  await api.deleteModel("gemini");
  expect(await api.getQuickModel()).toBeNull();
});

test("costs that the provider reports are added up, for a chat and for its workspace", async () => {
  const { model, api } = await withModel();
  const workspace = await api.newBrimlo();
  const costs = async () => {
    // A turn can take several model requests, so the sums are read only when the workspace has
    // come to rest.
    await idle(workspace);
    return [(await workspace.listChats())[0]?.totalCost, (await api.listBrimlos())[0]?.totalCost];
  };
  model.say({ text: "Rye." });
  const chat = await workspace.newChat("Which flour?", "velmo/pro");
  // Without a reported cost the total is undefined, not 0.
  expect(await costs()).toEqual([undefined, undefined]);
  // The first two replies belong to one turn, a tool call and the text after it: 0.25 + 0.5 =
  // 0.75. The third answers the next question and reports no cost, so the total stays at 0.75.
  model.say(
    { calls: [{ name: "createBrimlo", args: { title: "Flours" } }], cost: 0.25 },
    { text: "Here they are.", cost: 0.5 },
    { text: "Spelt." },
  );
  await workspace.sendChatMessage(chat, "List them all", "velmo/pro");
  expect(await costs()).toEqual([0.75, 0.75]);
  await workspace.sendChatMessage(chat, "And the best?", "velmo/pro");
  expect(await costs()).toEqual([0.75, 0.75]);
  // The workspace keeps what a deleted chat has cost.
  await workspace.deleteChat(chat);
  expect(await costs()).toEqual([undefined, 0.75]);
});

test("requests can't buy extras that the number of tokens doesn't show", async () => {
  const { model, api, call } = await withModel();
  const tool = { type: "function", function: { name: "add", parameters: {} } };
  const usual = { messages: [{ role: "user", content: "Hi" }], temperature: 0.5, reasoning_effort: "low", tools: [tool] };
  const extras = { n: 5, models: ["dear/model"], plugins: [{ id: "web" }], service_tier: "priority", web_search_options: {} };
  const ask = async (asked: object) => (await call("v1/chat/completions", { ...usual, ...asked })).text();
  model.say({ text: "Hello" });
  // The function tool is kept and the tool that the provider would run is dropped, although both
  // are in the same list.
  expect(await ask({ ...extras, model: "velmo/pro", tools: [tool, { type: "openrouter:web_search" }] })).toContain("Hello");
  // The whole body is compared, so an extra that slips through fails the test, and so does a usual
  // setting that gets lost.
  expect(model.requests[0]!.body).toEqual({ ...usual, model: "velmo/pro" });

  await api.addModel({ id: "gpt:online", name: "GPT", type: "agent" }, { provider: "openai", model: "gpt", apiToken: "" });
  expect(await ask({ model: "gpt:online" })).toContain("Add the model without “:”");
  // Still one request: the name with a colon was refused before the model was asked.
  expect(model.requests).toHaveLength(1);
});

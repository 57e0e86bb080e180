/*
 * Checks the model API from outside, with real HTTP requests. `begin` sets up a model server, a
 * server and an account with one API key, and returns helpers that call the API with that key. A
 * test sets the model's next reply with `model.say`, makes a call, and then checks what the client
 * got and, where it matters, what reached the model in `model.requests`. The reply must be set
 * before the call that uses it.
 */
import { expect, test, vi } from "vitest";
import { startModel } from "../../tests/model-server.ts";
import { serve } from "../testing.ts";

vi.setConfig({ testTimeout: 60_000 });

const HELLO = [{ role: "user", content: "Hello" }];

async function begin(settings: object = {}) {
  const model = await startModel();
  const server = await serve(settings);
  const { api, token } = await server.signUp();
  const { secret } = await api.createApiKey("Laptop");
  // Without `headers`, or with `undefined`, the default applies and the valid key is sent. To send
  // no key, a test must pass `{}`.
  const call = async (path: string, body?: unknown, headers: Record<string, string> = { "x-api-key": secret }) => {
    // No body means a GET. A string is sent as it is, so that tests can send JSON that isn't an
    // object or that they put together by hand.
    const sent = body === undefined ? {} : { method: "POST", body: typeof body === "string" ? body : JSON.stringify(body) };
    const answer = await fetch(`${server.url}/api/v1/${path}`, { headers, ...sent });
    return { status: answer.status, text: await answer.text() };
  };
  const ask = async (path: string, body?: unknown, headers?: Record<string, string>) =>
    JSON.parse((await call(path, body, headers)).text);
  return { model, server, api, token, secret, call, ask };
}

test("an API key is shown once, calls the models, and stops working as soon as it is revoked", async () => {
  const { model, server, api, secret, call, token } = await begin();
  const bearer = { authorization: `Bearer ${secret}` };
  await expect(api.createApiKey("  ")).rejects.toThrow("Name the key");
  await expect(api.createApiKey("x".repeat(61))).rejects.toThrow("60 characters");
  // `toEqual` fails on additional fields, so this also proves that the list doesn't contain the
  // full secret and that the key doesn't count as used yet.
  const [key] = await api.listApiKeys();
  expect(key).toEqual({ id: expect.any(String), name: "Laptop", maskedKey: expect.any(String), createdAt: expect.any(Number) });
  const [start, end] = key!.maskedKey.split("…");
  // The mask shows the real beginning and end of the secret, but not too much of it: for a secret
  // of 40 characters it must be shorter than 22.
  expect([secret.startsWith(start!), secret.endsWith(end!), key!.maskedKey.length < secret.length / 2 + 2]).toEqual([
    true,
    true,
    true,
  ]);

  model.say({ text: "Good morning" });
  expect((await call("chat/completions", { messages: HELLO }, bearer)).text).toContain("Good morning");
  expect((await api.listApiKeys())[0]!.lastUsedAt).toBeGreaterThan(0);
  // The key works only for the API, and session tokens don't work for the API.
  await expect(Promise.resolve(server.connect().authenticate(secret)).then((other) => other.whoami())).rejects.toThrow();
  expect((await fetch(`${server.url}/v1/models`, { headers: bearer })).status).toBe(401);
  expect((await call("models", undefined, { authorization: `Bearer ${token}` })).status).toBe(401);

  // The key itself is still valid, so the status is 403 and not 401. The settings are reset right
  // after, because calls below expect 200.
  server.set({ emailVerificationRequired: true });
  expect((await call("models")).status).toBe(403);
  server.set({});

  // Revoking another account's key raises no error but has no effect.
  const { api: stranger } = await server.signUp("Bob");
  await stranger.revokeApiKey(key!.id);
  expect((await call("models")).status).toBe(200);
  await api.revokeApiKey(key!.id);
  expect((await call("models")).status).toBe(401);
  // The first key has been revoked and no longer counts, so 20 more fit and the next one is
  // refused.
  for (let made = 0; made < 20; made++) await api.createApiKey(`Key ${made}`);
  await expect(api.createApiKey("One more")).rejects.toThrow("Revoke one");
  expect(await api.hasApiKeys()).toBe(true);
  await api.revokeAllApiKeys();
  expect([await api.hasApiKeys(), await api.listApiKeys()]).toEqual([false, []]);
});

test("errors have the endpoint's format, and a status that tells clients whether to retry", async () => {
  // The allowance is small enough for one successful answer to use it up, which the end of the
  // test relies on.
  const { model, ask, call, token } = await begin({
    hostedAiLimitsEnabled: true,
    plans: [{ id: "free", monthlyCredits: 1, dailyCredits: 0 }],
  });
  const messages = HELLO;
  const openai = (type: string, message: unknown) => ({ error: { message, type, code: null } });
  const anthropic = (type: string, message: unknown) => ({ type: "error", error: { type, message } });
  const said = expect.any(String);
  // Each case has the path, body, headers, expected status and expected error. `undefined` headers
  // send the valid key, so those requests pass authentication and fail later.
  const cases: [string, unknown, Record<string, string> | undefined, number, object][] = [
    ["chat/completions", { messages }, {}, 401, openai("authentication_error", "Missing API key.")],
    ["messages", { messages }, { authorization: "Bearer nonsense" }, 401, anthropic("authentication_error", "Invalid API key.")],
    ["chat/completions", "[1]", undefined, 400, openai("invalid_request_error", said)],
    ["chat/completions", { messages: [] }, undefined, 400, openai("invalid_request_error", said)],
    ["messages", { messages }, undefined, 400, anthropic("invalid_request_error", expect.stringContaining("max_tokens"))],
    [
      "chat/completions",
      { model: "gpt-9", messages },
      undefined,
      404,
      openai("not_found_error", expect.stringContaining("velmo/pro, ")),
    ],
    ["embeddings", {}, undefined, 404, openai("not_found_error", expect.stringContaining("not part of the API"))],
  ];
  for (const [path, body, headers, status, record] of cases) {
    const answer = await call(path, body, headers);
    expect([answer.status, JSON.parse(answer.text)]).toEqual([status, record]);
  }
  // With a wrong base URL, a client gets an error, not the studio's page.
  const astray = await call("../../chat/completions", { messages });
  // `fetch` resolves the two “..”, so this request went to `/chat/completions`, outside `/api/v1`.
  expect([astray.status, astray.text]).toEqual([404, expect.stringContaining("not part of the API")]);
  // Parsing millions of lists would block the server for all other clients.
  const lists = `{"messages":[${"[],".repeat(1_000_000)}[]]}`;
  const studio = { authorization: `Bearer ${token}` };
  // The body has about 3 MB, far below the API's limit of 50 MB, so the status 413 is due to the
  // number of lists and not to the size.
  expect((await call("chat/completions", lists)).status).toBe(413);
  expect((await call("../code/v1/chat/completions", lists, studio)).status).toBe(413);
  expect(model.requests).toEqual([]);

  // Pairs of the provider's status and the one the caller must get, taken from the front two at a
  // time: 429 stays 429, 500 becomes 502, 402 becomes 503 and 400 stays 400.
  const upstream = [429, 429, 500, 502, 402, 503, 400, 400];
  while (upstream.length) {
    model.say({ fails: { status: upstream.shift()!, body: '{"error":"Add credits."}' } });
    const { status, text } = await call("messages", { max_tokens: 9, messages });
    // The provider's message is shown only if the request itself was invalid.
    expect([status, text.includes("Add credits.")]).toEqual([upstream.shift(), status === 400]);
  }
  // This answer uses up the allowance. No reply is set for the next call, since it must be refused
  // before it reaches the model.
  model.say({ text: "The last one" });
  await ask("chat/completions", { messages });
  expect(await ask("messages", { max_tokens: 9, messages })).toEqual(anthropic("billing_error", said));
  await model.close();
});

test("clients of both formats can list models and use tools", async () => {
  const { model, ask, call, secret } = await begin();
  // `toMatchObject` compares the length of arrays, so the two empty objects require exactly three
  // models.
  expect(await ask("models")).toMatchObject({ object: "list", data: [{ id: "velmo/pro", owned_by: "velmo" }, {}, {}] });
  // On paths that both formats share, the `anthropic-version` header selects the format.
  const version = { "x-api-key": secret, "anthropic-version": "2023-06-01" };
  expect(await ask("models", undefined, version)).toMatchObject({
    has_more: false,
    first_id: "velmo/pro",
    last_id: "velmo/fast",
  });
  for (const id of ["velmo/fast", "velmo%2Ffast"]) expect((await ask(`models/${id}`)).name).toBe("Velmo Fast");

  const parameters = { type: "object", properties: { city: { type: "string" } } };
  const calls = [{ name: "weather", args: { city: "Pune" } }];
  model.say({ calls });
  const tools = [{ type: "function", function: { name: "weather", parameters } }];
  const answer = await ask("chat/completions", { messages: HELLO, tools, seed: 7, n: 3, models: ["other/model"] });
  expect(answer).toMatchObject({
    id: expect.stringMatching(/^gen-/),
    model: "velmo/pro",
    choices: [{ message: { content: null, tool_calls: [{ function: { name: "weather" } }] }, finish_reason: "tool_calls" }],
    usage: { total_tokens: 120 },
  });
  expect(model.requests[0]!.body).toMatchObject({
    seed: 7,
    messages: [{ content: expect.stringContaining("Velmo Pro") }, ...HELLO],
  });
  // `n` would ask for several answers, of which the response could hold only the first, and
  // `models` would name models that weren't checked.
  expect(model.requests[0]!.body).not.toHaveProperty("n");
  expect(model.requests[0]!.body).not.toHaveProperty("models");

  model.say({ text: "It rains.", calls });
  const source = { type: "base64", media_type: "image/png", data: "AAAA" };
  const conversation = {
    model: "velmo/fast",
    max_tokens: 50,
    system: [{ type: "text", text: "Be brief.", cache_control: { type: "ephemeral" } }],
    tools: [
      { name: "weather", input_schema: parameters },
      { type: "web_search_20250305", name: "web_search" },
    ],
    tool_choice: { type: "any", disable_parallel_tool_use: true },
    messages: [
      ...HELLO,
      { role: "assistant", content: [{ type: "tool_use", id: "a", name: "weather", input: { city: "Pune" } }] },
      {
        role: "user",
        content: [
          { type: "tool_result", tool_use_id: "a", content: "Rain" },
          { type: "image", source },
        ],
      },
    ],
  };
  expect(await ask("messages", conversation)).toMatchObject({
    type: "message",
    model: "velmo/fast",
    content: [{ text: "It rains." }, { type: "tool_use", name: "weather", input: { city: "Pune" } }],
    stop_reason: "tool_use",
    usage: { input_tokens: 100, output_tokens: 20 },
  });
  // The three messages and the system prompt become six messages: the server's own system message
  // comes first, and the last user message is split into a tool result and an image. The array of
  // tools has one entry, so `web_search` must have been left out.
  expect(model.requests[1]!.body).toMatchObject({
    tools: [{ function: { name: "weather", parameters } }],
    tool_choice: "required",
    parallel_tool_calls: false,
    messages: [
      { role: "system" },
      { role: "system", content: "Be brief." },
      { role: "user" },
      { role: "assistant", tool_calls: [{ id: "a", function: { arguments: '{"city":"Pune"}' } }] },
      { role: "tool", tool_call_id: "a", content: "Rain" },
      { role: "user", content: [{ type: "image_url", image_url: { url: "data:image/png;base64,AAAA" } }] },
    ],
  });

  const streamed = async (path: string, body: object) => {
    model.say({ text: ["It ", "rains."], calls });
    const { text } = await call(path, { messages: HELLO, stream: true, ...body });
    // Matches only `data:` lines that begin with a brace, which skips the closing `[DONE]`, as it
    // isn't a record.
    const records = [...text.matchAll(/^data: (\{.*)$/gm)].map(([, json]) => JSON.parse(json!));
    return { text, records };
  };
  const chat = await streamed("chat/completions", { stream_options: { include_usage: true } });
  expect(chat.records.map(({ choices }) => choices[0]?.delta.content ?? "").join("")).toBe("It rains.");
  expect(chat.records.at(-1)).toMatchObject({ choices: [], usage: { total_tokens: 120 }, model: "velmo/pro" });
  expect(chat.text.endsWith("data: [DONE]\n\n")).toBe(true);
  expect((await streamed("chat/completions", {})).text).not.toContain("usage");
  const events = (await streamed("messages", { max_tokens: 50 })).records;
  // The tool's block begins while the text block is still open, and both are stopped only at the
  // end.
  expect(events.map(({ type }) => type)).toEqual([
    "message_start",
    ...["content_block_start", "content_block_delta", "content_block_delta"],
    ...["content_block_start", "content_block_delta", "content_block_stop", "content_block_stop"],
    ...["message_delta", "message_stop"],
  ]);
  expect(events.at(-2)).toMatchObject({ delta: { stop_reason: "tool_use" }, usage: { output_tokens: 20 } });
});

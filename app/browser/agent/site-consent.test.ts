/*
 * Tests the site permissions with an in-memory file and a prompt that the test itself answers.
 * Each prompt adds an answer function and its abort signal to two arrays, so index 0 is the first
 * prompt opened and index 1 the second. Promises stay pending until a test answers or aborts,
 * which lets it check the state while a prompt is open.
 */
import { expect, test, vi } from "vitest";
import { runToolCall } from "../../tools/call-context.ts";
import { createSiteConsent } from "./site-consent.ts";
import { readAllowedSites } from "./site-policy.ts";

function setUp() {
  // One site is saved from the start, so tests can tell stored permissions from those given during
  // a run.
  let saved: { always: string[] } | null = { always: ["tea.example"] };
  const answers: ((response: number, checkboxChecked?: boolean) => void)[] = [];
  const signals: (AbortSignal | undefined)[] = [];
  const consent = createSiteConsent({
    appUrl: "https://velmo.example",
    servers: () => [],
    file: {
      load: () => saved,
      save(value) {
        saved = value;
        return true;
      },
    },
    ask: (_options, signal) =>
      new Promise((resolve) => {
        signals.push(signal);
        answers.push((response, checkboxChecked = false) => resolve({ response, checkboxChecked }));
        // An aborted prompt settles as button 1, the refusal, so waiting calls don't hang.
        signal?.addEventListener("abort", () => resolve({ response: 1, checkboxChecked: false }));
      }),
  });
  return { ...consent, answers, signals, saved: () => saved };
}

test("calls for one site share one prompt; only permanent permissions are stored", async () => {
  const { permitAgentSite, answers, endRun, access, saved, forget } = setUp();
  const calls = ["https://a.example/1", "https://www.a.example/2"].map(permitAgentSite);
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  answers[0]!(0);
  expect(await Promise.all(calls)).toEqual([{ ok: true }, { ok: true }]);
  endRun();
  expect(access("https://a.example")).toBe("ask");
  const always = permitAgentSite("https://a.example");
  // The ticked checkbox makes this permission permanent, so it outlasts the next `endRun`, unlike
  // the first one.
  answers[1]!(0, true);
  await always;
  endRun();
  expect([access("https://a.example"), saved()]).toEqual(["allowed", { always: ["a.example", "tea.example"] }]);
  const denied = permitAgentSite("https://b.example");
  answers[2]!(1);
  expect(await denied).toEqual({
    ok: false,
    reason: expect.stringMatching(/^The user did not allow Velmo Code to use b\.example/),
  });
  forget();
  expect([access("https://tea.example"), saved()]).toEqual(["ask", { always: [] }]);
});

test("the Preview's hosts are allowed together, and don't let the agent use these sites", async () => {
  const { permitPreviewHosts, mayPreviewReach, permitAgentSite, access, answers, saved, endRun } = setUp();
  const hosts = ["www.api.example", "mail.example", "localhost:5432"];
  const others = ["esm.sh", "fonts.gstatic.com", "tea.example"];
  // Before any prompt, fonts.gstatic.com is reachable without being saved, and tea.example because
  // it is saved; esm.sh is not.
  expect([...hosts, ...others].map(mayPreviewReach)).toEqual([false, false, false, false, true, true]);
  const permitted = permitPreviewHosts(hosts);
  answers[0]!(0, true);
  expect(await permitted).toBe(true);
  endRun();
  // The port is part of the permission: allowing localhost:5432 opens neither port 8888 nor
  // localhost without a port.
  expect([...hosts, "localhost:8888", "localhost"].map(mayPreviewReach)).toEqual([true, true, true, false, false]);
  expect(access("https://mail.example")).toBe("ask");
  // The prefix keeps preview permissions apart from agent ones in the same list, which is why
  // mail.example still gives "ask" above.
  const stored = ["preview:api.example", "preview:localhost:5432", "preview:mail.example", "tea.example"];
  expect(readAllowedSites(saved())).toEqual(new Set(stored));
  const site = permitAgentSite("https://shop.example");
  answers[1]!(0);
  await site;
  // The sharing goes one way: a site allowed for the agent is open to the Preview too.
  expect(mayPreviewReach("shop.example")).toBe(true);
});

test("the prompt closes when the last waiting call is cancelled", async () => {
  const { permitAgentSite, signals } = setUp();
  const calls = [new AbortController(), new AbortController()];
  const answers = calls.map(({ signal }) => runToolCall(signal, () => permitAgentSite("https://a.example")));
  calls[0]!.abort();
  // One call still waits, so its prompt must stay open.
  expect(signals[0]?.aborted).toBe(false);
  calls[1]!.abort();
  expect(signals[0]?.aborted).toBe(true);
  expect((await Promise.all(answers)).map(({ ok }) => ok)).toEqual([false, false]);
});

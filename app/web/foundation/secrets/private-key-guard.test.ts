/*
 * Checks that private keys are found in a message, saved through the desktop application and
 * replaced by aliases, or that the message is blocked. The helpers build synthetic keys and wrap
 * them in marker lines, and a fake desktop records what the guard hands over. Tests compare both
 * the returned text and that record, because a correct message alone would not show that the right
 * key was saved, or that none was.
 */
import { expect, test, vi } from "vitest";
import { containsPrivateKey } from "../../../common/private-keys.ts";
import { guardPrivateKey } from "./private-key-guard.ts";

const marker = (edge: string, type = "OPENSSH") => `-----${edge} ${type} PRIVATE KEY-----`;
const marked = (body: string, type?: string) => `${marker("BEGIN", type)}\n${body}\n${marker("END", type)}`;
/**
 * Wraps at 70 characters, the width the guard must also use when it rebuilds a key that came
 * without marker lines.
 */
const lines = (characters: string) => (characters.match(/.{1,70}/g) ?? []).join("\n");

/** Returns the Base64 text of an unencrypted OpenSSH key. Its length needs no "=" padding. */
function keyBody(fill: string): string {
  // Writes a four-byte big-endian number whose upper two bytes stay zero, so values must be below
  // 65,536. For example, 137 becomes the bytes 0, 0, 0, 137.
  const number = (value: number) => String.fromCharCode(0, 0, value >> 8, value & 255);
  const text = (value: string) => number(value.length) + value;
  const parts = [
    "openssh-key-v1\0",
    text("none"),
    text("none"),
    text(""),
    number(1),
    text(fill.repeat(51)),
    text(fill.repeat(137)),
  ];
  return btoa(parts.join(""));
}
const [first, second] = [keyBody("a"), keyBody("b")];

/**
 * Each call gets its own record, so numbering restarts at server-1 in every test. The alias counts
 * the keys saved so far, which makes it show the order of saving. The guard requires list to be
 * present as well as saveKey.
 */
function desktop() {
  const saved: string[] = [];
  const saveKey = vi.fn(async (key: string, _context: string) => {
    saved.push(key);
    return { ok: true as const, alias: `server-${saved.length}` };
  });
  return { saved, saveKey, list: async () => [] };
}

test("a key without BEGIN and END lines is detected in several lines, in one line, and with spaces instead of line breaks", () => {
  for (const text of [lines(first), first, lines(first).replaceAll("\n", " ")])
    expect(containsPrivateKey(`key: ${text}`)).toBe(true);
  // The opening characters of a key are not enough, even nine times over, when ordinary words
  // follow them.
  expect(containsPrivateKey("b3BlbnNzaC1rZXktdjEA is how each of them begins ".repeat(9))).toBe(false);
});

test.each([
  [
    "a key with BEGIN and END lines",
    `on root@host:\n${marked(lines(first))}\nthanks`,
    'on root@host:\n[SSH_KEY_SAVED: alias="server-1"]\nthanks',
    [first],
  ],
  [
    "two keys",
    `${marked(first, "RSA")} and ${marked(second)}`,
    '[SSH_KEY_SAVED: alias="server-1"] and [SSH_KEY_SAVED: alias="server-2"]',
    [first, second],
  ],
  [
    "a key without BEGIN and END lines, followed by text",
    `${first} for server web`,
    '[SSH_KEY_SAVED: alias="server-1"] for server web',
    [first],
  ],
  [
    "one key with and one without BEGIN and END lines",
    `${marked(first)}\n${lines(second)}`,
    '[SSH_KEY_SAVED: alias="server-1"]\n[SSH_KEY_SAVED: alias="server-2"]',
    [first, second],
  ],
  [
    "two keys without BEGIN and END lines",
    `${lines(first)}\n${lines(second)}`,
    '[SSH_KEY_SAVED: alias="server-1"]\n[SSH_KEY_SAVED: alias="server-2"]',
    [first, second],
  ],
])("%s: saved in order, and the message names the servers", async (_name, text, sent, bodies) => {
  const remote = desktop();
  expect(await guardPrivateKey(text, remote)).toEqual({ ok: true, text: sent });
  // Removes marker lines and whitespace, so that only the Base64 bodies are compared, whether or
  // not a key was wrapped.
  expect(remote.saved.map((key) => key.replace(/-----.*-----|\s/g, ""))).toEqual(bodies);
  // The desktop application guesses the server from this context, which must not contain the keys again.
  for (const [, context] of remote.saveKey.mock.calls) expect(containsPrivateKey(context)).toBe(false);
});

test.each([
  ["dashes", (key: string) => key.replaceAll("-----", "—–")],
  [
    "non-breaking hyphens, and its spaces non-breaking spaces",
    (key: string) => key.replaceAll("-", "\u2011").replaceAll(" ", "\u00a0"),
  ],
  ["non-breaking spaces", (key: string) => key.replaceAll("-", "\u00a0")],
])("a key whose hyphens became %s is saved in its original form", async (_name, change) => {
  const remote = desktop();
  // The type is RSA because a key found without its markers is rebuilt as OPENSSH. Getting RSA
  // back shows that the altered marker lines themselves were recognized.
  const text = change(marked(lines(first), "RSA"));
  expect(await guardPrivateKey(`for web:\n${text}\nthanks`, remote)).toEqual({
    ok: true,
    text: 'for web:\n[SSH_KEY_SAVED: alias="server-1"]\nthanks',
  });
  expect(remote.saved).toEqual([marked(lines(first), "RSA")]);
});

test("a key without BEGIN and END lines is saved as a complete key file", async () => {
  const remote = desktop();
  await guardPrivateKey(first, remote);
  expect(remote.saved).toEqual([marked(lines(first))]);
});

// Most of these texts also hold a complete key body, so a guard that saved keys while still
// reading would leave one behind. In the fourth case the END line of the second key must not close
// the first.
test.each([
  ["a PuTTY key and a valid key", `PuTTY-User-Key-File-3: ssh-ed25519\n${marked(first)}`, /PuTTY key \(\.ppk\)/],
  ["no END line", `${marker("BEGIN")}\n${first}`, /looks cut off/],
  ["a second key without an END line", `${marked(first)}\n${marker("BEGIN")}\n${second}`, /looks cut off/],
  ["a first key without an END line", `${marker("BEGIN")}\n${first.slice(0, 90)}\n${marked(second)}`, /looks cut off/],
  ["an END line of another type", `${marker("BEGIN")}\n${first}\n${marker("END", "RSA")}`, /looks cut off/],
])("%s: the message is blocked before any key is saved", async (_name, text, sentence) => {
  const remote = desktop();
  expect(await guardPrivateKey(text, remote)).toEqual({ ok: false, error: expect.stringMatching(sentence) });
  expect(remote.saved).toEqual([]);
});

test("a message with a key is blocked without the desktop application, and if the key can't be saved", async () => {
  // Passing undefined selects the parameter's default, so this case relies on the test environment
  // having no desktop bridge.
  expect(await guardPrivateKey(marked(first), undefined)).toEqual({
    ok: false,
    error: expect.stringMatching(/must never be sent/),
  });
  const error = "No server was chosen for the key, so the key was not saved and the message was not sent.";
  expect(await guardPrivateKey(marked(first), { ...desktop(), saveKey: async () => ({ ok: false, error }) })).toEqual({
    ok: false,
    error,
  });
});

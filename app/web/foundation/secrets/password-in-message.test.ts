/*
 * Pins down which texts the detector takes for password messages, then how a person's answer
 * decides whether such a text may be sent.
 */
import { expect, test } from "vitest";
import { looksLikePasswordMessage } from "../../../common/detect-passwords.ts";
import { confirmPasswordInMessage } from "./password-in-message.ts";

test.each([
  ["password: hunter22", true],
  ["The Password is abc", true],
  ["The password is", false],
  ["I forgot my password", false],
  ["A sign-up form where the password is required", false],
  ["Fields: name; password: required, hidden", false],
  ["The password is required, and the old password is hunter22", true],
  ["password: Required1", true],
  ["DB_PASSWORD=hunter2", true],
  ['{ "password": "hunter2" }', true],
  ['{ "password": "", "name": "ada" }', false],
  ['{ "password": "string" }', false],
  ["reset_password_form=shown", false],
  ["ssh root@10.0.0.4\nxK9#mPq2w", true],
  ["ssh -p 2222 root@10.0.0.4\r\nxK9#mPq2w\r\n", true],
  ["xK9#mPq2w", false],
  ["Mail me at ada@example.com.\nAbc123.", true],
  ["ssh root@10.0.0.4\nReport-2.txt", false],
  ["ssh root@10.0.0.4\nhttps://Example.com-2", false],
  ["ssh root@10.0.0.4\n/var/www/Site-2", false],
  [`ssh root@10.0.0.4\n${"aB3-".repeat(17)}`, false],
  ["ssh root@10.0.0.4\naB3-x", false],
])("%j asks first: %s", (text, asks) => expect(looksLikePasswordMessage(text)).toBe(asks));

test("the person decides about a message with a password, and long texts are checked quickly", () => {
  expect([true, false].map((answer) => confirmPasswordInMessage("pwd=secret", () => answer))).toEqual([true, false]);
  const started = performance.now();
  // Each piece grows to about 200,000 characters, since repeat drops the fraction: "password "
  // repeats 22,222 times. Repeated near-matches would expose a pattern whose time grows faster
  // than the text.
  for (const piece of ["ssh ", "password ", "a@b.", ".,;", "ssh a"])
    looksLikePasswordMessage(piece.repeat(200_000 / piece.length));
  expect(performance.now() - started).toBeLessThan(1_000);
});

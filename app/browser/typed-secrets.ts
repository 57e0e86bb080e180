/**
 * Secrets that the person typed on web pages, kept in memory to mask them in page text and console logs that the agent reads, even after
 * the field is gone.
 */
import { HIDDEN } from "../common/secret-masks.ts";
import { createSecretMask, type FieldInfo, isSecretAnywhere, protectedFieldReason } from "./agent/protected-fields.ts";
import ABOUT from "./page/about-field.js?raw";
import SECRETS from "./page/secrets.js?raw";
import type { PageScript } from "./page-connection.ts";

const MAX = 50;
/** Minimum length to mask a secret everywhere: shorter ones, such as a card's security code, may match unrelated text. */
const MIN = 6;

let typed: string[] = [];
let long = createSecretMask([]);
let all = createSecretMask([]);

/** Whether the word is more than the first half of a secret. Some pages log the field's value on each key press. */
const isBeginning = (word: string) => typed.some((known) => word.length > known.length / 2 && known.startsWith(word));

function hear(text: string) {
  const { value, about } = JSON.parse(text) as { value: string; about: FieldInfo };
  if (!protectedFieldReason(about) || !isSecretAnywhere(about, value)) return;
  // Each key press reports a longer value. Replace the shorter one.
  typed = [...typed.filter((known) => !value.startsWith(known)), value].slice(-MAX);
  long = createSecretMask(typedSecrets());
  all = createSecretMask(typed);
}

export const TYPED_SECRETS: PageScript = {
  world: "velmo-secrets",
  source: `${ABOUT}\n${SECRETS}`,
  tells: { name: "velmoTyped", hear },
};

/** Secrets that are long enough to be masked everywhere. */
export const typedSecrets = () => typed.filter(({ length }) => length >= MIN);
export const maskTypedSecrets = (words: string) => (long.isNone ? words : long.hide(words));
/** For console logs: also masks short secrets and beginnings of secrets. */
export const maskAllTypedSecrets = (words: string) =>
  all.isNone ? words : all.hide(words).replace(/[^\s"'`,;:=/()<>[\]{}]{3,}/g, (word) => (isBeginning(word) ? HIDDEN : word));

/** What the person types into the secret fields of web pages: pages repeat it, and write it to their consoles, also when the field is gone. */
import { HIDDEN } from "../common/secret-masks.ts";
import { type FieldInfo, hideHeld, isSecretAnywhere, protectedFieldReason } from "./agent/protected-fields.ts";
import ABOUT from "./page/about-field.js?raw";
import SECRETS from "./page/secrets.js?raw";
import type { PageScript } from "./page-connection.ts";

const MAX = 50;
/** A shorter one, such as the three digits of a card, may mean anything elsewhere. */
const MIN = 6;

let typed: string[] = [];
let long = hideHeld([]);
let all = hideHeld([]);

/** Some pages log each key press, so the beginning of a secret is hidden as well once it is more than half of it. */
const isBeginning = (word: string) => typed.some((known) => word.length > known.length / 2 && known.startsWith(word));

function hear(text: string) {
  const { value, about } = JSON.parse(text) as { value: string; about: FieldInfo };
  if (!protectedFieldReason(about) || !isSecretAnywhere(about, value)) return;
  // Each key tells a little more of it.
  typed = [...typed.filter((known) => !value.startsWith(known)), value].slice(-MAX);
  long = hideHeld(typedSecrets());
  all = hideHeld(typed);
}

export const TYPED_SECRETS: PageScript = {
  world: "velmo-secrets",
  source: `${ABOUT}\n${SECRETS}`,
  tells: { name: "velmoTyped", hear },
};

/** Those that are secret wherever they stand. */
export const typedSecrets = () => typed.filter(({ length }) => length >= MIN);
export const withoutTyped = (words: string) => (long.isNone ? words : long.hide(words));
/** For what a page wrote of itself to nobody in particular, where short ones are hidden as well. */
export const withoutAnyTyped = (words: string) =>
  all.isNone ? words : all.hide(words).replace(/[^\s"'`,;:=/()<>[\]{}]{3,}/g, (word) => (isBeginning(word) ? HIDDEN : word));

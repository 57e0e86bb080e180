/*
 * Creates, finds, lists and revokes API keys in a table of its own, which is set up when
 * `createApiKeys` runs. `make` builds the secret and stores its hash, so later lookups hash the
 * presented secret and compare hashes. Keys of the kind "account" are named, limited in number and
 * listed, while `only` and `replace` handle a kind with a single key per account.
 */
import { randomInt, randomUUID } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { API_KEY_LIMIT, API_KEY_NAME_MAX_LENGTH } from "../../app/common/api-keys.ts";
import { sha256 } from "../../app/common/sha256.ts";
import { STARTUP_KEY_PREFIX } from "../../app/common/startup-registration.ts";
import type { ApiKey } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";

/** Whose tokens the key uses: the account's, or those of its startup. */
export type KeyKind = keyof typeof PREFIXES;
/**
 * The type leaves out `hash`, although `select *` returns that column too.
 */
export type KeyRow = {
  id: string;
  account_id: string;
  kind: KeyKind;
  name: string;
  start: string;
  ending: string;
  created: number;
  last_used: number | null;
};
export type ApiKeys = ReturnType<typeof createApiKeys>;

/**
 * `KeyKind` is derived from these names, so an entry added here is also a new kind.
 */
const PREFIXES = { account: "velmo-key-", startup: STARTUP_KEY_PREFIX };
/**
 * Has no I, O, l, 0 or 1, which are easily mistaken for one another when a key is read or typed.
 */
const LETTERS = "ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz23456789";

/** The API key in a request's `Authorization` or `x-api-key` header. Empty if missing. */
export const keyIn = ({ headers }: IncomingMessage): string =>
  /^bearer\s+(\S.*)$/i.exec(headers.authorization ?? "")?.[1] ?? String(headers["x-api-key"] ?? "");

/** API keys of people's own programs. A key is shown once, and only its hash is stored. */
export function createApiKeys(store: Store) {
  // Deleting an account deletes its keys through the cascade, provided that the database enforces
  // foreign keys.
  store.define(`create table if not exists api_keys (
    id text primary key,
    account_id text not null references accounts(id) on delete cascade,
    kind text not null,
    hash text not null unique,
    name text not null,
    start text not null,
    ending text not null,
    created integer not null,
    last_used integer
  )`);
  const list = (accountId: string, kind: KeyKind) =>
    store.all<KeyRow>("select * from api_keys where account_id = ? and kind = ? order by created desc", accountId, kind);
  function make(accountId: string, kind: KeyKind, name = ""): { secret: string; row: KeyRow } {
    const secret = PREFIXES[kind] + Array.from({ length: 32 }, () => LETTERS[randomInt(LETTERS.length)]).join("");
    // `start` and `ending` are kept because the secret can't be recovered from its hash. For an
    // account key, `start` is the 10 characters of the prefix and 4 random ones, so 24 of the 32
    // random characters stay hidden.
    const row = {
      id: randomUUID(),
      account_id: accountId,
      kind,
      name,
      start: secret.slice(0, PREFIXES[kind].length + 4),
      ending: secret.slice(-4),
      created: Date.now(),
      last_used: null,
    };
    store.insert("api_keys", { ...row, hash: sha256(secret) });
    return { secret, row };
  }
  const shown = ({ id, name, start, ending, created, last_used }: KeyRow): ApiKey => ({
    id,
    name,
    maskedKey: `${start}…${ending}`,
    createdAt: created,
    ...(last_used !== null && { lastUsedAt: last_used }),
  });

  return {
    /** The id of the key's account. Undefined for an invalid or revoked key. */
    ownerOf: (secret: string, kind: KeyKind) =>
      store.get<KeyRow>("select * from api_keys where hash = ? and kind = ?", sha256(secret), kind)?.account_id,
    used: (secret: string) => void store.run("update api_keys set last_used = ? where hash = ?", Date.now(), sha256(secret)),

    /** The account's only key of a kind that allows just one. */
    only: (accountId: string, kind: KeyKind): KeyRow | undefined => list(accountId, kind)[0],
    /** Replaces that key with a new one. */
    replace: (accountId: string, kind: KeyKind): string =>
      store.together(() => {
        // The delete has to come first: after `make`, it would remove the new key as well.
        store.run("delete from api_keys where account_id = ? and kind = ?", accountId, kind);
        return make(accountId, kind).secret;
      }),

    list: (accountId: string): ApiKey[] => list(accountId, "account").map(shown),
    create(accountId: string, wanted: unknown): { secret: string; key: ApiKey } {
      const name = String(wanted ?? "").trim();
      if (!name) throw new PublicError("Name the key after where it will run.");
      if (name.length > API_KEY_NAME_MAX_LENGTH)
        throw new PublicError(`A key’s name may have ${API_KEY_NAME_MAX_LENGTH} characters at most.`);
      // Startup keys don't count towards this limit.
      if (list(accountId, "account").length >= API_KEY_LIMIT)
        throw new PublicError(`You have ${API_KEY_LIMIT} keys, which is the most. Revoke one that you no longer use.`);
      const { secret, row } = make(accountId, "account", name);
      return { secret, key: shown(row) };
    },
    hasAny: (accountId: string): boolean => store.get("select 1 from api_keys where account_id = ?", accountId) !== undefined,
    // Covers both kinds, unlike `revoke`, which leaves startup keys alone.
    revokeAll: (accountId: string) => void store.run("delete from api_keys where account_id = ?", accountId),
    // The account is part of the condition, so the id of another account's key deletes nothing.
    revoke: (accountId: string, id: unknown) =>
      void store.run("delete from api_keys where account_id = ? and kind = 'account' and id = ?", accountId, String(id)),
  };
}

import { expect, test } from "vitest";
import { maskSecretValues, scrubSecrets } from "../../app/common/secret-masks.ts";
import { compare } from "../benchmark.ts";

const SHORT = 200_000;
const REPEATS = 5;

/** Worst cases of unlimited length that a server may send: ordinary text, one endless line, keys without an end. */
const TEXTS = {
  "settings and logs": "2026-01-01 GET /shop 200\nDB_PASSWORD=hunter22\n'api_key' => 'abcdef',\nhttps://me:word@db/x\n",
  "one long line": "token_of_a_name=",
  "beginnings of keys": "-----BEGIN RSA PRIVATE KEY-----\n",
};

test.each(Object.entries(TEXTS))("masking %s takes time in proportion", async (name, piece) => {
  const text = (length: number) => piece.repeat(Math.ceil(length / piece.length));
  const [short, long] = [text(SHORT), text(10 * SHORT)];
  const time = async (text: string, times: number) => {
    const begin = performance.now();
    for (let count = 0; count < times; count++) expect(maskSecretValues(scrubSecrets(text, ["correct horse"]))).toBeTruthy();
    return (performance.now() - begin) / times;
  };
  await compare({
    name: `Masking ten times as much (${name})`,
    limit: 12,
    ours: () => time(long, 1),
    bare: () => time(short, REPEATS),
    rounds: 9,
  });
});

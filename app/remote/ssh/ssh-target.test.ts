/*
 * Checks which login `parseSshTarget` reads out of free text, from full commands and SFTP
 * addresses to listed details and prose. The first table passes no options, so its results rest on
 * the text and the built-in default port alone. The second test supplies an SSH config and a file
 * check to show which source wins. The last table feeds in very long lines, to hold the parser to
 * a time limit.
 */
import { expect, test } from "vitest";
import type { ResolvedConfig } from "./ssh-config.ts";
import { parseSshTarget } from "./ssh-target.ts";

const A = "203.0.113.7";
/**
 * The port defaults to 22, as in the parser. `toEqual` compares whole results, so an unexpected
 * `keyPath`, `jump` or `alias` fails a row.
 */
const at = (username: string, host: string, port = 22, more: object = {}) => ({ username, host, port, ...more });

// A null row must fail on every route, because the parser goes on to listed details and plain
// addresses when a command yields nothing. With `-vp 2222`, the flag is read as `-v`, which takes
// no value, so 2222 becomes the host and has no username. The later address search finds nothing
// either, since it needs a word without a leading hyphen after "ssh".
test.each([
  [`ssh -p 2222 user@${A}`, at("user", A, 2222)],
  [`ssh user@${A} -p 2222`, at("user", A, 2222)],
  [`ssh user@${A} ps -p 1234`, at("user", A)],
  [`ssh -l admin ${A}`, at("admin", A)],
  [`ssh -l admin deploy@${A}`, at("deploy", A)],
  [`ssh -o Port=2200 -oUser=deploy ${A}`, at("deploy", A, 2200)],
  [`ssh -p2222 user@${A}:2201`, at("user", A, 2201)],
  [`please use ssh to user@${A} tomorrow`, at("user", A)],
  [`ssh -p 99999 user@${A}`, null],
  [`ssh -vp 2222 user@${A}`, null],
  [`It is (user@${A}:2222).`, at("user", A, 2222)],
  [`me@box or user@${A}`, null],
  ["user@[2001:db8::1]:2222", at("user", "2001:db8::1", 2222)],
  ["ssh -4 user@[2001:db8::1]:2222", at("user", "2001:db8::1", 2222)],
  ["ssh user@2001:db8:1:2:3:4:5:6", at("user", "2001:db8:1:2:3:4:5:6")],
  [`ssh -i ~/.ssh/key.pem user@${A}`, at("user", A, 22, { keyPath: "~/.ssh/key.pem" })],
  [`ssh -i "/my keys/a" user@${A}`, at("user", A, 22, { keyPath: "/my keys/a" })],
  [`ssh -i 'key;rm' user@${A}`, at("user", A)],
  [`ssh -J bastion user@${A}`, at("user", A, 22, { jump: "bastion" })],
  [`ssh user@${A};ls`, null],
  [`Use \`ssh -p 2222 user@${A}\`.`, at("user", A, 2222)],
  [`It is ssh -p 2222 user@${A}, then look around.`, at("user", A, 2222)],
  [`"ssh user@${A} -p 2222" -p 1`, at("user", A, 2222)],
  [`ssh user@${A} -p 2222.`, at("user", A, 2222)],
  ["ssh blog", null],
  [`${"\n".repeat(40)}ssh user@${A}`, null],
  [`ssh://user@${A}`, null],
  [`user@${A}, port 2222`, at("user", A, 2222)],
  [`It is user@${A} (port 222).`, at("user", A, 222)],
  [`ssh user@${A} on port 2222, please`, at("user", A, 2222)],
  [`ssh user@${A}:2201, port 2222`, at("user", A, 2201)],
  [`user@${A}, where the shop runs on port 3000`, at("user", A)],
  [`sftp -P 222 user@${A}`, at("user", A, 222)],
  [`sftp://user@${A}:222/var/www`, at("user", A, 222)],
  [`I have sftp access:\nuser@${A}`, at("user", A)],
  [`Host: user@${A}\nPort: default`, at("user", A)],
  [`Host: user@${A}\nPort: 222`, at("user", A, 222)],
  [`- **Host:** ${A}\n- **Port:** 222\n- **Username:** user\n\nada@example.com`, at("user", A, 222)],
  [`Database\nHost: db\nPort: 3306\n\nssh user@${A}`, at("user", A)],
  [`Database:\nHost: db.example\nUser: shop\nPort: 3306\n\nThe site is on user@${A}`, at("user", A)],
  [`## Database\n\nHost: db.example\nUser: shop\nPort: 3306\nSite: user@${A}`, at("user", A)],
  [`Database:\nHost: db.example\nUser: shop\n\nSFTP:\n\nHost: ${A}\nUser: user\nSSH-Port: 222`, at("user", A, 222)],
  [`Database: club\nHost: db.example\nUser: shop\n\nThe site is on user@${A}`, at("user", A)],
  [`Host: sql.example\nDatabase: club\nUser: shop\n\nThe site is on user@${A}`, at("user", A)],
  [`MySQL\n\nHost: sql.example\nUser: shop\n\nThe site is on user@${A}`, at("user", A)],
  [`Host: sql.example\nUser: shop\nPort: 3306\nThe site is on user@${A}`, at("user", A)],
  [`Database: club\nHost: ${A}\nUser: user`, at("user", A)],
  [`Host: sql.example\nUser: shop\nDatabase: club\n\nHost: ${A}\nUser: user\n\nada@example.com`, at("user", A)],
  [`Name: Club\nPassword: x\nHost: ${A}\nUser: user\nThanks\n\nada@example.com`, at("user", A)],
  [`My server:\nHost: ${A}\nUser: user`, at("user", A)],
  [`user@${A} (SSH, port 2222)`, at("user", A, 2222)],
  [`It is user@${A}\nport 2222.`, at("user", A, 2222)],
])("%j names %j", (text, target) => expect(parseSshTarget(text)).toEqual(target));

test("an SSH config alias is resolved, and options of the command override the config", () => {
  const config: ResolvedConfig = {
    named: true,
    hostName: "blog.example.com",
    user: "ada",
    port: 2200,
    jump: null,
    identityFiles: ["/keys/none", "/keys/blog"],
  };
  // Names other than "blog" still get the user ada, as with settings for all hosts, so a missing
  // user can't be what rejects them.
  const resolve = (name: string) => (name === "blog" ? config : { ...config, named: false, hostName: null });
  // The first identity file doesn't exist here, so the search must go on to the second.
  const options = { resolve, fileExists: (path: string) => path === "/keys/blog" };
  const more = { keyPath: "/keys/blog", alias: "blog" };
  expect(parseSshTarget("ssh blog", options)).toEqual(at("ada", "blog.example.com", 2200, more));
  // An explicit 22 must beat the 2200 of the config, so the parser can't treat the default port as
  // unset.
  expect(parseSshTarget("ssh -p 22 root@blog", options)).toEqual(at("root", "blog.example.com", 22, more));
  expect(parseSshTarget("This is my ssh key for the server", options)).toBeNull();
});

// Each text has about 200,000 characters, where quadratic work would mean some 40 billion steps.
test.each([
  ["ssh commands", "ssh -v ".repeat(28_000)],
  ["open quotes", 'ssh "'.repeat(40_000)],
  ["spaces", `ssh${" ".repeat(200_000)}`],
  ["addresses", " a@a".repeat(50_000)],
])("a long message of %s is read quickly", (_what, text) => {
  const started = performance.now();
  expect(parseSshTarget(text)).toBeNull();
  expect(performance.now() - started).toBeLessThan(3_000);
});

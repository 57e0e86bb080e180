import { createHmac } from "node:crypto";
import { mkdirSync, mkdtempSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import ssh2 from "ssh2";
import { expect, test } from "vitest";
import { hostKeyFingerprint } from "./host-keys.ts";
import { knownHostKeys } from "./known-hosts.ts";
import { readSshConfig, resolveSshConfig } from "./ssh-config.ts";
import { defaultKeyFiles, extraKeyFiles } from "./ssh-home.ts";

/** Creates a home folder with these files in `.ssh`, each newer than the one before. */
function homeWith(files: Record<string, string>) {
  const home = mkdtempSync(join(tmpdir(), "velmo-home-"));
  for (const [index, [name, text]] of Object.entries(files).entries()) {
    const file = join(home, ".ssh", name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
    utimesSync(file, 1_000 + index, 1_000 + index);
  }
  return home;
}

test("lists default keys in OpenSSH's order and other keys newest first, without keys saved by Velmo", () => {
  const key = `-----BEGIN OPENSSH PRIVATE KEY-----\n${"a".repeat(100)}`;
  const home = homeWith({
    id_rsa: key,
    id_ed25519: key,
    old: key,
    work: key,
    "aws.pem": key,
    home: key,
    velmo_shop: key,
    "work.pub": key,
    "notes.txt": `My key:\n${key}`,
    small: key.slice(0, 79),
    large: key.padEnd(20_001),
  });
  const names = (files: { path: string }[]) => files.map(({ path }) => basename(path));
  expect(names(defaultKeyFiles(home))).toEqual(["id_ed25519", "id_rsa"]);
  expect(names(extraKeyFiles({ home }))).toEqual(["home", "aws.pem", "work"]);
});

test("known_hosts entries match by host name and port", () => {
  const line = () => ssh2.utils.generateKeyPairSync("ed25519").public.split(" ").slice(0, 2).join(" ");
  const [plain, hashed, damaged, negated] = [line(), line(), line(), line()] as [string, string, string, string];
  const salt = Buffer.from("salt of a hashed name").toString("base64");
  const hash = createHmac("sha1", Buffer.from(salt, "base64")).update("[shop.example.com]:2222").digest("base64");
  const home = homeWith({
    known_hosts: [
      ...["# shop.example.com", `@revoked shop.example.com ${damaged}`, `shop.example.com ssh-rsa ${damaged.split(" ")[1]}`],
      ...[`*.example.com ${negated}`, `shop.example.com,!SHOP.example.com ${negated}`],
      ...[`other,Shop.example.com ${plain} a comment\r`, `|1|${salt}|${hash} ${hashed}`],
    ].join("\n"),
  });
  const known = (key: string) => ({
    type: "ssh-ed25519",
    fingerprint: hostKeyFingerprint(Buffer.from(key.split(" ")[1] as string, "base64")),
  });
  expect(knownHostKeys("SHOP.example.com", 22, home)).toEqual([known(plain)]);
  expect(knownHostKeys("shop.example.com", 2222, home)).toEqual([known(hashed)]);
});

test("parses the SSH config like OpenSSH, for the options that Velmo uses", () => {
  const home = homeWith({
    config: `
      IdentityFile ~/.ssh/all
      Include conf.d/*
      Port 2200
      Host blog !old "quoted
        HostName=%h.example.com # where it is
        IdentityFile "%d/keys/%r of %%h"
        ProxyJump none
      Match user root
        User root
        Include conf.d/b
      Host *
        HostName late.example.com
        User ada
      Host far
        ProxyCommand nc %h`,
    "conf.d/b": "Host inner\n  User b\n  Port 1x",
    "conf.d/a": "Host inner\n  User a",
  });
  const blocks = readSshConfig({ home });
  const about = (name: string) => resolveSshConfig(blocks, name, { home });
  expect(about("blog")).toEqual({
    named: true,
    hostName: "blog.example.com",
    user: "ada",
    port: 2200,
    jump: null,
    identityFiles: [join(home, ".ssh/all"), `${home}/keys/ada of %h`],
  });
  expect(about("inner")).toMatchObject({ named: true, user: "a", port: null });
  expect(about("old")).toMatchObject({ named: false, hostName: "late.example.com" });
  expect(about("far").jump).toBe("nc %h");
  expect(readSshConfig({ home: join(home, "none") })).toEqual([]);
});

import { execFileSync, spawn } from "node:child_process";
import { existsSync, mkdtempSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { agentIdentities } from "./ssh-agent.ts";

test("lists the keys of an SSH agent with their comments", async () => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-agent-"));
  const socket = join(folder, "agent");
  const agent = spawn("ssh-agent", ["-D", "-a", socket], { stdio: "ignore" });
  onTestFinished(() => void agent.kill());
  await vi.waitFor(() => expect(existsSync(socket)).toBe(true), 5_000);
  for (const comment of ["ada@home", ""]) {
    const key = join(folder, `key-${comment}`);
    execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-C", comment, "-f", key]);
    execFileSync("ssh-add", ["-q", key], { env: { ...process.env, SSH_AUTH_SOCK: socket }, stdio: "ignore" });
  }
  expect(await agentIdentities(socket)).toMatchObject({ ok: true, count: 2, comments: expect.arrayContaining(["ada@home"]) });
});

test("a missing or silent SSH agent resolves with ok: false", async () => {
  const socket = join(mkdtempSync(join(tmpdir(), "velmo-agent-")), "silent");
  expect(await agentIdentities(socket)).toEqual({ ok: false });
  const silent = createServer((connection) => void connection.on("error", () => {}));
  await new Promise<void>((resolve) => silent.listen(socket, resolve));
  onTestFinished(() => void silent.close());
  expect(await agentIdentities(socket, 100)).toEqual({ ok: false });
});

import ssh2 from "ssh2";
import { test } from "vitest";
import { openSession } from "../../app/remote/ssh/open-session.ts";
import { compare } from "../benchmark.ts";
import { PASSWORD, startServerLab } from "../server-lab.ts";

const COMMANDS = 20;

async function time(run: () => Promise<unknown>): Promise<number> {
  const begin = performance.now();
  for (let count = 0; count < COMMANDS; count++) await run();
  return performance.now() - begin;
}

test("a command on an open connection", async () => {
  const lab = await startServerLab();
  const server = { host: "127.0.0.1", port: lab.port, username: "words" };
  const session = await openSession(server, { auth: { password: PASSWORD }, verifyHostKey: () => true });
  const bare = new ssh2.Client();
  await new Promise<void>((ready, failed) => {
    bare.on("ready", ready).on("error", failed);
    bare.connect({ ...server, password: PASSWORD });
  });
  const runBare = () =>
    new Promise<string>((resolve, reject) => {
      bare.exec("echo hello", (error, channel) => {
        if (error) return reject(error);
        let text = "";
        channel.on("data", (chunk: Buffer) => (text += chunk));
        channel.on("close", () => resolve(text));
        channel.end();
      });
    });
  await compare({
    name: "A command on an open connection, against the SSH library's own call",
    limit: 1.3,
    ours: () => time(() => session.exec("echo hello")),
    bare: () => time(runBare),
  });
  session.close();
  bare.end();
  await lab.stop();
});

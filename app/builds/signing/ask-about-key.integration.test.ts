/*
 * Runs the key prompts against a real key: `keytool` creates it, `exportKey` writes the backup,
 * and `createKeyQuestions` restores from that. Queues of files and passphrases stand in for the
 * person, and each call takes the next entry, so their order must match the order of the dialogs.
 * `keytool` must be on the PATH.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { QuestionOptions } from "../../questions/question-relay.ts";
import { createKeyQuestions } from "./ask-about-key.ts";
import { exportKey } from "./backup.ts";
import { createKeyCopies } from "./key-copies.ts";
import { keyPaths } from "./key-files.ts";

const { env } = process;

test("restores a key from a backup after a wrong file and a wrong passphrase, and Stop closes the prompt", async () => {
  const dir = mkdtempSync(join(tmpdir(), "velmo-key-question-"));
  onTestFinished(() => rmSync(dir, { recursive: true }));
  const { file, props } = keyPaths(dir);
  mkdirSync(dirname(file), { recursive: true });
  // Split at spaces below, so no argument here may contain one. The path of the key is passed
  // separately because it might.
  const keytool = "-genkeypair -noprompt -alias upload -keyalg RSA -storetype PKCS12 -storepass secret -dname CN=Notes -keystore";
  execFileSync("keytool", [...keytool.split(" "), file], { stdio: "ignore" });
  writeFileSync(props, "storePassword=secret\n");
  const backup = join(dir, "notes.velmokey");
  await exportKey(dir, backup, "ABCD-EFGH", { secrets: null, env, copies: createKeyCopies(join(dir, "data")) });

  const asked: QuestionOptions[] = [];
  const problems: (string | null)[] = [];
  // One entry per file dialog: cancelled, not a backup, then the backup twice, because the first
  // passphrase prompt is cancelled and leads back to the question. That makes four questions, and
  // only the third opens with the error about the file.
  const files = [null, file, backup, backup];
  const passphrases = [null, "ABCD", "ABCD-EFGH"];
  const press = async (label: string, options: QuestionOptions) => {
    asked.push(options);
    // A label that isn't offered gives -1, which `askAboutKey` treats as declining. A misspelled
    // label therefore yields null.
    return { response: options.buttons!.indexOf(label), checkboxChecked: false };
  };
  const ask = (label: string) =>
    createKeyQuestions({
      env,
      askOneAtATime: (options) => press(label, options),
      chooseBackup: async () => files.shift()!,
      async askPassphrase({ problem }) {
        problems.push(problem);
        return passphrases.shift()!;
      },
    });

  const gone = { trouble: "gone", appName: "Notes", dir, owner: null, hasCopy: false } as const;
  expect(await ask("Restore from a backup…")(gone)).toEqual({ backup, passphrase: "ABCD-EFGH" });
  expect(asked.map(({ detail }) => detail!.startsWith("That file is not an exported Velmo upload key."))).toEqual([
    false,
    false,
    true,
    false,
  ]);
  expect(problems).toEqual([null, null, "Wrong passphrase, or the file was changed."]);
  expect(asked[0]!.buttons).toEqual(["Restore from a backup…", "Make a new key", "Don’t build"]);

  // This advice appears because `owner` is null; it is left out when `owner.isHere` is true.
  expect(asked[0]!.detail).toContain("If you started from somebody else’s project, make your own key.");

  const owner = { app: "Diary", folder: dir, isHere: true };
  expect(await ask("Don’t build")({ ...gone, owner, hasCopy: true })).toBeNull();
  expect(asked.at(-1)).toMatchObject({
    message: "Bring back the key that signs “Diary”?",
    buttons: ["Bring it back", "Make a new key", "Don’t build"],
  });
  // A project can claim to be any app. The prompt shows which app owns the key, and to which folder it would be copied.
  const elsewhere = { ...owner, folder: "/home/ada/diary", isHere: false };
  // A copy whose owner is elsewhere switches to the prompt of `forAnotherProject`, where the label
  // for "copy" differs.
  expect(await ask("Yes, use its key")({ ...gone, owner: elsewhere, hasCopy: true })).toBe("copy");
  expect(asked.at(-1)!.message).toBe("Is this the same app as “Diary”?");
  for (const folder of [elsewhere.folder, dir]) expect(asked.at(-1)!.detail).toContain(folder);
  // The button is pressed all the same, so null shows that the signal is checked after the answer
  // and outranks it.
  expect(await ask("Make a new key")(gone, AbortSignal.abort())).toBeNull();
});

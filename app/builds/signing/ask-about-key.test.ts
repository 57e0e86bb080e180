/*
 * Scripts the person's side of the key question with queues of files and passphrases, then
 * compares the prompts and answers with what is expected. `ask` fixes the button that is pressed,
 * `asked` collects the questions and `problems` the reasons passed to the passphrase prompt. Each
 * dialog consumes one queue entry, so adding a step means adding an entry at the right place.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { QuestionOptions } from "../../questions/question-relay.ts";
import { createKeyQuestions } from "./ask-about-key.ts";
import { exportKey } from "./backup.ts";
import { keyPaths } from "./key-files.ts";

test("the person restores a key from their backup, also after a wrong file or passphrase, and Stop ends the question", async () => {
  const dir = mkdtempSync(join(tmpdir(), "velmo-key-question-"));
  onTestFinished(() => rmSync(dir, { recursive: true }));
  const { file, props } = keyPaths(dir);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, "a key");
  writeFileSync(props, "storePassword=secret\n");
  const backup = join(dir, "notes.velmokey");
  await exportKey(dir, backup, "ABCD-EFGH", { secrets: null });

  const asked: QuestionOptions[] = [];
  const problems: (string | null)[] = [];
  const files = [null, file, backup, backup];
  // The null cancels the first passphrase prompt and leads back to the question, which is why
  // `backup` is in `files` twice.
  const passphrases = [null, "ABCD", "ABCD-EFGH"];
  const press = async (label: string, options: QuestionOptions) => {
    asked.push(options);
    return { response: options.buttons!.indexOf(label), checkboxChecked: false };
  };
  const ask = (label: string) =>
    createKeyQuestions({
      askOneAtATime: (options) => press(label, options),
      chooseBackup: async () => files.shift()!,
      async askPassphrase({ problem }) {
        problems.push(problem);
        return passphrases.shift()!;
      },
    });

  const gone = { trouble: "gone", appName: "Notes", hasCopy: false } as const;
  expect(await ask("Restore from a backup…")(gone)).toEqual({ backup, passphrase: "ABCD-EFGH" });
  expect(asked.map(({ detail }) => detail!.startsWith("That file is not an exported Velmo upload key."))).toEqual([
    false,
    false,
    true,
    false,
  ]);
  // The second null belongs to a new round: a reason is carried over only between attempts on the
  // same chosen file.
  expect(problems).toEqual([null, null, "Wrong passphrase, or the file was changed."]);
  expect(asked[0]!.buttons).toEqual(["Restore from a backup…", "Make a new key", "Don’t build"]);

  expect(await ask("Don’t build")({ ...gone, hasCopy: true })).toBeNull();
  // With a copy on this computer, "Bring it back" takes the place of the choice to restore from a
  // backup.
  expect(asked.at(-1)!.buttons![0]).toBe("Bring it back");
  expect(await ask("Make a new key")(gone, AbortSignal.abort())).toBeNull();
});

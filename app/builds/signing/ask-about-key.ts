/** Has the person decide about a key that isn't simply used, and restore it from their backup. */
import type { QuestionAnswer, QuestionOptions } from "../../questions/question-relay.ts";
import { openBackup, readBackup } from "./backup.ts";
import type { KeyAnswer, KeyQuestion, KeyTrouble } from "./upload-key.ts";

type Collaborators = {
  askOneAtATime: (options: QuestionOptions, signal?: AbortSignal) => Promise<QuestionAnswer>;
  /** The file of a backup; null when none was chosen. */
  chooseBackup: () => Promise<string | null>;
  /** `problem`: why the last one did not do. */
  askPassphrase: (options: { backup: string; problem: string | null; signal: AbortSignal | undefined }) => Promise<string | null>;
};

type Choice = "use" | "copy" | "new" | "backup";
type Words = { message: string; detail: string; choices: Partial<Record<Choice, string>> };

const NEEDED = "Phones and Google Play take an update only with the key of the version before it.";
const STAYS = "The key that is replaced is kept in .velmo/keys.";
const RESTORE = { copy: "Bring it back", backup: "Restore from a backup…" };

const wordsFor = (app: string): Record<KeyTrouble, Words> => ({
  gone: {
    message: `Bring back the key that signs ${app}?`,
    detail: `It is no longer in the project’s folder. ${NEEDED} Make a new one only if nobody has installed this app yet.`,
    choices: { ...RESTORE, new: "Make a new key" },
  },
  unreadable: {
    message: `Bring back the key that signs ${app}?`,
    detail: `The one in the project’s folder is damaged, or belongs to another computer or user. ${NEEDED} Make a new one only if nobody has installed this app yet. ${STAYS}`,
    choices: { ...RESTORE, new: "Make a new key" },
  },
  another: {
    message: `Sign ${app} with another key than before?`,
    detail: `${NEEDED} The one in the project’s folder is not the one that signed this app. ${STAYS}`,
    choices: { ...RESTORE, use: "Use the other key" },
  },
  tracked: {
    message: `Make a new key to sign ${app}?`,
    detail: `The one in the project’s folder came with its Git repository, together with its password. Whoever has both can sign updates of your app. ${STAYS} If you released this app with it, take .velmo/keys out of Git first, then build again.`,
    choices: { new: "Make a new key", backup: RESTORE.backup },
  },
  plain: {
    message: `Is the key that signs ${app} yours?`,
    detail: `It lies in the project’s folder, and everybody who got this folder can read its password. If somebody else made it, they can sign updates of your app. ${STAYS}`,
    choices: { use: "It’s mine, use it", new: "Make a new key" },
  },
});

function whyNoBackup(file: string) {
  try {
    readBackup(file);
    return "";
  } catch (error) {
    return `${(error as Error).message}\n\n`;
  }
}

export function createKeyQuestions({ askOneAtATime, chooseBackup, askPassphrase }: Collaborators) {
  async function openChosen(backup: string, signal: AbortSignal | undefined): Promise<KeyAnswer | null> {
    let problem: string | null = null;
    while (!signal?.aborted) {
      const passphrase = await askPassphrase({ backup, problem, signal });
      if (passphrase === null) return null;
      try {
        await openBackup(backup, passphrase);
        return { backup, passphrase };
      } catch (error) {
        problem = (error as Error).message;
      }
    }
    return null;
  }

  /** Null when the person would rather not build, or the build was stopped meanwhile. */
  return async function askAboutKey({ trouble, appName, hasCopy }: KeyQuestion, signal?: AbortSignal): Promise<KeyAnswer | null> {
    const { message, detail, choices } = wordsFor(appName)[trouble];
    const offered = (Object.keys(choices) as Choice[]).filter((choice) => (hasCopy ? choice !== "backup" : choice !== "copy"));
    let problem = "";
    for (;;) {
      const { response } = await askOneAtATime(
        {
          type: "warning",
          message,
          detail: problem + detail,
          buttons: [...offered.map((choice) => choices[choice]!), "Don’t build"],
          defaultId: offered.length,
          cancelId: offered.length,
          noLink: true,
          view: { about: "app" },
        },
        signal,
      );
      const choice = offered[response];
      if (!choice || signal?.aborted) return null;
      if (choice !== "backup") return choice;
      // Whoever finds no backup after all still has the other choices.
      const backup = await chooseBackup();
      problem = backup ? whyNoBackup(backup) : "";
      const restored = backup && !problem ? await openChosen(backup, signal) : null;
      if (restored) return restored;
    }
  };
}

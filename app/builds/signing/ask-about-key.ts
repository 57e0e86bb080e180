/** Prompts the person if a signing key is missing, unsafe or different from before, and restores keys from backups. */
import { sameFolder } from "../../common/folders.ts";
import type { QuestionAnswer, QuestionOptions } from "../../questions/question-relay.ts";
import { quoted } from "../identity.ts";
import { openBackup, readBackup } from "./backup.ts";
import type { KeyOwner } from "./key-copies.ts";
import type { KeyAnswer, KeyQuestion, KeyTrouble } from "./upload-key.ts";

type Collaborators = {
  askOneAtATime: (options: QuestionOptions, signal?: AbortSignal) => Promise<QuestionAnswer>;
  /** Shows a file dialog for the backup. Resolves with null if it was cancelled. */
  chooseBackup: () => Promise<string | null>;
  /** Environment variables for the tools that open a key. */
  env: NodeJS.ProcessEnv;
  /** `problem`: why the previous passphrase was rejected. */
  askPassphrase: (options: { backup: string; problem: string | null; signal: AbortSignal | undefined }) => Promise<string | null>;
};

type Choice = "use" | "copy" | "new" | "backup";
type PromptTexts = { message: string; detail: string; choices: Partial<Record<Choice, string>> };

const NEEDED = "Phones and Google Play take an update only with the key of the version before it.";
const STAYS = "The key that is replaced is kept in .velmo/keys.";
const RESTORE = { copy: "Bring it back", backup: "Restore from a backup…" };

/** Prompt for using the key of another project. A project can claim to be any app, and its scripts can read the key that it gets. */
const forAnotherProject = ({ trouble, dir }: KeyQuestion, { app, folder }: KeyOwner): PromptTexts => ({
  message: `Is this the same app as ${quoted(app)}?`,
  detail: [
    ...(sameFolder(folder, dir)
      ? [`The key of ${quoted(app)} signed an app in ${dir}, which had another package name`]
      : [`The key of ${quoted(app)} comes from ${folder}`, `It would go to ${dir}`]),
    "",
    `Updates of an app need its key. But this project’s scripts could then read it with its password, and whoever has both can sign updates of ${quoted(app)}: say yes only to a project of your own. Another app needs a key and a package name of its own.`,
  ].join("\n"),
  // The harmless choice comes first: a new key can be replaced at the next build, but a leaked key can't be taken back.
  choices: {
    ...(["gone", "unreadable"].includes(trouble) ? { new: "No, make a new key" } : { use: "No, keep this project’s key" }),
    copy: "Yes, use its key",
  },
});

function promptTexts(question: KeyQuestion): PromptTexts {
  const { trouble, owner, hasCopy } = question;
  const app = quoted(hasCopy && owner ? owner.app : question.appName);
  // A person who started from a template never had its author's key.
  const started = owner?.isHere ? "" : " If you started from somebody else’s project, make your own key.";
  const words: Record<KeyTrouble, PromptTexts> = {
    gone: {
      message: `Bring back the key that signs ${app}?`,
      detail: `It is not in the project’s folder. ${NEEDED} Make a new one only if nobody has installed this app yet.${started}`,
      choices: { ...RESTORE, new: "Make a new key" },
    },
    unreadable: {
      message: `Bring back the key that signs ${app}?`,
      detail: `The one in the project’s folder is damaged, or belongs to another computer or user. ${NEEDED} Make a new one only if nobody has installed this app yet.${started} ${STAYS}`,
      choices: { ...RESTORE, new: "Make a new key" },
    },
    another: {
      message: `Sign ${app} with another key than before?`,
      detail: `${NEEDED} The one in the project’s folder is not the one that signed this app. ${STAYS}`,
      choices: { ...RESTORE, use: "Use the other key" },
    },
    replaced: {
      message: `Keep the new key that signs ${app}?`,
      detail: `The last build signed it with another key than the one before. ${NEEDED} Go back to the earlier key if anybody has installed this app, or if it is on Google Play. ${STAYS}`,
      choices: { use: "Keep the new key", copy: "Go back to the earlier key", backup: RESTORE.backup },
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
  };
  const isElsewhere = hasCopy && owner && !owner.isHere && words[trouble].choices.copy;
  return isElsewhere ? forAnotherProject(question, owner) : words[trouble];
}

function backupError(file: string) {
  try {
    readBackup(file);
    return "";
  } catch (error) {
    return `${(error as Error).message}\n\n`;
  }
}

export function createKeyQuestions({ askOneAtATime, chooseBackup, askPassphrase, env }: Collaborators) {
  async function openChosen(backup: string, signal: AbortSignal | undefined): Promise<KeyAnswer | null> {
    let problem: string | null = null;
    while (!signal?.aborted) {
      const passphrase = await askPassphrase({ backup, problem, signal });
      if (passphrase === null) return null;
      try {
        await openBackup(backup, passphrase, { env, signal });
        return { backup, passphrase };
      } catch (error) {
        problem = (error as Error).message;
      }
    }
    return null;
  }

  /** Returns null if the person declined or the build was stopped. */
  return async function askAboutKey(question: KeyQuestion, signal?: AbortSignal): Promise<KeyAnswer | null> {
    const { message, detail, choices } = promptTexts(question);
    const unneeded = question.hasCopy ? "backup" : "copy";
    const offered = (Object.keys(choices) as Choice[]).filter((choice) => choice !== unneeded);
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
      // If no backup is found, the prompt appears again with all choices.
      const backup = await chooseBackup();
      problem = backup ? backupError(backup) : "";
      const restored = backup && !problem ? await openChosen(backup, signal) : null;
      if (restored) return restored;
    }
  };
}

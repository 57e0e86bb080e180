/** Connects signing keys to the application: secret store, dialogs and prompts. */
import { basename, join } from "node:path";
import { app, type BaseWindow, clipboard, dialog, safeStorage } from "electron";
import type { SavedBackup } from "../../bridge/records.ts";
import { envForPrograms } from "../../common/child-environment.ts";
import type { Questions } from "../../questions/set-up.ts";
import { askForSecret } from "../../remote/prompts/password.ts";
import type { Windows } from "../../window/main-window.ts";
import { createKeyQuestions } from "./ask-about-key.ts";
import { exportKey, newPassphrase } from "./backup.ts";
import { createKeyCopies } from "./key-copies.ts";
import type { KeySecrets } from "./key-files.ts";
import { ensureUploadKey } from "./upload-key.ts";

/**
 * Pick keeps the dependency down to the three members used here, so a caller can pass any object
 * that has them.
 */
type Collaborators = {
  windows: Pick<Windows, "agentStudioWindow">;
  questions: Pick<Questions, "askOneAtATime" | "inOrder">;
  /** Preload script of the passphrase window. */
  passwordPreload: string;
};
type Build = {
  appName: string;
  packages: readonly string[];
  env: NodeJS.ProcessEnv;
  /** False if the person can't be prompted. */
  interactive: boolean;
  /**
   * Goes to ensureUploadKey and to each question asked through askAboutKey, so one abort covers
   * the whole call.
   */
  signal?: AbortSignal;
};

/**
 * The open and the save dialog share this filter, so a saved backup is also selectable later.
 * Electron expects the extension without a dot.
 */
const BACKUP_TYPE = { name: "Velmo key backup", extensions: ["velmokey"] };

/** Null if the system has no secret store. */
const keySecrets = (): KeySecrets | null =>
  safeStorage.isEncryptionAvailable()
    ? { encrypt: (text) => safeStorage.encryptString(text), decrypt: (sealed) => safeStorage.decryptString(sealed) }
    : null;

/**
 * The key copies, the tool environment and askAboutKey are created once and shared by both
 * methods, while keySecrets() is evaluated for each build or export. When `interactive` is false,
 * `ask` is left out altogether, so ensureUploadKey has no way to prompt.
 */
export function setUpSigning({ windows, questions, passwordPreload }: Collaborators) {
  const { askOneAtATime, inOrder } = questions;
  // The path is read at this moment, so a changed `userData` folder has to be set before
  // setUpSigning is called.
  const copies = createKeyCopies(join(app.getPath("userData"), "upload-keys"));

  const env = envForPrograms();
  const askAboutKey = createKeyQuestions({
    env,
    askOneAtATime,
    chooseBackup: () =>
      inOrder(async () => {
        // Looked up when the dialog is about to open, because the window may have been opened or
        // closed since set-up. Without a window, the dialog opens without a parent.
        const window = windows.agentStudioWindow();
        const options = { title: "Choose the key’s backup", filters: [BACKUP_TYPE], properties: ["openFile" as const] };
        const { canceled, filePaths } = await (window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options));
        // A cancelled dialog gives false and an empty selection gives undefined. Both become null,
        // the value for no choice.
        return (!canceled && filePaths[0]) || null;
      }),
    askPassphrase: ({ backup, problem, signal }) =>
      inOrder(async () => {
        // A `problem` takes the place of the normal heading. `server` carries the file name of the
        // backup, without its folder.
        const words = {
          title: "Passphrase",
          label: "Passphrase",
          heading: problem ?? "Passphrase of the backup",
          server: basename(backup),
          explanation: "Velmo showed it when the backup was made. It is used on this computer alone, and kept nowhere.",
          note: "A passphrase is never shown to the AI or put in a chat.",
          submit: "Restore the key",
        };
        // `canRemember` must stay false, because the explanation above promises that the
        // passphrase is kept nowhere.
        const place = { canRemember: false, parent: windows.agentStudioWindow(), preload: passwordPreload, signal };
        return (await askForSecret(words, place))?.password ?? null;
      }),
  });

  return {
    /** Record of the keys and apps signed on this computer. */
    signed: copies,

    /** Returns the key that signs a project's builds. Throws a message for the person. */
    uploadKey: (dir: string, { interactive, signal, ...build }: Build) =>
      ensureUploadKey(dir, {
        ...build,
        signal,
        secrets: keySecrets(),
        copies,
        ...(interactive && { ask: (question) => askAboutKey(question, signal) }),
      }),

    /** Saves an encrypted backup of a project's key that works on any computer, and shows its passphrase. */
    async exportKeyInteractive(dir: string, { window }: { window: BaseWindow | null }): Promise<SavedBackup> {
      // The window can be closed while a dialog or the export is pending, and Electron throws if
      // it gets a destroyed window. So this is called again before each dialog.
      const above = () => (window && !window.isDestroyed() ? window : null);
      // `\w` covers ASCII only, and each run of other characters becomes one hyphen: `Café notes`
      // gives `Caf-notes`. `app` is used only if the base name is empty, as for a root folder.
      const stem = basename(dir).replace(/[^\w.-]+/g, "-") || "app";
      const where = {
        title: "Back up the signing key",
        buttonLabel: "Save backup",
        defaultPath: join(app.getPath("documents"), `${stem}-upload-key.velmokey`),
        filters: [BACKUP_TYPE],
        properties: ["createDirectory" as const, "showOverwriteConfirmation" as const],
      };
      const first = above();
      const { canceled, filePath } = await (first ? dialog.showSaveDialog(first, where) : dialog.showSaveDialog(where));
      // `canceled` lets the caller tell a closed dialog from a failed export, which returns
      // `error` instead.
      if (canceled || !filePath) return { ok: false, canceled: true };

      // Each export gets its own passphrase, created only after a target file has been chosen.
      const passphrase = newPassphrase();
      try {
        // Must finish before the message below, so that a passphrase is shown only for an export
        // that succeeded.
        await exportKey(dir, filePath, passphrase, { secrets: keySecrets(), copies, env });
      } catch (error) {
        return { ok: false, error: (error as Error).message };
      }
      // Closing the message with Escape counts as button 1, Done, and leaves the clipboard alone.
      // `noLink` keeps Windows from turning the buttons into command links.
      const told = {
        type: "info" as const,
        buttons: ["Copy passphrase", "Done"],
        defaultId: 0,
        cancelId: 1,
        noLink: true,
        message: "Signing key backed up. Keep this passphrase somewhere safe.",
        detail: `${passphrase}\n\nThe backup (${basename(filePath)}) opens only with this passphrase, and Velmo does not keep it. You need both to restore the key on another computer: Google Play accepts new versions of this app only when they are signed with it.`,
      };
      const second = above();
      const { response } = await (second ? dialog.showMessageBox(second, told) : dialog.showMessageBox(told));
      if (response === 0) clipboard.writeText(passphrase);
      return { ok: true, path: filePath };
    },
  };
}

export type Signing = ReturnType<typeof setUpSigning>;

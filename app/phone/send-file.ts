/** Copies files from this computer to the phone's media folders, where its apps find them. */
import { realpath, stat } from "node:fs/promises";
import { basename, dirname, isAbsolute } from "node:path";
import { SAID_NO_TO } from "../bridge/tool-call-errors.ts";
import { findAgentPhone } from "../builds/android/agent-phone.ts";
import { mediaTypeOf } from "../common/media-type.ts";
import type { QuestionAnswer, QuestionOptions } from "../questions/question-relay.ts";
import { shellQuote } from "../remote/ssh/shell-quote.ts";
import { parseDevices } from "./device/phone.ts";

const COPIES_WITHIN = 600_000;
const FOLDERS: Record<string, string> = { image: "Pictures", video: "Movies", audio: "Music" };

type Collaborators = {
  /** Runs adb and returns its output. Rejects with its last output lines. */
  adb: (args: string[], timeoutMs?: number) => Promise<string>;
  /** Rejects if the person hasn't chosen this folder for Velmo. */
  resolveToolDir: (args: { directory: string }) => Promise<string>;
  ask: (question: QuestionOptions) => Promise<QuestionAnswer>;
};

export function createSendFile({ adb, resolveToolDir, ask }: Collaborators) {
  /** Prompts for files outside the chosen folders, and for devices other than the agent's phone. */
  async function mayCopy(file: string, device: string | null): Promise<boolean> {
    const isChosen = await resolveToolDir({ directory: dirname(file) }).then(
      () => true,
      () => false,
    );
    if (isChosen && device === null) return true;
    const reasons = [
      ...(isChosen ? [] : ["It lies outside of the folders that you chose."]),
      ...(device === null ? [] : [`${device} is not the agent's phone.`]),
      "Apps on the phone will be able to read it.",
    ].join(" ");
    const { response } = await ask({
      type: "warning",
      message: device === null ? "Let the agent copy this file to the phone?" : `Let the agent copy this file to ${device}?`,
      detail: `${file}\n\n${reasons}`,
      buttons: ["Copy it", "Don’t copy"],
      defaultId: 1,
      cancelId: 1,
      noLink: true,
      view: {
        about: "file",
        agreed: [
          { kind: "facts", facts: [["File", file], ...(device === null ? [] : [["Device", device] as [string, string]])] },
        ],
        details: [["Why you are asked", reasons]],
      },
    });
    return response === 0;
  }

  const findAgents = () => findAgentPhone((args) => adb(args).catch(() => ""));

  async function agentsPhone(): Promise<string> {
    const serial = await findAgents();
    if (serial) return serial;
    const others = parseDevices(await adb(["devices"]).catch(() => ""));
    const connected = others.length ? ` Connected: ${others.join(", ")}; name one as \`device\` if the user wants that.` : "";
    throw new Error(
      `The agent's phone is not running. Tell the user to start it with File → Mobile Automation (Beta)….${connected}`,
    );
  }

  /** Returns a sentence for the agent. Error messages are for the agent too. */
  return async ({ path, device }: { path: unknown; device: unknown }): Promise<string> => {
    if (typeof path !== "string" || !isAbsolute(path)) throw new Error("Pass the file's absolute path as `path`.");
    const file = await realpath(path).catch(() => null);
    if (!file || !(await stat(file)).isFile()) throw new Error(`There is no file at ${path}.`);
    const named = typeof device === "string" && device && device !== (await findAgents()) ? device : null;
    if (!(await mayCopy(file, named))) {
      throw new Error(`${SAID_NO_TO.file} ${path} to the phone. Do not copy it there another way.`);
    }
    const serial = named ?? (await agentsPhone());
    const name = basename(path);
    const folder = `${FOLDERS[mediaTypeOf(name).split("/", 1)[0]!] ?? "Download"}/Velmo`;
    const target = `/sdcard/${folder}/${name}`;
    // Command injection: adb passes everything after "shell" to the phone's shell as one line, so each word is quoted.
    const onPhone = (...words: string[]) => adb(["-s", serial, "shell", ...words.map(shellQuote)]);
    await onPhone("mkdir", "-p", `/sdcard/${folder}`);
    await adb(["-s", serial, "push", file, target], COPIES_WITHIN);
    const address = `file://${target.split("/").map(encodeURIComponent).join("/")}`;
    const isListed = await onPhone("am", "broadcast", "-a", "android.intent.action.MEDIA_SCANNER_SCAN_FILE", "-d", address).then(
      () => true,
      () => false,
    );
    const late = isListed ? "" : " The gallery may show it only later.";
    return `${name} is on the phone now, in ${folder}. Refer to it by this name.${late}`;
  };
}

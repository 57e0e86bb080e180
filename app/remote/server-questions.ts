/** The prompts that the person must answer before the agent may do something on a server. */
import { basename, dirname } from "node:path/posix";
import type { Agreed, Fact, QuestionView } from "../bridge/records.ts";
import type { QuestionAnswer, QuestionOptions } from "../questions/question-relay.ts";
import { currentSignal } from "../tools/call-context.ts";
import type { RemoteSettings } from "./remote-settings.ts";
import { type ServerRecord, serverLabel, serverPlace } from "./server-profile.ts";
import { describePreviewQuestion } from "./site-address.ts";

/** A server that the agent wants to connect to. It may not be saved yet. */
export type ConnectCandidate = Pick<ServerRecord, "name" | "username" | "host" | "port" | "role" | "roleUnsaid"> & {
  /**
   * Picks the sentence from `SIGN_IN`. The short "Signs in" fact only separates "password" from
   * the other two.
   */
  signIn: "password" | "key" | "auto";
  /** Alias in the person's SSH config. */
  alias?: string;
};
/**
 * `kind` decides which case of `describe` applies. Only "connect" accepts a server that may be
 * unsaved; the others need a full record. A kind added here without a case of its own ends up in
 * the `default` branch, which expects `cwd`, `command` and `reason`.
 */
export type ServerQuestion =
  | { kind: "connect"; host: ConnectCandidate; folder?: string | null }
  | { kind: "preview"; host: ServerRecord; url: string }
  | { kind: "tunnel"; host: ServerRecord; port: number }
  /** `account`: the account whose rights the copy's pages have. `isGuarded`: whether the server keeps them from changing the live site. */
  | { kind: "copy"; host: ServerRecord; liveDir: string; account: string; isGuarded: boolean }
  | { kind: "folder"; host: ServerRecord; cwd: string }
  | ({ kind: "file"; access: "read" | "change" | "delete"; host: ServerRecord; file: string; reason: string } & More)
  | { kind: "put-back"; host: ServerRecord; file: string; detail: string }
  | ({ kind: "git" | "command"; host: ServerRecord; cwd: string; command: string; reason: string } & Pick<More, "instead">);
type More = {
  detail?: string;
  /** Why the change isn't made in a staging copy, or what would make the prompt unnecessary. */
  instead?: string;
};

/** "unasked": allowed by a setting, without showing a prompt. */
export type ServerAnswer = "yes" | "no" | "unasked";

/**
 * `response` in the answer is the index of the chosen button. The code below relies on 0 meaning
 * yes, so the accepting button has to come first in `buttons`.
 */
type Collaborators = {
  askOneAtATime: (options: QuestionOptions, signal?: AbortSignal) => Promise<QuestionAnswer>;
  settings: { read: () => RemoteSettings; write: (next: RemoteSettings) => RemoteSettings };
  /** Whether the person mentioned the server in a message. */
  isNamedByPerson: (server: ConnectCandidate) => Promise<boolean>;
};

/**
 * Limits the change in the plain `detail` text, counted in string length. The structured view gets
 * the whole change.
 */
const MAX_CHANGE = 1_500;
const KEPT = "What it holds now is kept, and comes back by its own Undo.";
const ACCESS_LABELS = { read: "Allow", change: "Change file", delete: "Delete" };
/**
 * These continue the words "Sign in: " in the plain text, hence the lower-case start. Both places
 * that look one up fall back to `auto` if the value has no entry.
 */
const SIGN_IN = {
  password: "with a password. You will be asked for it in a separate window; the AI never sees it.",
  key: "with the key file named in the command, then your SSH agent and the default keys in your .ssh folder; a password only if the server asks for one (in a separate window; the AI never sees it).",
  auto: "with your SSH agent and the default keys in your .ssh folder, as the ssh command does; a password only if the server asks for one (in a separate window; the AI never sees it).",
};

/**
 * Drops undefined and empty texts before joining, so callers can pass optional parts without
 * leaving a gap: "a", "" and "b" become "a", one blank line, "b".
 */
const inParagraphs = (...texts: (string | undefined)[]) => texts.filter(Boolean).join("\n\n");
/** A prompt with "no" as the default button, so that an accidental Enter or Escape declines. */
const refusable = (yes: string, no: string) => ({
  type: "question" as const,
  buttons: [yes, no],
  defaultId: 1,
  cancelId: 1,
  noLink: true,
});

const ON_SERVERS = "You can put it back under Servers.";
/**
 * Needs only the role, so it works for saved servers and for connect candidates alike.
 */
const isLive = ({ role }: Pick<ServerRecord, "role">) => role === "production";

/**
 * Used for a production server whose role is certain. `connectView` tests `roleUnsaid` first, so a
 * server merely taken for live gets `ON_UNKNOWN` instead, even though `isLive` is true for it.
 */
const ON_LIVE: Fact[] = [
  ["Velmo can", "Read files and run commands, and change a copy of your websites if the server allows one"],
  ["Asks first", "Before it changes anything else there"],
];
/** The server's role is unknown until Velmo has connected. */
const ON_UNKNOWN: Fact[] = [
  ["Velmo can", "Read files and run commands, and change a copy of your websites if the server allows one"],
  ["Asks first", "Before it changes anything else there, unless the server has no website"],
];
/**
 * Has no "Asks first" row, because the text promises work without further prompts. Keep it in step
 * with the last part of the plain connect text in `describe`, which says the same.
 */
const ON_OTHERS: Fact[] = [["Velmo can", "Read, change and delete files and run commands, without asking again"]];

/** Describes what the agent may do once connected, and what still needs a prompt. */
const connectView = (host: ConnectCandidate, folder: string | null = null): QuestionView => ({
  about: "server",
  where: isLive(host)
    ? `${host.roleUnsaid ? "Taken for a" : "A"} live server, which visitors may use`
    : `Set up for ${host.role === "staging" ? "staging" : "development"}`,
  agreed: [
    {
      kind: "facts",
      facts: [
        ...(host.roleUnsaid ? ON_UNKNOWN : isLive(host) ? ON_LIVE : ON_OTHERS),
        ["Signs in", host.signIn === "password" ? "With your password" : "With your key, or a password"],
      ],
    },
  ],
  wayBack: isLive(host)
    ? { undo: "You can remove the server at any time." }
    : { gone: "Velmo keeps no copy of what commands change." },
  details: [
    ["Address", serverPlace(host)],
    ...(folder ? [["Begins in", folder] satisfies Fact] : []),
    ["Sign-in", SIGN_IN[host.signIn] ?? SIGN_IN.auto],
    ["Identity", "Velmo checks first that it is the server your computer knows, or asks you."],
  ],
});

/**
 * Tests the end of the path and ignores case: "index.PHP" and "app.mjs" match, "a.php.bak" and
 * ".env" don't.
 */
const PAGE = /\.(?:html?|php|css|m?js|svg|txt|json|xml)$/i;
/**
 * Reading and deleting name the file whatever the server's role. A change is worded differently
 * only if both conditions hold: /srv/a.php on a production server gives the sentence about
 * visitors, while the same file on staging gives "Change a.php on Shop?".
 */
const accessQuestion = ({ access, host, file }: Extract<ServerQuestion, { kind: "file" }>): string => {
  if (access === "read") return `Let Velmo read ${basename(file)} on ${host.name}?`;
  if (access === "delete") return `Delete ${basename(file)} from ${host.name}?`;
  return PAGE.test(file) && isLive(host)
    ? "Change a page that visitors see at once?"
    : `Change ${basename(file)} on ${host.name}?`;
};

/**
 * Returns a list with one block or none, so that callers can spread it without checking for
 * missing or empty text.
 */
const textBlocks = (text = ""): Agreed[] => (text ? [{ kind: "words", text }] : []);

/**
 * Shows `instead` first, then the change if there is one, otherwise the reason. The reason is also
 * listed under the details, so it isn't lost when a change takes its place. For "read" the spread
 * of `false` adds nothing, and the view has no way back. A file directly under the root has an
 * empty folder name, which is shown as "/".
 */
function fileView({ access, host, file, reason, detail, instead }: Extract<ServerQuestion, { kind: "file" }>): QuestionView {
  return {
    about: "server file",
    where: `On ${host.name}, in ${basename(dirname(file)) || "/"}`,
    agreed: [
      ...textBlocks(instead),
      ...(detail ? [{ kind: "changes" as const, files: [{ name: basename(file), patch: detail }] }] : textBlocks(reason)),
    ],
    ...(access !== "read" && { wayBack: { undo: ON_SERVERS } }),
    details: [
      ["File", file],
      ["Server", serverLabel(host)],
      ["Why you are asked", reason],
    ],
  };
}

/** Git prompts don't mention the server in their message, so it is named here. */
const promptPlace = (kind: "git" | "command", host: ServerRecord, folder: string) => {
  // On a live server the warning replaces the folder, which can still be read in the details. With
  // /srv on a staging server named Shop, Git gives "On Shop, in srv" and a command gives "In srv".
  if (kind === "git") return `On ${host.name}, ${isLive(host) ? "where visitors may see the result at once" : `in ${folder}`}`;
  return isLive(host) ? "Visitors may see the result at once" : `In ${folder}`;
};

/**
 * Shared by Git and other commands. It sets no `wayBack`; the `default` case of `describe` adds
 * one for commands only. `basename` of "/" is empty, hence the fallback.
 */
const commandView = ({
  kind,
  host,
  cwd,
  command,
  instead,
}: Extract<ServerQuestion, { kind: "git" | "command" }>): QuestionView => ({
  about: "command",
  where: promptPlace(kind, host, basename(cwd) || "/"),
  agreed: [{ kind: "commands", commands: [{ text: command }] }, ...textBlocks(instead)],
  details: [
    ["Folder", cwd],
    ["Server", serverLabel(host)],
  ],
});

/**
 * Turns a question into dialog options without side effects. Each case fills a plain `detail` text
 * and a structured `view` from the same data, so a change of wording or facts usually concerns
 * both. `refusable` is spread first, which lets the properties after it override its defaults.
 */
function describe(question: ServerQuestion): QuestionOptions {
  // Taken out before the switch, so its type stays the union of both server types. Cases that need
  // more than the common fields, such as `signIn`, use `question.host`, which the switch narrows.
  const { host } = question;
  const where = `${serverLabel(host)}, ${host.role}`;
  switch (question.kind) {
    // `defaultId: 0` has to follow the spread to make Connect the default button; `cancelId` stays
    // 1. This is the only case with a checkbox, and `askAboutRemote` saves its state only for this
    // kind.
    case "connect":
      return {
        ...refusable("Connect", "Cancel"),
        defaultId: 0,
        checkboxLabel: "Don’t ask me again when I name a server in a task",
        checkboxChecked: false,
        message: `Connect to ${serverPlace(host)}?`,
        detail: inParagraphs(
          `Velmo Code asked to work on this server (${host.role})${question.folder ? `, starting in ${question.folder}` : ""}.`,
          `Sign in: ${SIGN_IN[question.host.signIn] ?? SIGN_IN.auto}`,
          `Velmo checks the server’s identity first (against the servers your computer already trusts, or by asking you). After that it works on the server as you would in a terminal: ${isLive(host) ? "it can read files and run commands as this account. Your websites are changed in a copy if the server allows that, and it asks before it changes anything else there." : "it can read, change and delete files and run commands as this account, without asking again."}`,
          "If you did not ask for this, choose Cancel.",
        ),
        view: connectView(question.host, question.folder),
      };
    // The result of `describePreviewQuestion` is spread after `refusable`, so a property that both
    // have is taken from it. The `view` comes last and is the one defined here.
    case "preview":
      return {
        ...refusable("Show", "Don’t show"),
        ...describePreviewQuestion(question.host, question.url),
        view: {
          about: "site",
          where: `For ${host.name}, once for this address`,
          agreed: [
            {
              kind: "words",
              text: "It opens in the Preview, and has no access to your Velmo account. Show it only if this is your site.",
            },
          ],
          details: [["Server", where]],
        },
      };
    // The text promises one prompt per server and port, but `askAboutRemote` keeps no memory of
    // answers and shows a prompt at each call for a tunnel. Whoever calls it has to remember a
    // yes.
    case "tunnel":
      return {
        ...refusable("Open the tunnel", "Don’t open"),
        message: `Open a tunnel to port ${question.port} on ${host.name}?`,
        detail: inParagraphs(
          where,
          `Velmo will make port ${question.port} on that server (its own 127.0.0.1) reachable on this computer at http://localhost, so the page can be shown in the Preview. Every account of this computer can use it. It reaches that one port and nothing else on the server, and it closes when the connection does.`,
          "You are asked once for this server and port.",
        ),
        view: {
          about: "server",
          where: `Once for this port of ${host.name}`,
          agreed: [
            {
              kind: "words",
              text: "The Preview can then show what runs there. Every account of this computer can use it, but reaches nothing else on the server.",
            },
          ],
          wayBack: { undo: "You can close it under Servers." },
          details: [["Server", where]],
        },
      };
    case "copy": {
      const programs = `Pages of this site run as programs of the account ${question.account} on ${host.name}.`;
      // Empty if the server keeps the pages away from the live site; `inParagraphs` then leaves
      // the paragraph out of both the detail and the view.
      const risk = question.isGuarded
        ? ""
        : `${host.name} can’t keep the copy’s pages from writing into the live site. Most only show something, but one that saves or sends something could change what visitors see.`;
      return {
        ...refusable("Show the copy", "Don’t show"),
        message: `Run the pages of the copy on ${host.name}?`,
        detail: inParagraphs(programs, risk, question.liveDir, "You are asked once for this site, until you stop staging."),
        view: {
          about: "site",
          where: "Once for this site, until you stop staging",
          agreed: [{ kind: "words", text: inParagraphs(programs, risk) }],
          wayBack: { gone: "Velmo keeps no copy of what pages change." },
          details: [
            ["Live site", question.liveDir],
            ["Server", where],
          ],
        },
      };
    }
    // The message gives the full path of the folder, since the permission covers everything the
    // text lists for that place. File prompts name only the last part and put the full path in the
    // detail.
    case "folder":
      return {
        ...refusable("Allow", "Don’t allow"),
        message: `Let Velmo Code work in ${question.cwd} on ${host.name}?`,
        detail: inParagraphs(
          where,
          "It will be able to read and change files there, and run commands there: read-only ones at once, anything else only after asking you.",
        ),
        view: {
          about: "server",
          where: `On ${host.name}`,
          agreed: [
            {
              kind: "facts",
              facts: [
                ["Velmo can", "Read and change files there, and run commands that only look"],
                ["Asks first", "Before any other command"],
              ],
            },
          ],
          details: [["Server", where]],
        },
      };
    case "file": {
      const { file, reason, detail = "", instead } = question;
      // A change of exactly 1,500 characters stays whole; one of 2,000 keeps its first 1,500 and
      // gets "…" on a new line. Without a change this is empty, and the heading "The change:"
      // disappears too. `fileView` gets the question itself, so its patch isn't shortened.
      const change = detail.length > MAX_CHANGE ? `${detail.slice(0, MAX_CHANGE)}\n…` : detail;
      return {
        ...refusable(ACCESS_LABELS[question.access], "Don’t allow"),
        message: accessQuestion(question),
        detail: inParagraphs(file, reason, instead, where, change && `The change:\n${change}`),
        view: fileView(question),
      };
    }
    // An empty `detail` gives an empty `agreed` list instead of a patch without content. `KEPT`
    // appears in the text and as the way back, because the current content is what this step
    // replaces.
    case "put-back": {
      const { file, detail } = question;
      const name = basename(file);
      return {
        ...refusable("Put back", "Cancel"),
        message: `Put back the earlier ${name}?`,
        detail: inParagraphs(file, where, `It was changed again since then. ${KEPT}`, detail.slice(0, MAX_CHANGE)),
        view: {
          about: "server file",
          where: `On ${host.name}, where it was changed again since then`,
          agreed: detail ? [{ kind: "changes", files: [{ name, patch: detail }] }] : [],
          wayBack: { undo: KEPT },
          details: [["File", file]],
        },
      };
    }
    // The reason is the message itself here, so the detail doesn't repeat it as "Why you are
    // asked", unlike the case below.
    case "git": {
      const { cwd, command, reason } = question;
      return {
        ...refusable("Go ahead", "Not now"),
        message: reason,
        detail: inParagraphs(`In ${cwd} on ${where}.`, command),
        view: commandView(question),
      };
    }
    // Only "command" is left at this point, which is why the fields can be read without a check.
    // `details` after the spread replaces the list from `commandView`, so the earlier rows are
    // copied in before the reason is added.
    default: {
      const { cwd, command, reason, instead } = question;
      return {
        ...refusable("Run it", "Don’t run"),
        message: `Let Velmo Code run this on ${host.name}?`,
        detail: inParagraphs(command, `In ${cwd} on ${where}.\nWhy you are asked: ${reason}`, instead),
        view: {
          ...commandView(question),
          wayBack: { gone: "Velmo keeps no copy of what commands change." },
          details: [...(commandView(question).details ?? []), ["Why you are asked", reason]],
        },
      };
    }
  }
}

/**
 * All three prompts go through `askOneAtATime`. Requests of the agent get a `ServerAnswer`, which
 * tells a yes from a skipped prompt; the two confirmations below return a plain boolean.
 */
export function createServerQuestions({ askOneAtATime, settings, isNamedByPerson }: Collaborators) {
  // Any response other than 0 counts as a refusal, including the cancel index 1. A rejected
  // promise isn't caught here and reaches the caller.
  const isYes = async (...question: Parameters<typeof askOneAtATime>) => (await askOneAtATime(...question)).response === 0;

  return {
    /** Shows the prompt for an agent's request. Cancelling the tool call counts as "no". */
    async askAboutRemote(question: ServerQuestion): Promise<ServerAnswer> {
      // The agent supplies the address. The setting therefore applies only if the person mentioned the server too.
      const { connectWithoutAsking } = settings.read();
      // The order avoids needless work: the messages are searched only for a connect question
      // while the setting is on. The setting is read anew at each request, so a change applies
      // from the next one. Both conditions must hold, otherwise the prompt appears as usual.
      if (question.kind === "connect" && connectWithoutAsking && (await isNamedByPerson(question.host))) return "unasked";
      const { response, checkboxChecked } = await askOneAtATime(describe(question));
      if (response !== 0) return "no";
      // Reached only after a yes, so ticking the box and then cancelling leaves the setting as it
      // was.
      if (question.kind === "connect" && checkboxChecked) settings.write({ connectWithoutAsking: true });
      return "yes";
    },

    /** Asks the person to confirm the host key of an unknown server. The prompt closes when the server is changed or removed. */
    confirmServerIdentity(server: ServerRecord, fingerprint: string, changed: AbortSignal): Promise<boolean> {
      const question = {
        ...refusable("It matches, connect", "Cancel"),
        message: `First connection to ${serverLabel(server)}`,
        detail: inParagraphs(
          "The server identifies itself with this key fingerprint:",
          fingerprint,
          "Compare it with the one your host or administrator shows (on the server: ssh-keygen -lf /etc/ssh/ssh_host_ed25519_key.pub). Connect only if they match. Velmo remembers it and refuses the server if it ever changes.",
        ),
      };
      // There may be no current tool call, for example when the connection isn't made on the
      // agent's behalf. Then only `changed` can close the prompt; otherwise whichever of the two
      // signals aborts first does.
      const call = currentSignal();
      return isYes(question, call ? AbortSignal.any([call, changed]) : changed);
    },

    /** The prompt closes when the page that opened the terminal is closed. */
    confirmProductionTerminal({ name }: ServerRecord, gone: AbortSignal): Promise<boolean> {
      // `type` has to follow the spread to replace "question". The default button remains Cancel,
      // so an accidental Enter opens no terminal.
      const question = {
        ...refusable("Open terminal", "Cancel"),
        type: "warning" as const,
        message: `${name} is a production server`,
        detail: "Anything typed in this terminal runs on production at once.",
      };
      return isYes(question, gone);
    },
  };
}

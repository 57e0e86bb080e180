/*
 * Holds the tools with which an agent's model makes, reads, changes, runs and checks the apps of a
 * workspace, and carries out its calls. `definitions` turns the tool table into function schemas
 * for the model, and `run` looks a call up in the same table. The tools for an existing app
 * resolve its name with `find`, which sees just the apps visible in the chat, and then work on the
 * chat's branch through `code` and `apps`. readFile reports to `code` what the agent has seen, and
 * writeFile asks `code` about it before it replaces a whole file. Failures are thrown as
 * PublicError, worded so that the model can correct its next call.
 */
import type { AgentMode, AgentToolCall, OutputKind, VerificationReport, Workpiece } from "../../server-api/index.ts";
import { type Attachments, dataAddress } from "../chats/attachments.ts";
import { PublicError } from "../public-error.ts";
import { type Caller, text } from "../simulated-services/service.ts";
import type { Formats } from "../workspaces/output-formats.ts";
import type { AppChecks } from "./app-checks.ts";
import { CONNECTIONS_FILE, connectionsIn, connectionsText, isConnectionName } from "./app-connections.ts";
import type { Apps } from "./apps.ts";
import type { Brimlos } from "./brimlos.ts";
import type { Code } from "./code.ts";
import type { DataVersions } from "./data-versions.ts";
import { fileKey } from "./document.ts";
import { syntaxProblem } from "./page-bundle.ts";

/** An agent's turn. `read` is the last position in the chat that the agent knows. */
export type Turn = Caller & { read: number };
/**
 * Arguments as the model wrote them, not checked against `parameters`. The tools therefore convert
 * each value themselves, with `written`, `nameOf`, String or Number.
 */
type Input = Record<string, unknown>;
type Output = NonNullable<AgentToolCall["output"]>;
/**
 * One entry of the tool table. `description`, `parameters` and `required` go to the model as a
 * function schema, while `reads` and `run` stay on the server.
 */
export type Tool = {
  description: string;
  parameters: Record<string, object>;
  required: string[];
  /** Whether the tool only reads. Only such tools are available in chats with the mode "chat". */
  reads?: boolean;
  /** `say` streams the tool's output. */
  run: (turn: Turn, input: Input, say: (text: string) => void, mode: AgentMode) => Output | Promise<Output>;
};
type Collaborators = {
  attachments: Attachments;
  apps: Apps;
  appChecks: AppChecks;
  brimlos: Brimlos;
  code: Code;
  entries: DataVersions;
  formats: Pick<Formats, "catalog" | "open">;
  /** The apps that an agent in the chat may use. Null means all. */
  allowedApps: (workspaceId: string, chatId: number) => ReadonlySet<number> | null;
  /** Called with the title of each new app. */
  made: (workspaceId: string, title: string) => void;
  /** The id of the connection that the agent names. */
  connectionOf: (turn: Turn, named: unknown) => string;
  /** Additional tools. */
  others: Record<string, Tool>;
};
export type AppTools = ReturnType<typeof createAppTools>;

/**
 * Limits in characters, as `length` counts them. MAX_OUTPUT bounds what executeCode prints and the
 * page report, MAX_FILE the content given to writeFile, and MAX_READ what one readFile call
 * returns.
 */
const MAX_OUTPUT = 30_000;
const MAX_FILE = 1_000_000;
const MAX_READ = 100_000;
/** The format for apps without a standard format. A required parameter, because models tend to forget optional ones. */
const OWN_APP = "app";

/** The tool parameter that identifies an app. */
export const APP = text("The app’s title, or its id where two share a title. Leave it out when there is only one app.");

/** The agent's tools for the apps of a workspace. Errors are written for the agent. */
export function createAppTools({
  attachments,
  apps,
  appChecks,
  brimlos,
  code,
  entries,
  formats,
  allowedApps,
  made,
  connectionOf,
  others,
}: Collaborators) {
  /** The apps visible in the chat: the accepted ones and its own. */
  const appsOf = ({ workspaceId, chatId }: Pick<Turn, "workspaceId" | "chatId">) => {
    const allowed = allowedApps(workspaceId, chatId);
    // An app without a chatId is an accepted one, and `allowed` restricts just those. With allowed
    // = {3}, chat 7 sees accepted app 3 and all apps of chat 7, but neither accepted app 5 nor an
    // app of chat 8.
    return brimlos
      .list(workspaceId)
      .filter((app) => app.chatId === chatId || (app.chatId === undefined && (!allowed || allowed.has(app.id))));
  };

  // Resolves what the model calls an app to exactly one visible app, or throws. An id must match
  // exactly, a title regardless of case. Without a name, all visible apps are candidates, so
  // leaving it out works as long as there is one.
  function find(turn: Turn, named: unknown): Workpiece {
    const known = appsOf(turn);
    const wanted = String(named ?? "").trim();
    const found = wanted
      ? known.filter(({ id, title }) => String(id) === wanted || title.toLowerCase() === wanted.toLowerCase())
      : known;
    // Zero and several matches both fall through to the errors. Two apps titled “Menu” make “menu”
    // ambiguous, and the message then lists both with their ids, which the model can use instead.
    if (found.length === 1) return found[0]!;
    if (!known.length) throw new PublicError("There is no app yet. Make one with createBrimlo.");
    const list = known.map(({ id, title }) => `“${title}” (${id})`).join(", ");
    throw new PublicError(`${wanted ? `“${wanted}” doesn’t name one app` : "Say which app you mean"}. There are: ${list}.`);
  }
  // Reads from the chat's own branch of the app, so the agent sees its unaccepted changes too.
  const filesOf = ({ workspaceId, chatId }: Turn, { id }: Workpiece) =>
    apps.filesOfBranch(apps.branchOf(workspaceId, id, chatId));
  // Returns the name in its normalized form together with the text, so that callers write back
  // under the same name. An empty file is found: only undefined counts as missing.
  function fileOf(turn: Turn, app: Workpiece, filename: unknown): { name: string; text: string } {
    const files = filesOf(turn, app);
    const name = nameOf(filename);
    const content = files.get(name);
    if (content === undefined) {
      throw new PublicError(`“${app.title}” has no file ${name}. It has: ${[...files.keys()].join(", ") || "none yet"}.`);
    }
    return { name, text: content };
  }
  // Stores one file, or deletes it if the content is null, and words the result for the agent.
  // Everything up to the first await runs synchronously, so a caller that reads or checks a file
  // and then calls this without awaiting in between can't have another change slip in.
  async function write(turn: Turn, app: Workpiece, name: string, content: string | null): Promise<string> {
    const changed = code.write(turn, app.id, { [name]: content });
    if (content === null) return changed ? `Deleted ${name}.` : `There was no ${name}.`;
    // Checked after saving, and reported as a normal answer, not as an error: the file keeps the
    // new content even if it can't be parsed.
    const problem = await syntaxProblem(name, content);
    if (problem) return `${name} is saved, but it can’t be read as a program yet: ${problem}`;
    return changed ? `${name} is saved.` : `${name} already had this content.`;
  }

  // Tools by the name that the model calls. `others` is spread last, so an additional tool with
  // the same name replaces the one here.
  const tools: Record<string, Tool> = {
    // A getter, because administrators can change the list of formats at any time.
    get createBrimlo(): Tool {
      // Runs at each access to the property, thus for every list of definitions and again when the
      // tool is called.
      const offered = formats.catalog();
      return {
        description:
          "Makes a new app in this workspace, without code, or with the code of a standard format. Fill it with writeFile, or a standard format with executeCode.",
        parameters: {
          title: text("What the person will call it: two or three words."),
          format: {
            type: "string",
            enum: [OWN_APP, ...offered.map(({ id }) => id)],
            description: `What it is. ${[`${OWN_APP}: an app of your own, where nothing else fits`, ...offered.map(({ id, about }) => `${id}: ${about}`)].join("; ")}`,
          },
        },
        required: ["title", "format"],
        run({ workspaceId, chatId, author }, { title, format }) {
          // A missing format counts as an app of one's own, although the schema requires the
          // parameter. An unknown one is an error.
          const isOwn = !format || format === OWN_APP;
          const standard = isOwn ? null : formats.open(format);
          if (!isOwn && !standard)
            throw new PublicError(`There is no standard format “${format}”. Make an app of your own instead.`);
          const app = code.create(workspaceId, chatId, author, {
            title: written(title),
            output: standard?.output,
            files: standard?.files ?? {},
          });
          made(workspaceId, app.title);
          return { brimloId: app.id };
        },
      };
    },
    readFile: {
      description: `Reads a file of an app, or one that the person attached: ${MAX_READ} characters at once.`,
      parameters: {
        filename: text("Such as server.js"),
        brimlo: APP,
        attached: text("The name of an attached file, in place of `filename`."),
        from: { type: "integer", description: "How many characters to pass over." },
      },
      required: [],
      reads: true,
      run(turn, { filename, brimlo, attached, from }) {
        if (attached) {
          const { content } = attachments.named(turn, attached);
          // Attached files that aren't text have bytes as their content, which can't be returned
          // as a piece of text.
          if (typeof content !== "string") throw new PublicError(`“${attached}” is no text. Code in executeCode can read it.`);
          return pieceOf(content, from);
        }
        const app = find(turn, brimlo);
        const name = nameOf(filename);
        // Comes before `fileOf`, which throws if the file is missing. An attempt to read a missing
        // file is thus reported as well, with undefined as its content. The whole text is passed
        // on even if the answer contains just a part of it.
        code.wasRead(turn.workspaceId, turn.chatId, turn.read, fileKey(app.id, name), filesOf(turn, app).get(name));
        return pieceOf(fileOf(turn, app, name).text, from);
      },
    },
    writeFile: {
      description:
        "Gives a file of an app this content, whether or not it existed. Without content, the file is deleted. Read a file that exists before, in an earlier step.",
      parameters: {
        filename: text("Such as client.tsx"),
        brimlo: APP,
        content: text("The whole file."),
        attached: text("The name of a file that the person attached. Its content is taken as it is, in place of `content`."),
      },
      required: ["filename"],
      async run(turn, { filename, brimlo, content, attached }) {
        // `keepStep` is awaited before the change in writeFile, editFile and executeCode alike.
        // `find` runs first here, so a wrong app name fails before anything is kept.
        await entries.keepStep(turn, find(turn, brimlo).id);
        // Null means deletion and is distinct from "", which stores an empty file. An attached
        // file takes precedence over `content`, also when `content` is absent.
        let whole = content === undefined || content === null ? null : written(content);
        if (attached) {
          const file = attachments.named(turn, attached);
          whole = typeof file.content === "string" ? file.content : dataAddress(file.mimeType, file.content);
        }
        if (whole && whole.length > MAX_FILE)
          throw new PublicError(
            "A file has at most a million characters. Part it, or keep it in the app’s data with executeCode.",
          );
        const app = find(turn, brimlo);
        const name = nameOf(filename);
        // Refuses to replace a file whose current state the agent hasn't seen. No await lies
        // between this check and the write, so the answer still holds when the content is stored.
        if (!code.isKnown(turn.workspaceId, turn.chatId, turn.read, fileKey(app.id, name)))
          throw new PublicError(
            `You haven’t read ${name} as it is now: others may have changed it. Read it, then make your change with editFile, so that theirs stays.`,
          );
        return write(turn, app, name, whole);
      },
    },
    editFile: {
      description: "Replaces a piece of a file. The old text must occur exactly once; take enough of its surroundings along.",
      parameters: {
        filename: text("Such as client.tsx"),
        brimlo: APP,
        oldText: text("As it stands in the file, with its indentation."),
        newText: text("What takes its place."),
      },
      required: ["filename", "oldText", "newText"],
      async run(turn, { filename, brimlo, oldText, newText }) {
        const app = find(turn, brimlo);
        await entries.keepStep(turn, app.id);
        // Read after the await above, so that the edit starts from the text as it is now and not
        // from one that was changed in the meantime.
        const file = fileOf(turn, app, filename);
        const old = written(oldText);
        // An empty old text would be found at position 0 of any file, so it is treated as not
        // found.
        const place = old ? file.text.indexOf(old) : -1;
        if (place < 0) throw new PublicError(`That text isn’t in ${file.name}. Read the file again and copy it exactly.`);
        // Searching from place + 1, not from the end of the match, also finds overlapping
        // occurrences: “aa” in “aaa” is at 0 and again at 1, so it is ambiguous.
        if (file.text.includes(old, place + 1)) {
          throw new PublicError(`That text occurs more than once in ${file.name}. Take more of its surroundings along.`);
        }
        // Joined from slices, because String.replace would interpret sequences such as “$&” in the
        // new text.
        const next = file.text.slice(0, place) + written(newText) + file.text.slice(place + old.length);
        return write(turn, app, file.name, next);
      },
    },
    executeCode: {
      description:
        "Runs JavaScript that has the app’s server object as `brimlo`: `await brimlo.add({ … })`. What it prints with console.log or returns is the answer. `await readAttached(name)` is a file that the person attached: its text, or the bytes of anything else. Use it to fill an app with content and to try its methods. It works on real data: take back what you only tried.",
      parameters: {
        summary: text(
          "What it does, for a person who reads no code: a few words in their language, as done, such as “Filled in the price list”.",
        ),
        code: text("The body of an async function."),
        brimlo: APP,
      },
      required: ["summary", "code"],
      // Runs the agent's code in the app's process and collects what it prints. The output is
      // streamed by `say` and also kept in `printed`, so that the answer, or the error message,
      // can repeat it.
      async run(turn, { code: program, brimlo }, say) {
        const { id } = find(turn, brimlo);
        const branch = await apps.settledBranch(turn.workspaceId, id, turn.chatId);
        let printed = "";
        await apps.running.refresh(branch);
        await apps.bringUpToDate(branch);
        await entries.keepStep(turn, id);
        let isRunning = false;
        const work = apps.use(branch, "agent", async (process) => {
          // Start the app first, so that data that it stores at its start isn't attributed to the agent.
          await process.starts();
          // The agent may have been stopped while the app was starting. A listener added to an
          // already aborted signal is never called, so this must be checked here.
          if (turn.signal.aborted) throw new PublicError("Stopped.");
          // From here on, a stop has to wait until the work has ended. Before this point none of
          // the agent's code has run, so the answer needn't wait.
          isRunning = true;
          // Running code can only be stopped by ending the process. The next call starts the app again.
          const stop = () => void process.end("The code was stopped.");
          turn.signal.addEventListener("abort", stop, { once: true });
          try {
            const print = (line: string) => {
              // Cuts the line to the room that is left: with 29,990 characters printed, a line of
              // 50 keeps its first 10. Later lines become empty and are dropped, while the code
              // runs on.
              const piece = line.slice(0, Math.max(0, MAX_OUTPUT - printed.length));
              printed += piece;
              if (piece) say(piece);
            };
            const read = (name: unknown) => attachments.named(turn, name).content;
            return await entries.whileWritten(turn, branch, () => process.run(written(program), print, read));
          } finally {
            // The process can outlive this call, so a later stop of the same turn must not end it
            // through this listener.
            turn.signal.removeEventListener("abort", stop);
          }
        });
        // Wait until the stopped code has ended: its changes up to then are part of the answer, which reports them.
        const problem = await stoppable(work, turn.signal).finally(() => isRunning && work.catch(() => {}));
        // A problem that the run returns becomes an error, with the output up to then, which shows
        // how far the code got.
        if (problem) throw new PublicError(`${problem}${printed && `\nIt had printed:\n${printed}`}`);
        return printed || "It ran and printed nothing.";
      },
    },
    verifyApp: {
      description:
        "Checks that an app works: its code starts, and, where somebody has this workspace open, its page is opened and tried out. Do this before you say that something is finished.",
      parameters: { brimlo: APP },
      required: [],
      // Two stages: first the code is checked, and its problems end the call. The page is asked
      // about only when there are none.
      async run(turn, { brimlo }) {
        const app = find(turn, brimlo);
        const branch = apps.branchOf(turn.workspaceId, app.id, turn.chatId);
        const problems = await stoppable(apps.check(branch), turn.signal);
        if (problems.length) throw new PublicError(problems.join("\n"));
        return told(await appChecks.ask(turn.workspaceId, turn.chatId, app.id, turn.signal));
      },
    },
    setBrimloBinding: {
      description:
        "Gives an app one of the workspace’s connections. Its server code then has it as `this.env.NAME` and calls the connection’s methods there, each with one record: `await this.env.MODEL.ask({ prompt })`.",
      parameters: {
        source: text("The connection’s id, title or address."),
        name: text("The name in the code, in capitals, such as MODEL."),
        brimlo: APP,
      },
      required: ["source", "name"],
      run(turn, { source, name, brimlo }) {
        const app = find(turn, brimlo);
        const called = String(name);
        if (!isConnectionName(called)) throw new PublicError("Name it with letters, digits and “_”, such as MODEL.");
        // Existing connections are kept, and one with the same name is replaced. `connectionOf`
        // runs before anything is written. The local `text` hides the imported function of that
        // name within this method.
        const text = connectionsText({ ...connectionsIn(filesOf(turn, app)), [called]: connectionOf(turn, source) });
        code.write(turn, app.id, { [CONNECTIONS_FILE]: text });
        return `“${app.title}” has it as this.env.${called} now.`;
      },
    },
    suggestNext: {
      description: "Offers the person two to four next steps as buttons. Call it last, once something is finished.",
      parameters: {
        suggestions: {
          type: "array",
          items: {
            type: "object",
            properties: { label: text("Two to four words."), prompt: text("The whole wish, in the person’s words.") },
            required: ["label", "prompt"],
          },
        },
      },
      required: ["suggestions"],
      // The arguments aren't used here: the model just gets this fixed answer.
      run: () => "The person sees them below your answer.",
    },
    ...others,
  };

  return {
    appsOf,
    /** The tool definitions for the model. In "chat" mode, only tools that read. */
    definitions: (mode: AgentMode) =>
      Object.entries(tools)
        .filter(([, tool]) => mode !== "chat" || tool.reads)
        .map(([name, { description, parameters, required }]) => ({
          type: "function",
          function: { name, description, parameters: { type: "object", properties: parameters, required } },
        })),
    async run(turn: Turn, mode: AgentMode, name: string, input: Input, say: (text: string) => void): Promise<Output> {
      const tool = tools[name];
      // The mode is checked again, because a model can name a tool that `definitions` left out.
      if (!tool || (mode === "chat" && !tool.reads)) throw new PublicError(`There is no tool “${name}” here.`);
      return tool.run(turn, input, say, mode);
    },
    /** The app that the arguments refer to. Null while they are incomplete. */
    appFor(turn: Turn, named: unknown): Workpiece | null {
      // While arguments stream in, a title is incomplete: “Pri” matches nothing until “Price list”
      // is whole. The error of `find` then means “not yet”, so callers get null and can try again.
      try {
        return find(turn, named);
      } catch {
        return null;
      }
    },
    filesOf,
    /** The output kind that an app of this format gets. */
    kindOf: (format: string): OutputKind | undefined => formats.open(format)?.output,
  };
}

/** The part of a file that one call returns. */
function pieceOf(whole: string, from: unknown): string {
  // Base64 data would fill the answer without being readable, so just its length is given.
  if (/^data:[\w/.+-]+;base64,/.test(whole)) return `(A data address of ${whole.length} characters.)`;
  // A missing or non-numeric value becomes 0, the start of the file.
  const start = Number(from) || 0;
  // The cut can split a surrogate pair. `toWellFormed` replaces a lone half with one replacement
  // character, so the length stays the same and the comparison below holds.
  const piece = whole.slice(start, start + MAX_READ).toWellFormed();
  // Adds the position unless the whole text was returned. For 250,000 characters read from
  // 200,000, the piece has 50,000 and the note reads “From character 200000 on, of 250000.”
  return piece.length === whole.length ? piece : `${piece}\n(From character ${start} on, of ${whole.length}.)`;
}

/** The text that a model wrote. For JSON files, some models pass an object instead of a string. */
const written = (value: unknown): string =>
  typeof value === "string" ? value : value === undefined || value === null ? "" : JSON.stringify(value, null, 2);

/**
 * Normalizes a file name, so that “./server.js” and “/server.js” mean the same file as
 * “server.js”. Empty parts and “..” are rejected: “a//b.js”, “a/” and “../a.js” all throw.
 */
function nameOf(filename: unknown): string {
  const name = String(filename ?? "").replace(/^(\.?\/)+/, "");
  if (!name || name.length > 200 || name.split("/").some((part) => !part || part === "..")) {
    throw new PublicError("Name a file of the app, such as server.js.");
  }
  return name;
}

/** Resolves with the work's result, or rejects as soon as the person stops the agent. */
function stoppable<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  // Never resolves, so it can only end the race by rejecting.
  const stopped = new Promise<never>((_, reject) => {
    const stop = () => reject(new PublicError("Stopped."));
    // A signal that is already aborted fires no further event, so the rejection has to happen at
    // once.
    if (signal.aborted) stop();
    signal.addEventListener("abort", stop, { once: true });
  });
  // The race doesn't cancel the work, which goes on after a stop. It does handle the losing
  // promise's rejection, so a later failure isn't reported as unhandled.
  return Promise.race([work, stopped]);
}

/**
 * Words the page's report for the agent. An unchecked page is a normal answer that says so, and a
 * page with a problem is thrown as an error.
 */
function told(report: VerificationReport | null): string {
  if (!report) return "Its code starts. Its page was not checked: nobody has this workspace open.";
  const { ran, ok, skipped, reason, label, findings = [] } = report;
  if (!ran) return `Its code starts. Its page was not checked: ${reason?.slice(0, MAX_OUTPUT) ?? "it did not answer."}`;
  const tried = label ? `“${label}” was pressed.` : "Nothing was pressed.";
  // The reason is included only if something was skipped. Findings are listed in either case, so a
  // page that works can still come with notes.
  const notes = [skipped && reason, ...findings].filter(Boolean).map((note) => `\n- ${note}`);
  const result = `${tried}${notes.join("")}`.slice(0, MAX_OUTPUT);
  if (!ok) throw new PublicError(`The page has a problem. ${result}`);
  return `The page works. ${result}`;
}

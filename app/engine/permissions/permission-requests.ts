/**
 * Replies to the engine's permission requests, which precede each call of the agent. Only requests that the person has to decide reach the
 * studio.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { EngineEvent } from "../../bridge/engine-events.ts";
import type { PermissionCard } from "../../bridge/records.ts";
import { PERSON_SAID_NO, PERSON_STOPPED } from "../../bridge/tool-call-errors.ts";
import { sameFolder } from "../../common/folders.ts";
import { isRecord } from "../../common/is-record.ts";
import { type EngineClient, sessionRoute } from "../client.ts";
import type { CommandCall, Commands } from "../commands/commands.ts";
import { parseEvent } from "../events/parse-event.ts";
import type { Turns } from "../events/turns.ts";
import { withDrives } from "./path-access.ts";
import type { ReadTracker } from "./read-before-write.ts";
import { type Call, listOnCard, type ToolPolicy, type Verdict } from "./tool-policy.ts";
import type { CheckedLine } from "./unasked-commands.ts";

/** Timeout in ms for the event with the arguments of a tool call. It arrives shortly before or after the permission request. */
const INPUT_TIMEOUT = 3_000;
const LIST_TIMEOUT = 5_000;
const SAID_NO = `${PERSON_SAID_NO} Don't reach the same end another way: go on without it, or ask them.`;

type Asked = Extract<EngineEvent, { type: "permission.asked" }>;
type PartUpdate = Extract<EngineEvent, { type: "message.part.updated" }>;
type Open = {
  session: string;
  /** The request with its card, once it waits for the person. */
  event?: Asked;
  key?: string | undefined;
  /** Paths that can't be restored afterwards. */
  lost?: readonly string[];
  answered?: boolean;
  /** The engine has received the reply. */
  settled?: boolean;
};
type Shown = Open & { event: Asked };
const isShown = (asked: Open | undefined): asked is Shown => Boolean(asked?.event && !asked.answered);
type Refusal = { session: string; reason: string; byPerson: boolean };
type Reply = { reply: "once" | "reject"; message?: string };
/** What a call may replace: these paths, or whatever its command may change if the paths are unknown. */
export type Intent = { paths?: string[]; command?: string; cwd?: string };
/** Backs up what a task's call may replace, and returns the paths that can't be backed up. Folders end in "/". */
export type KeepFirst = (task: string, intent: Intent) => Promise<string[]>;
export type RequestSettings = {
  client: Pick<EngineClient, "call">;
  judge: ToolPolicy;
  commands: Pick<Commands, "allow" | "allowWaiting">;
  turns: Pick<Turns, "isHeld" | "folders" | "taskOf">;
  keepFirst: KeepFirst;
  isDiskLow: () => Promise<boolean>;
  /** Called with the project that the person allows to run once. */
  agreeToRun: (run: NonNullable<PermissionCard["run"]>) => void;
  seenFiles: ReadTracker;
  /** Sends an event to the studio and to all other listeners. */
  tell: (event: EngineEvent) => void;
};

/** Whether the engine no longer has this request. */
const isOver = (error: unknown) => (error as { status?: number }).status === 404;
const commandOf = ({ properties: { permission, metadata } }: Asked) =>
  permission === "bash" && typeof metadata?.command === "string" ? metadata.command : undefined;
const callKey = (session: string, call: string | undefined) => `${session} ${call}`;

/** The card for a call that would need no permission if everything that it may change had a backup. */
const lossCard = (paths: string[], isDiskLow: boolean): PermissionCard => ({
  title: `Velmo wants to replace ${paths.length > 1 ? "files" : "a file"} that can't be put back afterwards`,
  about: "file",
  agreed: [listOnCard(paths)],
  ...withoutCopy(paths, isDiskLow),
});

function withoutCopy(paths: string[], isDiskLow: boolean): Pick<PermissionCard, "wayBack" | "details"> {
  // Name folders as such.
  const [first, ...more] = paths.map((path) => (path.endsWith("/") ? `the folder ${path.slice(0, -1)}` : path));
  const others = more.length > 1 ? ` and ${more.length} others` : more.length === 1 ? ` and ${more[0]}` : "";
  return {
    wayBack: {
      gone: `Velmo can’t keep a copy of ${first}${others}, which this may change.${isDiskLow ? " The disk is nearly full." : ""}`,
    },
    ...(more.length > 1 && { details: [["Without a copy", paths.join("\n")]] }),
  };
}

export function createRequests(collaborators: RequestSettings) {
  const { client, judge, commands, turns, keepFirst, isDiskLow, agreeToRun, seenFiles, tell } = collaborators;
  /** The events of the running calls, with their arguments. */
  const running = new Map<string, PartUpdate>();
  const waiting = new Map<string, () => void>();
  /** All open permission requests of the engine. Those that wait for the person have a card. */
  const known = new Map<string, Open>();
  /** Rejected requests whose reply hasn't been sent to the engine yet, by request id. */
  const refusals = new Map<string, Refusal>();
  /** The person's replies, also to requests that have ended: another window may still show them. */
  const personReplies = new Map<string, "allowed" | "denied">();
  /** Permissions that the person gave until the application closes, each with the files that they know to have no backup. */
  const always = new Map<string, ReadonlySet<string>>();

  /** Returns the arguments of the call, or null if the engine doesn't have the call any more. */
  async function inputOf({ directory, properties: { sessionID, tool } }: Asked): Promise<Record<string, unknown> | null> {
    if (!tool) return null;
    const key = callKey(sessionID, tool.callID);
    if (!running.has(key)) {
      await new Promise<void>((resolve) => {
        const timer = setTimeout(resolve, INPUT_TIMEOUT);
        waiting.set(key, () => {
          clearTimeout(timer);
          resolve();
        });
      });
      waiting.delete(key);
    }
    const part = running.get(key)?.properties.part;
    return part?.type === "tool" ? part.state.input : storedInputOf(directory, sessionID, tool);
  }
  /** Reads the arguments from the stored message: after a gap in the event stream, their event never arrives. */
  async function storedInputOf(
    dir: string | null,
    session: string,
    { messageID, callID }: NonNullable<Asked["properties"]["tool"]>,
  ) {
    const route = `${sessionRoute(session)}/message/${encodeURIComponent(messageID ?? "")}`;
    const message = await client.call<{ parts?: unknown }>("GET", route, { dir }).catch(() => null);
    const parts = Array.isArray(message?.parts) ? message.parts.filter(isRecord) : [];
    const state = parts.find((part) => part.callID === callID)?.state;
    return isRecord(state) && isRecord(state.input) ? state.input : null;
  }

  async function callOf(event: Asked): Promise<Call> {
    const { directory, properties } = event;
    const { permission, sessionID, metadata = {} } = properties;
    const folder = directory ?? turns.folders.folderOf(sessionID) ?? "/nowhere";
    const input = await inputOf(event);
    return { permission, folder, input: input ?? {}, unheard: input === null, metadata };
  }

  /**
   * Returns the decision of the tool policy and of the person's earlier replies, after backing up what the call may replace. `lost` lists
   * the paths without a backup.
   */
  async function verdictOn(event: Asked): Promise<Verdict & { lost?: string[] }> {
    const call = await callOf(event);
    const verdict = await judge(call);
    if (verdict.is === "refused") return verdict;
    const { sessionID: session, tool } = event.properties;
    const reason = seenFiles.problemWith({ ...call, session, id: callKey(session, tool?.callID) });
    if (reason !== null) return { is: "refused", reason };
    const lost = await backUpBefore(event, verdict.is === "allowed" ? (verdict.replaces ?? []) : undefined);
    const isLow = lost.length > 0 && (await isDiskLow());
    if (verdict.is === "allowed") return lost.length > 0 ? { is: "asked", card: lossCard(lost, isLow), lost } : verdict;
    const known = always.get(verdict.key ?? "");
    if (known && lost.every((path) => known.has(path))) return { is: "allowed" };
    const gone = [...(verdict.outside ?? []), ...lost];
    if (gone.length === 0) return verdict;
    const { wayBack, details = [] } = withoutCopy(gone, isLow);
    return { ...verdict, card: { ...verdict.card, wayBack, details: [...(verdict.card.details ?? []), ...details] }, lost };
  }

  /** Backs up what a call may replace. Without `paths`, that is whatever its command may change. */
  async function backUpBefore(event: Asked, paths?: string[]): Promise<string[]> {
    const { sessionID, metadata } = event.properties;
    const command = commandOf(event);
    if (command === undefined && !paths?.length) return [];
    const cwd = typeof metadata?.cwd === "string" ? metadata.cwd : undefined;
    const intent = { ...(paths && { paths }), ...(command && { command: withDrives(command) }), ...(cwd && { cwd }) };
    try {
      return await keepFirst(turns.taskOf(sessionID), intent);
    } catch (error) {
      if (paths) throw error;
      console.warn("[velmo] could not back up files before a command:", (error as Error).message);
      return ["what is in this folder"];
    }
  }

  /** Whether the tool policy now allows a request, because the person allowed another one of its kind permanently. */
  const isAllowedNow = async ({ event }: Shown, permission: string) =>
    event.properties.permission === permission && (await judge(await callOf(event))).is === "allowed";

  /** Sends the reply to a request on screen, once. */
  async function settle(asked: Shown, body: Reply): Promise<void> {
    const { id } = asked.event.properties;
    asked.answered = true;
    personReplies.set(id, body.reply === "once" ? "allowed" : "denied");
    try {
      // Back up again: the files may have changed since the request.
      if (body.reply === "once") await backUpBefore(asked.event);
      const { sessionID, tool, metadata } = asked.event.properties;
      const run = (metadata?.card as PermissionCard | undefined)?.run;
      if (body.reply === "once" && run) agreeToRun(run);
      const late = body.reply === "once" ? seenFiles.problemNow(callKey(sessionID, tool?.callID)) : null;
      if (late !== null) {
        asked.answered = false;
        return await deny(asked, late);
      }
      await reply(asked.event, body);
      asked.settled = true;
    } catch (error) {
      // After a 404 the request no longer exists. After any other error its card stays.
      asked.settled = isOver(error);
      asked.answered = asked.settled;
      personReplies.delete(id);
      throw error;
    }
  }

  const send = ({ directory, properties: { id } }: Asked, body: Reply) =>
    client.call("POST", `/permission/${id}/reply`, { dir: directory, body });

  function reply(event: Asked, body: Reply, checked?: CheckedLine) {
    const { sessionID, tool } = event.properties;
    const command = commandOf(event);
    if (body.reply === "once" && command !== undefined) {
      commands.allow({ session: sessionID, call: tool?.callID ?? "", command }, checked);
    }
    return send(event, body);
  }

  /** Allows a call that only waits for the result of a command which an earlier call began. Returns false for all other calls. */
  function allowWaiting(event: Asked): boolean {
    const { sessionID: session, tool, metadata } = event.properties;
    const command = commandOf(event);
    if (command === undefined || typeof metadata?.cwd !== "string" || turns.isHeld(session)) return false;
    return commands.allowWaiting({ session, call: tool?.callID ?? "", command, cwd: metadata.cwd });
  }

  async function decide(event: Asked) {
    const { id, sessionID } = event.properties;
    try {
      if (allowWaiting(event)) {
        await send(event, { reply: "once" });
        return void known.delete(id);
      }
      const verdict = await verdictOn(event);
      if (turns.isHeld(sessionID)) return void (await reply(event, { reply: "reject", message: PERSON_STOPPED }));
      const late = verdict.is === "allowed" ? seenFiles.problemNow(callKey(sessionID, event.properties.tool?.callID)) : null;
      if (late !== null) return void (await rejectAfterOthers(event, late));
      if (verdict.is === "allowed") {
        await reply(event, { reply: "once" }, verdict.checked);
        return void known.delete(id);
      }
      if (verdict.is === "refused") return void (await rejectAfterOthers(event, verdict.reason));
      // Race condition: the request may have ended during the check.
      if (known.has(id)) show(event, verdict);
    } catch (error) {
      // Race condition: the call ended during the check, and its request with it.
      if (isOver(error)) return void known.delete(id);
      console.warn("[velmo] could not reply to a permission request:", (error as Error).message);
      if (known.has(id))
        show(event, { card: { title: "Velmo wants to go on", agreed: [listOnCard(event.properties.patterns ?? [])] } });
    }
  }

  /** Returns the ids of the session's other open requests. */
  const otherOpenRequests = ({ id, sessionID }: Asked["properties"]) =>
    [...known].filter(([other, asked]) => other !== id && asked.session === sessionID && !asked.settled).map(([other]) => other);

  /**
   * Rejects a request. A rejection makes the engine end all open requests of the session, so it is sent only when all others are rejected
   * too. Only the call whose request gets the reply reads the reasons. Calls that the tool policy rejected therefore go first: the person's
   * "no" needs no explanation.
   */
  async function rejectAfterOthers(event: Asked, reason: string, byPerson = false) {
    const { id, sessionID } = event.properties;
    refusals.set(id, { session: sessionID, reason, byPerson });
    const goesAfter = (other: string) => {
      const refusal = refusals.get(other);
      return !refusal || (byPerson && !refusal.byPerson);
    };
    try {
      while (known.has(id) && otherOpenRequests(event.properties).some(goesAfter)) await pause(20);
      const own = [...refusals.values()].filter(({ session }) => session === sessionID);
      const reasons = own.sort((a, b) => Number(a.byPerson) - Number(b.byPerson)).map((refusal) => refusal.reason);
      if (known.has(id)) await reply(event, { reply: "reject", message: [...new Set(reasons)].join("\n") });
    } finally {
      refusals.delete(id);
    }
  }

  /**
   * Rejects a request for the person. While the session has other open requests, only the card is removed, and the engine gets the reply
   * later.
   */
  async function deny(asked: Shown, reason: string): Promise<void> {
    const { directory, properties } = asked.event;
    const { id, sessionID } = properties;
    if (otherOpenRequests(properties).length === 0) return settle(asked, { reply: "reject", message: reason });
    known.set(id, { session: sessionID });
    personReplies.set(id, "denied");
    tell({ type: "permission.replied", directory, properties: { sessionID, requestID: id, reply: "reject" } });
    rejectAfterOthers(asked.event, reason, true).catch((error) => {
      if (isOver(error) || !known.has(id)) return void known.delete(id);
      console.warn("[velmo] could not reject a permission request:", (error as Error).message);
      known.set(id, asked);
      tell(asked.event);
    });
  }

  function show(
    { type, directory, properties }: Asked,
    { card, key, lost }: { card: PermissionCard; key?: string; lost?: string[] },
  ) {
    const event: Asked = { type, directory, properties: { ...properties, metadata: { ...properties.metadata, card } } };
    known.set(properties.id, { session: properties.sessionID, event, key, lost });
    tell(event);
  }

  function takeAsked(event: Asked) {
    if (known.has(event.properties.id)) return;
    known.set(event.properties.id, { session: event.properties.sessionID });
    void decide(event);
  }

  return {
    /** Handles each event before all other listeners. Returns false for events that they must not get. */
    take(event: EngineEvent): boolean {
      if (event.type === "message.part.updated") {
        const { part } = event.properties;
        if (part.type !== "tool") return true;
        const key = callKey(part.sessionID, part.callID);
        if (part.state.status === "running") {
          running.set(key, event);
          waiting.get(key)?.();
        } else if (part.state.status !== "pending") {
          running.delete(key);
          seenFiles.ended(key, part.state.status === "completed");
        }
      } else if (event.type === "permission.asked") {
        takeAsked(event);
        return false;
      } else if (event.type === "permission.replied") {
        const wasShown = known.get(event.properties.requestID);
        known.delete(event.properties.requestID);
        return Boolean(wasShown?.event);
      }
      return true;
    },

    /** Returns the requests that wait for the person, with their cards, for one folder or for all. */
    open: (folder?: string) =>
      [...known.values()]
        .filter(isShown)
        .filter(({ event }) => !folder || sameFolder(event.directory ?? "", folder))
        .map(({ event }) => event.properties),

    /** Handles the person's reply to a request on screen. Returns false if the request is no longer open or the reply is invalid. */
    async answer(id: string, body: unknown): Promise<boolean> {
      const asked = known.get(id);
      if (!isShown(asked)) return false;
      const { reply: answer, message } = isRecord(body) ? body : {};
      if (answer === "reject") {
        const reason = typeof message === "string" && message.trim();
        await deny(asked, reason ? `${SAID_NO} They wrote: ${reason}` : SAID_NO);
        return true;
      }
      if (answer !== "once" && answer !== "always") return false;
      const { key } = asked;
      if (answer === "always" && key) always.set(key, new Set(asked.lost));
      await settle(asked, { reply: "once" });
      if (answer === "once") return true;
      for (const other of [...known.values()].filter(isShown)) {
        const isCovered = key ? other.key === key : await isAllowedNow(other, asked.event.properties.permission);
        if (isCovered && isShown(other)) await settle(other, { reply: "once" });
      }
      return true;
    },

    /** Returns the person's earlier reply to a request, from any window. */
    answerTo: (id: string) => personReplies.get(id) ?? null,

    /** Fetches the open requests of a folder from the engine. A request whose event was missed would block its task forever. */
    async catchUp(dir: string) {
      const listed = await client.call("GET", "/permission", { dir, timeout: LIST_TIMEOUT }).catch(() => null);
      for (const properties of Array.isArray(listed) ? listed : []) {
        const event = parseEvent({ directory: dir, payload: { type: "permission.asked", properties } });
        if (event?.type === "permission.asked") takeAsked(event);
      }
    },

    /** Rejects all requests of these sessions that wait for the person. */
    async refuseAll(sessions: ReadonlySet<string>) {
      for (const asked of [...known.values()].filter(isShown)) {
        if (sessions.has(asked.session)) {
          await settle(asked, { reply: "reject", message: PERSON_STOPPED }).catch(() => {});
        }
      }
    },

    /** Emits the output so far of a running command. The engine itself emits it only at the end. */
    showOutput({ session, call }: CommandCall, output: string) {
      const update = running.get(callKey(session, call));
      const part = update?.properties.part;
      if (!update || part?.type !== "tool" || part.state.status !== "running") return;
      const state = { ...part.state, metadata: { ...part.state.metadata, output } };
      tell({ ...update, properties: { ...update.properties, part: { ...part, state } } });
    },

    /** Forgets all requests after the engine stopped. */
    clear() {
      known.clear();
      personReplies.clear();
      refusals.clear();
      running.clear();
    },
  };
}

export type Requests = ReturnType<typeof createRequests>;

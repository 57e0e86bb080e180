/** Collects the keys to offer to a server, in the order of the `ssh` command, and those saved for this server. */
import { resolve } from "node:path";
import { pluralize } from "../../common/pluralize.ts";
import { type FileKey, readKeyFile } from "../keys/key-files.ts";
import type { ServerRecord } from "../server-profile.ts";
import type { OfferedKey } from "./offered-key.ts";
import { type AgentDescription, agentIdentities, defaultAgentSocket } from "./ssh-agent.ts";
import { defaultKeyFiles, extraKeyFiles } from "./ssh-home.ts";

export type CandidateKey = FileKey | OfferedKey;
/** Keys saved from chat messages: `matched` belong to this server, `unclaimed` to none. */
export type SavedKeys = { matched: string[]; unclaimed: string[] };
export type KeyCandidates = {
  keys: CandidateKey[];
  /** Null if no SSH agent is running. */
  agent: AgentDescription | null;
  /** Keys that couldn't be used, with the reason. */
  notes: string[];
};

export const isLocked = (key: CandidateKey): key is FileKey => "locked" in key && key.locked !== undefined;

export async function findKeyCandidates(
  { auth }: Pick<ServerRecord, "auth">,
  { matched, unclaimed }: SavedKeys,
): Promise<KeyCandidates> {
  const socket = defaultAgentSocket();
  const agent = socket ? await agentIdentities(socket) : null;
  const notes: string[] = [];
  const keys: CandidateKey[] = [];
  const locked: FileKey[] = [];
  const files = new Set<string>();
  const known = new Set<string>();

  /** Skips duplicates: the same key may be in several files and in the agent. */
  function add(key: CandidateKey) {
    const id = key.publicKey?.getPublicSSH().toString("base64");
    if (id && known.has(id)) return;
    if (isLocked(key)) locked.push(key);
    else {
      if (id) known.add(id);
      keys.push(key);
    }
  }
  function addFile(path: string, named = false) {
    if (files.has(resolve(path))) return;
    files.add(resolve(path));
    const key = readKeyFile(path);
    if (!("error" in key)) add(key);
    else if (named) notes.push(`${path.split(/[/\\]/).at(-1)}: ${key.unread ? "could not be read" : "not a usable private key"}`);
  }

  if ("keyPath" in auth && auth.keyPath) addFile(auth.keyPath, true);
  if ("formerKey" in auth && auth.formerKey) addFile(auth.formerKey);
  for (const path of matched) addFile(path);
  if (agent?.ok) for (const key of agent.keys) add(key);
  for (const { path } of [...defaultKeyFiles(), ...extraKeyFiles()]) addFile(path);
  for (const path of unclaimed) addFile(path);
  // Locked keys come last, so that a passphrase is requested only if nothing else worked. Keys that the agent has unlocked are skipped.
  const others = locked.filter(({ publicKey }) => !publicKey || !known.has(publicKey.getPublicSSH().toString("base64")));
  return { keys: [...keys, ...others], agent, notes };
}

/** Describes the SSH agent's state, to explain why a password is needed. */
export function describeAgent(agent: AgentDescription | null): string {
  if (!agent) return "no SSH agent is running";
  if (!agent.ok) return "SSH agent: could not be reached";
  const { count, comments } = agent;
  if (!count) return "SSH agent: running, but it holds no keys (add one with ssh-add)";
  const names = comments.length ? ` (${comments.join(", ")})` : "";
  return `SSH agent: holds ${pluralize(count, "key")}${names}, none accepted by the server`;
}

/** Error text for a sign-in without any key: names the places that were searched. */
export function noKeyText(agent: AgentDescription | null): string {
  const [found, add] = !agent
    ? ["No SSH agent is running on this computer", "Start an agent and add your key"]
    : agent.ok
      ? ["Your SSH agent holds no key", "Add your key to the agent"]
      : ["Your SSH agent could not be reached", "Start the agent again and add your key"];
  return `${found} and there is no key in your .ssh folder. ${add} (ssh-add), choose a key file for this server, or sign in with a password.`;
}

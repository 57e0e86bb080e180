import type { BaseWindow } from "electron";
import { isRecord } from "../../common/is-record.ts";
import { type ServerRecord, serverPlace } from "../server-profile.ts";
import PAGE from "./password.html?raw";
import { askInWindow } from "./prompt-window.ts";

type Question = {
  kind: "password" | "passphrase";
  /** Name of the key that the passphrase is for. */
  keyLabel?: string;
  /** Whether the last answer was rejected. */
  retry: boolean;
  /** Why the password is needed, as a sentence. */
  reason?: string;
};
export type PasswordAnswer = { password: string; remember: boolean };

type Place = Pick<ServerRecord, "name" | "role" | "username" | "host" | "port">;

/** Texts of the password window. */
export function describePasswordPrompt(server: Place, { kind, keyLabel, retry, reason }: Question) {
  const { name, role } = server;
  const place = serverPlace(server);
  const because = reason ? `${reason} ` : "";
  if (kind === "passphrase") {
    return {
      title: "Passphrase",
      label: "Passphrase",
      heading: retry ? "That passphrase was not correct" : "Passphrase for this key",
      server: `${keyLabel || "SSH key"} — to sign in to ${name} (${role}), ${place}`,
      explanation: retry
        ? "Type it again, or cancel to skip this key."
        : `${because}This key file is protected by a passphrase. It is used on this computer to unlock the key, and is never sent to the server.`,
      note: "A passphrase is never shown to the AI or put in a chat.",
      submit: "Unlock",
    };
  }
  return {
    title: "Password",
    label: "Password",
    heading: retry ? "That password was not accepted" : "Password for this server",
    server: `${name} (${role}) — ${place}`,
    explanation: retry
      ? "Type it again, or cancel and check it with your host."
      : `${because}Velmo needs a password to sign in. It goes only to this server, after you have checked the server’s identity.`,
    note: "A password is never shown to the AI or put in a chat. A key is safer than a password: ask your host about SSH keys when you can.",
    submit: "Sign in",
  };
}

type Window = {
  canRemember: boolean;
  parent: BaseWindow | null;
  preload: string;
  /** Closes the window. */
  signal?: AbortSignal;
};

/** Asks for a server password or key passphrase. Resolves with null if the person gives none. Never rejects. */
export const askPassword = (server: Place, { canRemember, parent, preload, signal, ...question }: Question & Window) =>
  askForSecret(describePasswordPrompt(server, question), { canRemember, parent, preload, signal });

/** Asks for a secret in a separate window, so that it never enters a chat. Resolves with null if the person gives none. Never rejects. */
export async function askForSecret(
  words: ReturnType<typeof describePasswordPrompt>,
  { canRemember, ...place }: Window,
): Promise<PasswordAnswer | null> {
  const answer = await askInWindow({
    title: words.title,
    width: 460,
    height: 380,
    minWidth: 400,
    minHeight: 340,
    page: PAGE,
    words: { ...words, canRemember },
    channel: "ssh-password:answer",
    ...place,
  });
  if (!isRecord(answer) || typeof answer.password !== "string" || !answer.password) return null;
  return { password: answer.password, remember: canRemember && answer.remember === true };
}

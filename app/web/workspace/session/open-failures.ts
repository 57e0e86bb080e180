/** Maps errors at the opening of a workspace to messages for the person. */
import type { WorkspaceErrorCode } from "../../../../server-api/index.ts";

/**
 * Used as the message of the error that rejects the account choice. openErrorOf searches for it
 * within the message, so it is still found if other text is put around it.
 */
export const OBSERVER_CONFIG_CANCELLED = "OBSERVER_CONFIG_CANCELLED";

export type OpenFailure = "access-denied" | "not-found" | "unexpected";
export type WorkspaceOpenError = { kind: "open"; failure: OpenFailure } | { kind: "message"; message: string };

const BY_CODE: Record<WorkspaceErrorCode, OpenFailure> = {
  WORKSPACE_ACCESS_DENIED: "access-denied",
  WORKSPACE_NOT_FOUND: "not-found",
  BRIMLO_NOT_FOUND: "unexpected",
};
/** Parts of server messages about accounts. These messages are shown unchanged. */
const ABOUT_ACCOUNTS = ["permitted to observe", "no longer connected", "connect an account for every service"];

const messageOf = (error: unknown) => (error instanceof Error ? error.message : "");
export const isInvalidShareKey = (error: unknown) => messageOf(error).includes("Invalid or expired share key");

/**
 * The message is checked before the code: an error with a known code whose text contains one of
 * the account phrases is still shown as a message.
 */
export function openErrorOf(error: unknown): WorkspaceOpenError {
  const message = messageOf(error);
  if (message.includes(OBSERVER_CONFIG_CANCELLED)) {
    return { kind: "message", message: "To open this workspace, you must choose connected accounts for the services it uses." };
  }
  if (ABOUT_ACCOUNTS.some((phrase) => message.includes(phrase))) return { kind: "message", message };
  const code = typeof error === "object" && error !== null && "code" in error ? String(error.code) : "";
  // Object.hasOwn keeps inherited names such as "toString" from passing as codes. A missing or
  // unlisted code becomes "unexpected".
  return { kind: "open", failure: Object.hasOwn(BY_CODE, code) ? BY_CODE[code as WorkspaceErrorCode] : "unexpected" };
}

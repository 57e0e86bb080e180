import type { MessageCapsule, MessageFormat } from "../../../../server-api/index.ts";
import { INSTRUCTIONS_HERE } from "../../../common/kind-instructions.ts";
import type { StudioKind } from "./kinds.ts";
import { requestChecklistText } from "./request-checklist.ts";

type Kind = Pick<StudioKind, "instruction" | "checklist"> | undefined;

/** A request for a kind of thing as the agent gets it: the kind's instruction, the person's words, and what they list. */
export function withKindInstruction(kind: Kind, text: string): string {
  if (!kind?.instruction || !text.trim()) return text;
  return `${kind.instruction} ${text}${kind.checklist ? requestChecklistText(text) : ""}`;
}

/** The same for a task on this computer. */
export const withInstructionHere = (kind: StudioKind | undefined, text: string): string =>
  withKindInstruction(kind && { ...kind, instruction: INSTRUCTIONS_HERE[kind.id] ?? kind.instruction }, text);

const moved = <Mention extends { position: number }>(mentions: Mention[] | null, by: number) =>
  mentions?.map((mention) => ({ ...mention, position: mention.position + by })) ?? null;

/** The same, with the places of what the text mentions. */
export function applyKindInstruction(
  kind: Kind,
  text: string,
  capsules: MessageCapsule[] | null,
  formats: MessageFormat[] | null,
) {
  const sent = withKindInstruction(kind, text);
  const by = sent === text ? 0 : (kind?.instruction?.length ?? 0) + 1;
  return { text: sent, capsules: moved(capsules, by), formats: moved(formats, by) };
}

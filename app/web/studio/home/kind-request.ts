import type { MessageCapsule, MessageFormat } from "../../../../server-api/index.ts";
import { INSTRUCTIONS_HERE } from "../../../common/kind-instructions.ts";
import type { StudioKind } from "./kinds.ts";
import { requestChecklistText } from "./request-checklist.ts";

type Kind = Pick<StudioKind, "instruction" | "checklist"> | undefined;

/** Builds the prompt for a kind of output: the kind's instruction, the person's text, and a checklist of the requested features. */
export function withKindInstruction(kind: Kind, text: string): string {
  if (!kind?.instruction || !text.trim()) return text;
  return `${kind.instruction} ${text}${kind.checklist ? requestChecklistText(text) : ""}`;
}

/** Like `withKindInstruction`, for tasks on this computer, which need other instructions. */
export const withInstructionHere = (kind: StudioKind | undefined, text: string): string =>
  withKindInstruction(kind && { ...kind, instruction: INSTRUCTIONS_HERE[kind.id] ?? kind.instruction }, text);

const moved = <Mention extends { position: number }>(mentions: Mention[] | null, by: number) =>
  mentions?.map((mention) => ({ ...mention, position: mention.position + by })) ?? null;

/** Like `withKindInstruction`, and shifts the positions of mentions and formats in the text. */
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

/** Selects the open request to show. */

import type { PermissionCard, QuestionCard } from "../../../bridge/records.ts";
import type { PermissionRequest, QuestionRequest } from "../../engine/engine-records.ts";

export type OpenRequest =
  | { kind: "permission"; request: PermissionRequest }
  | { kind: "server"; card: QuestionCard }
  | { kind: "question"; request: QuestionRequest };

/** Returns whether the question belongs to another task. */
export const isForOtherTask = ({ task }: QuestionCard, id: string) => task !== undefined && task !== id;

/** Returns the request to show now and the number of further requests. Questions of other tasks come last. */
export function pickFirstRequest(
  taskId: string,
  permissions: readonly PermissionRequest[],
  cards: readonly QuestionCard[],
  questions: readonly QuestionRequest[],
): { first: OpenRequest | null; more: number } {
  const own = cards.find((card) => !isForOtherTask(card, taskId));
  const first: OpenRequest | null = permissions[0]
    ? { kind: "permission", request: permissions[0] }
    : own
      ? { kind: "server", card: own }
      : questions[0]
        ? { kind: "question", request: questions[0] }
        : cards[0]
          ? { kind: "server", card: cards[0] }
          : null;
  return { first, more: Math.max(0, permissions.length + cards.length + questions.length - 1) };
}

/** Returns the card that the main process added to the request. */
export const permissionCardOf = ({ metadata }: PermissionRequest): PermissionCard =>
  (metadata?.card as PermissionCard | undefined) ?? { title: "Velmo wants to go on" };

/** Answers a request with one label for one question. All other questions get no answer. */
export const singleChoiceAnswers = ({ questions }: QuestionRequest, question: number, label: string): string[][] =>
  questions.map((_, index) => (index === question ? [label] : []));

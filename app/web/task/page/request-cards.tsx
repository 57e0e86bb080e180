/*
 * Shows the cards on which a person answers an open request: a permission, a question of the
 * shell, or questions of the agent. Each card turns a click into one callback to its parent and
 * sets `answering` while the reply is on its way. A failed reply unlocks the card for another try,
 * while after a successful one it stays locked until the parent takes it away. Only the agent's
 * questions keep a draft, which is saved on each change and read again when the card mounts.
 */
import { Link } from "@tanstack/react-router";
import { useState } from "react";
import type { QuestionCard as AskedByShell } from "../../../bridge/records.ts";
import { localTaskTitle } from "../../../common/local-task-title.ts";
import { MarkdownText, markdownContent } from "../../chat/markdown/markdown-text.tsx";
import type { PermissionReply, PermissionRequest, QuestionRequest } from "../../engine/engine-records.ts";
import { useLocalTaskList } from "../../engine/task-list.ts";
import { confirmPasswordInMessage } from "../../foundation/secrets/password-in-message.ts";
import { guardPrivateKey } from "../../foundation/secrets/private-key-guard.ts";
import { Pill, QuestionCard, TextInput } from "../../ui/index.ts";
import { permissionCardOf, singleChoiceAnswers } from "./requests.ts";
import { type PartialAnswer, readPartialAnswer, savePartialAnswer } from "./task-view-state.ts";

type PermissionCardProps = {
  request: PermissionRequest;
  /** Rejects if the reply didn't reach the engine. */
  onReply: (reply: PermissionReply) => Promise<unknown>;
};

export function PermissionCard({ request, onReply }: PermissionCardProps) {
  const [answering, setAnswering] = useState(false);
  // Takes `always` and `run` out, so that the spread below passes neither of them on to
  // `QuestionCard`. `always` decides whether there is an "Always allow" button.
  const { always, run: _, ...view } = permissionCardOf(request);
  // Returns a click handler, so `answer("once")` in the button list sends nothing yet.
  const answer = (reply: PermissionReply) => () => {
    setAnswering(true);
    // On success, the engine removes the request and this card with it.
    onReply(reply).catch(() => setAnswering(false));
  };
  return (
    <QuestionCard
      {...view}
      covers={always}
      eachTime={!always}
      answering={answering}
      buttons={[
        { label: "Deny", says: "no", onPress: answer("reject") },
        ...(always ? [{ label: "Always allow", says: "more" as const, onPress: answer("always") }] : []),
        { label: "Allow once", says: "yes", onPress: answer("once") },
      ]}
    />
  );
}

type ServerQuestionCardProps = {
  card: AskedByShell;
  /** The question belongs to another task. */
  isOthers: boolean;
  /** Resolves with false if the question was no longer open. */
  onAnswer: (button: number, checked: boolean) => Promise<boolean>;
};

/**
 * Values of `view.about` that set `eachTime` if the card has more than one button. The set is
 * typed `unknown` so that `has` also accepts undefined, for a card without a view.
 */
const ASKED_EACH_TIME = new Set<unknown>(["command", "server file", "deploy"]);

function OtherTask({ id }: { id: string }) {
  // The title is undefined if the list doesn't hold the task. The link then says "another task"
  // and still leads there by id.
  const title = useLocalTaskList().find((task) => task.id === id)?.title;
  return (
    <>
      For{" "}
      <Link to="/local/$id" params={{ id }} className="underline underline-offset-3">
        {title ? `the task “${localTaskTitle(title)}”` : "another task"}
      </Link>
    </>
  );
}

/** A question of the shell, such as about a server, a build or the browser. */
export function ServerQuestionCard({ card, isOthers, onAnswer }: ServerQuestionCardProps) {
  // The card's value is only the start. A later change of the prop doesn't overwrite the person's
  // choice while the card is mounted.
  const [checked, setChecked] = useState(card.checkboxChecked);
  const [answering, setAnswering] = useState(false);
  // The first button that isn't the cancel button is the "yes". With three buttons and `cancelId`
  // 2, button 0 says "yes", 1 says "more" and 2 says "no". If there is only a cancel button, this
  // is -1 and no button says "yes".
  const yes = card.buttons.findIndex((_, index) => index !== card.cancelId);
  const answer = (button: number) => {
    setAnswering(true);
    // Only true keeps the card locked. False and a rejection both unlock it.
    onAnswer(button, checked).then(
      (taken) => !taken && setAnswering(false),
      () => setAnswering(false),
    );
  };
  // The order of the props matters: `view` can replace `agreed`, but the props after it, such as
  // the title, win over the view.
  return (
    <QuestionCard
      agreed={card.detail ? [{ kind: "words", text: card.detail }] : []}
      {...card.view}
      title={card.message}
      forWhat={isOthers && card.task && <OtherTask id={card.task} />}
      answering={answering}
      eachTime={card.buttons.length > 1 && ASKED_EACH_TIME.has(card.view?.about)}
      tick={card.checkboxLabel ? { label: card.checkboxLabel, checked, onChange: setChecked } : null}
      buttons={card.buttons.map((label, index) => ({
        label,
        says: index === yes ? "yes" : index === card.cancelId ? "no" : "more",
        // The answer is the button's position in `card.buttons`, so the buttons must not be
        // filtered or sorted here.
        onPress: () => answer(index),
      }))}
    />
  );
}

type EngineQuestionCardProps = {
  request: QuestionRequest;
  /** Rejects if the answers didn't reach the engine. */
  onAnswer: (answers: string[][]) => Promise<unknown>;
  onDismiss: () => void;
};

/** Longer questions are shown as text below the heading. */
const isHeading = (question: string) => question.length <= 120 && !question.includes("\n");

/** Questions of the agent to the person. */
export function EngineQuestionCard({ request, onAnswer, onDismiss }: EngineQuestionCardProps) {
  // Without the trim, a line break at the end would make `isHeading` treat a short question as a
  // long one.
  const questions = request.questions.map((asked) => ({ ...asked, question: asked.question.trim() }));
  // `chosen` and `typed` have one entry per question, at the same index. A question without an
  // answer has an empty list and an empty string, never a gap.
  const [half, setHalf] = useState<PartialAnswer>(
    () => readPartialAnswer(request) ?? { chosen: questions.map(() => []), typed: questions.map(() => "") },
  );
  const { chosen, typed } = half;
  // Writes the same value to the state and to the saved draft, so that the answers survive when
  // the card is unmounted.
  const change = (next: Partial<PartialAnswer>) => {
    setHalf({ ...half, ...next });
    savePartialAnswer(request, { ...half, ...next });
  };
  const [answering, setAnswering] = useState(false);
  // Typed text wins over chosen options: chosen ["A"] and typed " b " give ["b"]. The choice stays
  // in `chosen` and counts again once the text is deleted.
  const answers = questions.map((_, index) => {
    const own = typed[index]!.trim();
    return own ? [own] : [...chosen[index]!];
  });
  // The draft is deleted only after the answers arrived. After a failure it stays, and the person
  // can send again.
  const send = (list: string[][]) => {
    setAnswering(true);
    onAnswer(list).then(
      () => savePartialAnswer(request, null),
      () => setAnswering(false),
    );
  };
  /**
   * Returns the answers without private keys. Typed answers get the same checks as messages, because they also go to the AI provider and stay
   * in the chat. Returns null if they must not be sent.
   */
  async function checkedAnswers(): Promise<string[][] | null> {
    // Gets one entry per question, even for blank text, so that its indexes match those of
    // `answers`.
    const own: string[] = [];
    for (const text of typed) {
      const guarded = await guardPrivateKey(text.trim());
      if (!guarded.ok) {
        window.alert(guarded.error);
        return null;
      }
      own.push(guarded.text);
    }
    // Joined into one text, so that the person is asked at most once for all typed answers.
    if (!confirmPasswordInMessage(own.join("\n"))) return null;
    // Uses the text that the guard returned. A question with blank text keeps its chosen labels.
    return answers.map((answer, index) => (own[index] ? [own[index]] : answer));
  }
  async function sendAll() {
    // Locks the card before the checks, because they are asynchronous and the answers could
    // otherwise change meanwhile.
    setAnswering(true);
    // A check that throws counts like a refusal: nothing is sent and the card unlocks.
    const checked = await checkedAnswers().catch(() => null);
    if (checked) send(checked);
    else setAnswering(false);
  }
  // Returns a new list, because React state must not be changed in place. The comma in `<Item,>`
  // keeps TSX from reading it as a tag.
  const set = <Item,>(list: readonly Item[], at: number, item: Item) => list.map((old, index) => (index === at ? item : old));

  function choose(index: number, label: string) {
    const { multiple } = questions[index]!;
    // With a single question and a single choice, the click is the answer. It is sent at once,
    // without a draft, and needs no check because the label wasn't typed.
    if (questions.length === 1 && !multiple) return send(singleChoiceAnswers(request, index, label));
    const before = chosen[index]!;
    // A single choice replaces the earlier one. A multiple choice toggles: with ["a", "b"], a
    // click on "a" leaves ["b"], and another click gives ["b", "a"].
    const after = !multiple ? [label] : before.includes(label) ? before.filter((item) => item !== label) : [...before, label];
    change({ chosen: set(chosen, index, after) });
  }
  const answered = answers.filter((answer) => answer.length > 0).length;
  const ready = answered === questions.length;
  // The text of the question if there is just one. A short one becomes the card's title, and its
  // legend is then kept for screen readers only, so that it isn't shown twice.
  const only = questions.length === 1 ? questions[0]!.question : null;
  const title = only === null ? "Velmo has a few questions" : isHeading(only) ? only : "Velmo has a question";
  return (
    <QuestionCard
      title={title}
      progress={only === null ? `${answered} of ${questions.length} answered` : null}
      answering={answering}
      buttons={[
        {
          label: "Skip",
          says: "no",
          // Skipping also deletes the draft, so the answers don't come back.
          onPress: () => {
            savePartialAnswer(request, null);
            onDismiss();
          },
        },
        { label: "Answer", says: "yes", disabled: !ready, onPress: () => void sendAll() },
      ]}
    >
      {questions.map(({ question, options = [], multiple, custom }, index) => (
        <fieldset key={index} className="grid min-w-0 gap-1.5" disabled={answering}>
          <legend className={question === title ? "sr-only" : `mb-1.5 ${isHeading(question) ? "font-medium" : ""} wrap-anywhere`}>
            {isHeading(question) ? (
              question
            ) : (
              <div className={markdownContent}>
                <MarkdownText text={question} breaks />
              </div>
            )}
          </legend>
          {multiple && <p className="-mt-1 text-small text-ink-soft">Choose as many as you like.</p>}
          {options.map(({ label, description, recommended }) => {
            // Follows the same rule as `answers`: while there is typed text, no option looks
            // pressed.
            const isChosen = !typed[index]!.trim() && chosen[index]!.includes(label);
            return (
              <button
                key={label}
                type="button"
                title={description}
                aria-pressed={isChosen}
                onClick={() => choose(index, label)}
                className="flex items-center gap-2 rounded-control border border-line-strong px-3 py-2 text-left hover:bg-tint disabled:opacity-60 aria-pressed:border-ink aria-pressed:bg-tint"
              >
                <span className="min-w-0 flex-1">
                  {label}
                  {description && <span className="block text-small text-ink-soft">{description}</span>}
                </span>
                {recommended && <Pill tone="outline">Recommended</Pill>}
              </button>
            );
          })}
          {custom !== false && (
            <TextInput
              aria-label={isHeading(question) ? `Your own answer: ${question}` : "Your own answer"}
              placeholder="Other — type your own answer…"
              value={typed[index]}
              onChange={(event) => change({ typed: set(typed, index, event.target.value) })}
              onKeyDown={(event) => {
                // Enter bypasses the disabled "Answer" button, so `ready` is checked here too. A
                // key that is held down sends only once.
                if (event.key === "Enter" && !event.repeat && ready) void sendAll();
              }}
            />
          )}
        </fieldset>
      ))}
    </QuestionCard>
  );
}

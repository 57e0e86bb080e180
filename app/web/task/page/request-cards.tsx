import { type ReactNode, useEffect, useId, useState } from "react";
import type { PermissionCard as Card, QuestionCard } from "../../../bridge/records.ts";
import type { PermissionReply, PermissionRequest, QuestionRequest } from "../../engine/engine-records.ts";
import { Button, Checkbox, Pill, TextInput } from "../../ui/index.ts";
import { type HalfAnswer, halfAnswerTo, leaveHalfAnswer } from "./left-behind.ts";
import { PREVIEW_RUN_PERMISSION, singleChoiceAnswers } from "./requests.ts";

/** A card often takes the place of another: the second half of a double click must not answer it. */
const SETTLE_MS = 300;
function useSettled(): boolean {
  const [settled, setSettled] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(true), SETTLE_MS);
    return () => clearTimeout(timer);
  }, []);
  return settled;
}

/** What waits for the person. Give it the request's id as key: nothing pressed on one card holds for the next. */
function RequestCard({ title, actions, children }: { title: string; actions: ReactNode; children?: ReactNode }) {
  const id = useId();
  return (
    <section
      aria-labelledby={id}
      className="ui-card grid grid-cols-[minmax(0,1fr)] animate-[ui-arrive_var(--calm)] gap-3 border-line-strong p-4"
    >
      <h3 id={id} className="[overflow-wrap:anywhere]">
        {title}
      </h3>
      {children}
      <div className="flex flex-wrap justify-end gap-2">{actions}</div>
    </section>
  );
}

/** What exactly is asked about, to the letter. */
function Exactly({ children }: { children: string }) {
  return (
    <pre className="max-h-40 overflow-auto rounded-control bg-sunken px-3 py-2 text-small leading-[1.35rem] whitespace-pre-wrap [overflow-wrap:anywhere]">
      {children}
    </pre>
  );
}

type PermissionCardProps = {
  request: PermissionRequest;
  /** For a run of the task's own project: the commands that it would run. */
  runs?: readonly string[] | null;
  /** For a run elsewhere: the folder. Nothing is known of what would run there, so it can't be allowed for good. */
  elsewhere?: string | null;
  /** Rejects when the answer didn't arrive. */
  onReply: (reply: PermissionReply) => Promise<unknown>;
};

export function PermissionCard({ request, runs, elsewhere, onReply }: PermissionCardProps) {
  const [answering, setAnswering] = useState(false);
  const settled = useSettled();
  const isRun = request.permission === PREVIEW_RUN_PERMISSION;
  const card = request.metadata?.card as Card | undefined;
  const title = !isRun
    ? (card?.title ?? "Velmo wants to go on")
    : runs?.length
      ? "Velmo wants to run this project"
      : "Velmo wants to show this project in the preview";
  const about = isRun ? (elsewhere ? [elsewhere] : (runs ?? [])) : (card?.about ?? []);
  const reply = (answer: PermissionReply) => {
    setAnswering(true);
    // The engine takes the request away when it has the answer.
    onReply(answer).catch(() => setAnswering(false));
  };
  const disabled = answering || !settled;
  return (
    <RequestCard
      title={title}
      actions={
        <>
          <Button disabled={disabled} onClick={() => reply("reject")}>
            Deny
          </Button>
          {(isRun ? runs : card?.always) && (
            <Button disabled={disabled} onClick={() => reply("always")}>
              Always allow
            </Button>
          )}
          <Button variant="primary" disabled={disabled} onClick={() => reply("once")}>
            Allow once
          </Button>
        </>
      }
    >
      {about.length > 0 && <Exactly>{about.join("\n")}</Exactly>}
      {!isRun && card?.note && <Exactly>{card.note}</Exactly>}
      {!isRun && card?.warning && <p className="text-small text-warn wrap-anywhere">{card.warning}</p>}
      {!isRun && card?.always && <p className="text-small text-ink-soft">{card.always}</p>}
      {isRun && elsewhere && (
        <p className="text-small text-ink-soft">
          This folder is not the task’s own. Showing its project may install and start programs there.
        </p>
      )}
    </RequestCard>
  );
}

type ServerQuestionCardProps = {
  card: QuestionCard;
  /** Gives whether the answer was taken. */
  onAnswer: (button: number, checked: boolean) => Promise<boolean>;
};

/** A question of the shell: about a server, a build, the browser. */
export function ServerQuestionCard({ card, onAnswer }: ServerQuestionCardProps) {
  const [checked, setChecked] = useState(card.checkboxChecked);
  const [answering, setAnswering] = useState(false);
  const disabled = !useSettled() || answering;
  const primary = card.buttons.findIndex((_, index) => index !== card.cancelId);
  const answer = (button: number) => {
    setAnswering(true);
    onAnswer(button, checked).then(
      (taken) => !taken && setAnswering(false),
      () => setAnswering(false),
    );
  };
  return (
    <RequestCard
      title={card.message}
      actions={card.buttons.map((label, index) => (
        <Button
          key={index}
          variant={index === primary ? "primary" : "secondary"}
          disabled={disabled}
          className="h-auto min-h-8 max-w-full whitespace-normal"
          onClick={() => answer(index)}
        >
          {label}
        </Button>
      ))}
    >
      {card.detail && <Exactly>{card.detail}</Exactly>}
      {card.checkboxLabel && (
        <Checkbox label={card.checkboxLabel} checked={checked} disabled={answering} onCheckedChange={setChecked} />
      )}
    </RequestCard>
  );
}

type EngineQuestionCardProps = {
  request: QuestionRequest;
  /** Rejects when the answers didn't arrive. */
  onAnswer: (answers: string[][]) => Promise<unknown>;
  onDismiss: () => void;
};

/** What the agent wants to know before it goes on. */
export function EngineQuestionCard({ request, onAnswer, onDismiss }: EngineQuestionCardProps) {
  const { questions } = request;
  const [half, setHalf] = useState<HalfAnswer>(
    () => halfAnswerTo(request) ?? { chosen: questions.map(() => []), typed: questions.map(() => "") },
  );
  const { chosen, typed } = half;
  const change = (next: Partial<HalfAnswer>) => {
    setHalf({ ...half, ...next });
    leaveHalfAnswer(request, { ...half, ...next });
  };
  const [answering, setAnswering] = useState(false);
  const disabled = !useSettled() || answering;
  const answers = questions.map((_, index) => {
    const own = typed[index]!.trim();
    return own ? [own] : [...chosen[index]!];
  });
  const send = (list: string[][]) => {
    setAnswering(true);
    onAnswer(list).then(
      () => leaveHalfAnswer(request, null),
      () => setAnswering(false),
    );
  };
  const set = <Item,>(list: readonly Item[], at: number, item: Item) => list.map((old, index) => (index === at ? item : old));

  function choose(index: number, label: string) {
    const { multiple } = questions[index]!;
    if (questions.length === 1 && !multiple) return send(singleChoiceAnswers(request, index, label));
    const before = chosen[index]!;
    const after = !multiple ? [label] : before.includes(label) ? before.filter((item) => item !== label) : [...before, label];
    change({ chosen: set(chosen, index, after) });
  }
  const ready = answers.every((answer) => answer.length > 0);
  return (
    <RequestCard
      title={questions.length === 1 ? questions[0]!.question : "Velmo has a few questions"}
      actions={
        <>
          <Button
            disabled={answering}
            onClick={() => {
              leaveHalfAnswer(request, null);
              onDismiss();
            }}
          >
            Skip
          </Button>
          <Button variant="primary" disabled={disabled || !ready} onClick={() => send(answers)}>
            Answer
          </Button>
        </>
      }
    >
      {questions.map(({ question, options = [], multiple, custom }, index) => (
        <fieldset key={index} className="grid min-w-0 gap-1.5" disabled={disabled}>
          <legend className={questions.length === 1 ? "sr-only" : "mb-1.5 font-medium [overflow-wrap:anywhere]"}>
            {question}
          </legend>
          {multiple && <p className="-mt-1 text-small text-ink-soft">Choose as many as you like.</p>}
          {options.map(({ label, description, recommended }) => {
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
              aria-label={`Your own answer: ${question}`}
              placeholder="Other — type your own answer…"
              value={typed[index]}
              onChange={(event) => change({ typed: set(typed, index, event.target.value) })}
              onKeyDown={(event) => {
                if (event.key === "Enter" && !event.nativeEvent.isComposing && ready) send(answers);
              }}
            />
          )}
        </fieldset>
      ))}
    </RequestCard>
  );
}

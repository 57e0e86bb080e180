/*
 * Asks whether an answer was helpful and reports the rating. The outer component decides when to
 * ask: once the chat is idle it looks at the key of the last answer and remembers the key it asks
 * about. The inner component then takes the person from a rating through an optional comment to a
 * short thanks, after which `onDone` clears the remembered key. Sending and dismissing both call
 * `endFeedback`, which marks the answer as handled.
 */
import { type FormEvent, useEffect, useRef, useState } from "react";
import { type StudioAnalytics, useStudioAnalytics } from "../foundation/studio-analytics.ts";
import { addToast, Button, IconButton, TextArea, ThumbsDown, ThumbsUp, X } from "../ui/index.ts";
import { endFeedback, shouldAskForFeedback } from "./answer-feedback.ts";

const THANKS_MS = 2_500;
const MAX_SAID = 1_000;
const RATINGS = [
  { rating: "helpful", label: "Yes", Sign: ThumbsUp, question: "What worked well? (optional)" },
  { rating: "not_helpful", label: "No", Sign: ThumbsDown, question: "What went wrong? (optional)" },
] as const;

type Given = {
  chatId: number;
  working: boolean;
  /** The last answer in the chat. `model` is the id of its author. */
  answer: { sequence: number; model: string } | null;
};

/** Occasionally asks for feedback on a new answer. Shown only if the server collects analytics. */
export function AnswerFeedback({ chatId, working, answer }: Given) {
  const analytics = useStudioAnalytics();
  const [asked, setAsked] = useState<string | null>(null);
  // Identifies an answer across chats, such as "7:12" for sequence 12 in chat 7. Null while there
  // is no answer.
  const key = answer && `${chatId}:${answer.sequence}`;
  /**
   * Answers that were loaded with the chat don't trigger a prompt. Compares keys instead of watching `working`, because a quick answer can
   * arrive without `working` ever being true.
   */
  const known = useRef(key);
  useEffect(() => {
    // While the agent is working the key isn't recorded yet, so an unfinished answer isn't used up
    // early. The effect runs again when `working` turns false and considers it then.
    if (working || key === known.current) return;
    // Recorded whatever the decision below is, so that `shouldAskForFeedback`, which counts
    // answers, isn't asked about the same one on the next run.
    known.current = key;
    if (key && analytics && shouldAskForFeedback(key)) setAsked(key);
  }, [working, key]);
  // Comparing with the current key hides the prompt as soon as a newer answer arrives, although
  // `asked` still holds the old key. The `key` on the prompt gives each answer its own instance,
  // so a rating or comment doesn't carry over.
  if (!analytics || !answer || working || asked === null || asked !== key) return null;
  return <AnswerFeedbackPrompt key={key} answer={key} model={answer.model} analytics={analytics} onDone={() => setAsked(null)} />;
}

type PromptProps = { answer: string; model: string; analytics: StudioAnalytics; onDone: () => void };
function AnswerFeedbackPrompt({ answer, model, analytics, onDone }: PromptProps) {
  const [chosen, choose] = useState<(typeof RATINGS)[number] | null>(null);
  const [comment, setComment] = useState("");
  const [state, setState] = useState<"open" | "sending" | "thanked">("open");
  useEffect(() => {
    if (state !== "thanked") return;
    // The cleanup cancels the timer if the prompt disappears earlier. Otherwise a late `onDone`
    // could clear the prompt of a newer answer.
    const timer = setTimeout(onDone, THANKS_MS);
    return () => clearTimeout(timer);
  }, [state]);
  // Uses `words` only to tell whether a comment was written: both spaces alone and the "" from
  // "Skip comment" give `has_comment: false`. A rating has been chosen by then, because both
  // callers are inside the form that appears after a choice.
  async function send(words: string) {
    setState("sending");
    try {
      // Without the comment: the privacy policy promises that the analytics service receives no chat content.
      await analytics.capture("answer_feedback", { rating: chosen?.rating, model, has_comment: words.trim() !== "" });
      // Reached only if the capture succeeded. After a failure the answer isn't marked, and the
      // form opens again with its rating and comment intact.
      endFeedback(answer);
      setState("thanked");
    } catch (error) {
      console.warn("Feedback could not be sent:", error);
      addToast({ title: "Your feedback could not be sent. Try again.", variant: "error" });
      setState("open");
    }
  }
  if (state === "thanked") {
    return (
      <p role="status" className="text-small text-ink-soft">
        Thanks for the feedback.
      </p>
    );
  }
  return (
    <section aria-label="Answer feedback" className="grid max-w-110 gap-2 text-small text-ink-soft">
      <div className="flex items-center gap-1">
        <span className="pr-1">Was this answer helpful?</span>
        {RATINGS.map((choice) => (
          <Button
            key={choice.rating}
            size="small"
            variant="quiet"
            className="aria-pressed:bg-tint [&[aria-pressed=true]_svg]:fill-current"
            aria-pressed={chosen === choice}
            onClick={() => choose(choice)}
          >
            <choice.Sign />
            {choice.label}
          </Button>
        ))}
        <IconButton
          label="Dismiss feedback"
          size="small"
          onClick={() => {
            // Dismissing marks the answer as handled as well, but closes the prompt at once,
            // without a report or thanks.
            endFeedback(answer);
            onDone();
          }}
        >
          <X />
        </IconButton>
      </div>
      {chosen && (
        <form
          className="grid gap-2"
          onSubmit={(event: FormEvent) => {
            // Without this the browser would submit the form itself and reload the page.
            event.preventDefault();
            void send(comment);
          }}
        >
          <TextArea
            autoFocus
            rows={2}
            aria-label="Feedback comment (optional)"
            placeholder={chosen.question}
            maxLength={MAX_SAID}
            value={comment}
            onChange={(event) => setComment(event.target.value)}
          />
          <span className="flex justify-end gap-2">
            <Button size="small" variant="quiet" disabled={state === "sending"} onClick={() => void send("")}>
              Skip comment
            </Button>
            <Button size="small" type="submit" busy={state === "sending"}>
              Send
            </Button>
          </span>
        </form>
      )}
    </section>
  );
}

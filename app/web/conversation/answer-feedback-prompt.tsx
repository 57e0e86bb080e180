import { useEffect, useRef, useState } from "react";
import { type StudioAnalytics, useStudioAnalytics } from "../foundation/studio-analytics.ts";
import { addToast, Button, IconButton, ThumbsDown, ThumbsUp, X } from "../ui/index.ts";
import { endFeedback, shouldAskForFeedback } from "./answer-feedback.ts";

const THANKS_MS = 2_500;
const RATINGS = [
  { rating: "helpful", label: "Yes", Sign: ThumbsUp },
  { rating: "not_helpful", label: "No", Sign: ThumbsDown },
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
  const key = answer && `${chatId}:${answer.sequence}`;
  /**
   * Answers that were loaded with the chat don't trigger a prompt. Compares keys instead of watching `working`, because a quick answer can
   * arrive without `working` ever being true.
   */
  const known = useRef(key);
  useEffect(() => {
    if (working || key === known.current) return;
    known.current = key;
    if (key && analytics && shouldAskForFeedback(key)) setAsked(key);
  }, [working, key]);
  if (!analytics || !answer || working || asked === null || asked !== key) return null;
  return <AnswerFeedbackPrompt key={key} answer={key} model={answer.model} analytics={analytics} onDone={() => setAsked(null)} />;
}

type PromptProps = { answer: string; model: string; analytics: StudioAnalytics; onDone: () => void };
function AnswerFeedbackPrompt({ answer, model, analytics, onDone }: PromptProps) {
  const [state, setState] = useState<"open" | "sending" | "thanked">("open");
  useEffect(() => {
    if (state !== "thanked") return;
    const timer = setTimeout(onDone, THANKS_MS);
    return () => clearTimeout(timer);
  }, [state]);
  async function send(rating: string) {
    setState("sending");
    try {
      // No comment is asked for: the privacy policy promises that the analytics service receives no chat content.
      await analytics.capture("answer_feedback", { rating, model });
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
    <section aria-label="Answer feedback" className="flex items-center gap-1 text-small text-ink-soft">
      <span className="pr-1">Was this answer helpful?</span>
      {RATINGS.map(({ rating, label, Sign }) => (
        <Button key={rating} size="small" variant="quiet" disabled={state === "sending"} onClick={() => void send(rating)}>
          <Sign />
          {label}
        </Button>
      ))}
      <IconButton
        label="Dismiss feedback"
        size="small"
        onClick={() => {
          endFeedback(answer);
          onDone();
        }}
      >
        <X />
      </IconButton>
    </section>
  );
}

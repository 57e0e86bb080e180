/** What a task hears that goes on after its request broke off. */
export const RESUME_PROMPT = "Continue the previous request from where you stopped; do not redo finished steps.";
/** The same when it goes on by itself: the task's page doesn't take these words for the person's. */
export const RESUME_AFTER_OUTAGE_PROMPT = `The network connection dropped and is back now. ${RESUME_PROMPT}`;

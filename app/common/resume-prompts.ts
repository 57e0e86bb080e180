/** Prompt that resumes a task after its request was interrupted. */
export const RESUME_PROMPT = "Continue the previous request from where you stopped; do not redo finished steps.";
/** Prompt for an automatic resume. The task's page doesn't show it as a message of the person. */
export const RESUME_AFTER_OUTAGE_PROMPT = `The network connection dropped and is back now. ${RESUME_PROMPT}`;

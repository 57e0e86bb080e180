import { friendlyErrorMessage } from "../foundation/errors.ts";
import { addToast } from "../ui/index.ts";

/** Tells the person that something they asked for did not work: `title` says what, such as "Could not send". */
export function showError(title: string, error: unknown): void {
  console.error(title, error);
  addToast({ title, description: friendlyErrorMessage(error, "Try again in a moment."), variant: "error" });
}

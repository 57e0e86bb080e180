import { friendlyErrorMessage } from "../foundation/errors.ts";
import { addToast } from "../ui/index.ts";

/** Shows and logs an error of an action that the person started. `title` says what failed, such as "Could not send". */
export function showError(title: string, error: unknown): void {
  console.error(title, error);
  addToast({ title, description: friendlyErrorMessage(error, "Try again in a moment."), variant: "error" });
}

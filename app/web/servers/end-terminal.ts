import { askToConfirm, type ConfirmRequest } from "../foundation/dialogs.tsx";
import type { Remote } from "../foundation/remote-bridge.ts";
import { openTerminals } from "./open-terminals.ts";

/** Whether the terminal may be closed. Asks the person first if a program is running in it, or if that can't be determined. */
export async function confirmEndTerminal(remote: Remote, server: string, request: ConfirmRequest): Promise<boolean> {
  const busy = await openTerminals(remote)
    .isBusy(server)
    .catch(() => true);
  return !busy || askToConfirm(request);
}

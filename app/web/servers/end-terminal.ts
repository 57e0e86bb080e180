import { askToConfirm, type ConfirmRequest } from "../foundation/dialogs.tsx";
import type { Remote } from "../foundation/remote-bridge.ts";
import { openTerminals } from "./open-terminals.ts";

/** Whether a server's terminal may end. The person is asked while something runs in it, also when that can't be told. */
export async function mayEndTerminal(remote: Remote, server: string, request: ConfirmRequest): Promise<boolean> {
  const busy = await openTerminals(remote)
    .isBusy(server)
    .catch(() => true);
  return !busy || askToConfirm(request);
}

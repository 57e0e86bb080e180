import { useCallback, useState } from "react";
import type { AdminSettings } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { type AdminStub, useAdminApi } from "../foundation/session/admin-api.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { addToast } from "../ui/index.ts";

const settingsOf = defineQuery((admin: AdminStub): PromiseLike<AdminSettings> => admin.getSettings(), {
  what: "admin settings",
  freshFor: 0,
});

/**
 * The administration stub of the current session, and the settings. After a reconnect the stub is replaced, while the settings on screen
 * and unsaved text stay.
 */
export function useAdmin() {
  const { authenticatedApi: api, isAdmin } = useAuthenticatedApi();
  const { admin, failed: unopened } = useAdminApi(isAdmin ? api : null);
  const { value: settings, failed: unread } = useQuery(settingsOf, admin);
  const failed = unopened || admin === null || (unread && !settings);
  const reload = useCallback(async () => {
    if (admin) await settingsOf.load(admin, []);
  }, [admin]);
  return { isAdmin, admin, settings, failed, reload };
}
/** Props of the tabs, once the settings are loaded. */
export type Admin = { admin: AdminStub; settings: AdminSettings; reload: () => Promise<void> };

/** Updates the cached settings after a save, without another request. */
export const updateCachedSettings = (change: (settings: AdminSettings) => AdminSettings) => settingsOf.update([], change);

/**
 * State of choices that are saved immediately. A new value is shown while it is being saved; if saving fails, the server's value is shown
 * again. `key` identifies the choice, which can't be changed while it is being saved.
 */
export function useChoices(reload: () => Promise<void>) {
  const [pending, setPending] = useState<ReadonlyMap<string, string | boolean>>(new Map());
  return {
    isBusy: (key: string) => pending.has(key),
    shown: <Choice extends string | boolean>(key: string, saved: Choice) => (pending.get(key) ?? saved) as Choice,
    async choose(
      key: string,
      choice: string | boolean,
      { send, keep, failure }: { send: () => PromiseLike<void>; keep: (now: AdminSettings) => AdminSettings; failure: string },
    ) {
      setPending((now) => new Map(now).set(key, choice));
      try {
        await send();
        updateCachedSettings(keep);
      } catch (error) {
        console.error(`${failure}:`, error);
        addToast({ title: failure, description: errorMessageOr(error, ""), variant: "error" });
        await reload();
      } finally {
        setPending((now) => new Map([...now].filter(([other]) => other !== key)));
      }
    },
  };
}

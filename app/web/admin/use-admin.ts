import type { RpcStub } from "capnweb";
import { useCallback, useEffect, useState } from "react";
import type { AdminApi, AdminSettings } from "../../../server-api/index.ts";
import { defineAnswer, useAnswer } from "../foundation/answers.ts";
import { errorMessageOr, isConnectionError } from "../foundation/errors.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { addToast } from "../ui/index.ts";

export type AdminStub = RpcStub<AdminApi>;

const settingsOf = defineAnswer((admin: AdminStub): PromiseLike<AdminSettings> => admin.getSettings(), {
  what: "admin settings",
  freshFor: 0,
});

/**
 * The administration object of the present session, and the settings that it gave. A reconnect brings another object; what the
 * page shows stays, and what was typed there.
 */
export function useAdmin() {
  const { authenticatedApi: api, isAdmin } = useAuthenticatedApi();
  // In a record, since a stub is callable and React would call it.
  const [opened, setOpened] = useState<{ admin: AdminStub | null }>({ admin: null });
  const [refused, setRefused] = useState(false);
  useEffect(() => {
    if (!isAdmin) return;
    let left = false;
    let admin: AdminStub | null = null;
    async function open() {
      const got = (await api.getAdminApi()) as AdminStub | null;
      if (left) return got?.[Symbol.dispose]();
      admin = got;
      setRefused(!got);
      if (got) setOpened({ admin: got });
    }
    open().catch((error) => {
      // The next session opens it anew.
      if (left || isConnectionError(error)) return;
      console.error("Failed to load admin settings:", error);
      setRefused(true);
    });
    return () => {
      left = true;
      admin?.[Symbol.dispose]();
    };
  }, [api, isAdmin]);

  const { admin } = opened;
  const { value: settings, failed: unread } = useAnswer(settingsOf, admin);
  const failed = refused || (unread && !settings);
  const reload = useCallback(async () => {
    if (admin) await settingsOf.load(admin, []);
  }, [admin]);
  return { isAdmin, admin, settings, failed, reload };
}
/** What a part of the page works with, once the settings are there. */
export type Admin = { admin: AdminStub; settings: AdminSettings; reload: () => Promise<void> };

/** Shows what the server has kept, without asking it again. */
export const keepSettings = (change: (settings: AdminSettings) => AdminSettings) => settingsOf.update([], change);

/**
 * Choices that take effect at once: each is shown as soon as it is made, and is what the server says again when it could not be
 * kept. `key` tells them apart; one that is on its way can't be changed.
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
        keepSettings(keep);
      } catch (error) {
        console.error(`${failure}:`, error);
        addToast({ title: errorMessageOr(error, failure), variant: "error" });
        await reload();
      } finally {
        setPending((now) => new Map([...now].filter(([other]) => other !== key)));
      }
    },
  };
}

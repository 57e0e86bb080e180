/** Opens pages in the side panel, without the agent: for short messages that only ask for a page, and for links in the chat. */
import { useCallback, useMemo, useRef, useState } from "react";
import { type EngineMessage, isVisibleText } from "../../engine/engine-records.ts";
import { defineSetting, oneOf } from "../../foundation/setting.ts";
import { getBrowserBridge, useMaybeWorkbench } from "../../studio/workbench/workbench.ts";
import { addToast } from "../../ui/index.ts";
import { useRemotePreviewState } from "../remote-preview.ts";
import type { FastOpenNote } from "./fast-open-note.tsx";
import { parseOpenIntent, routeLink } from "./open-intent.ts";
import { useSiteOffers } from "./use-site-offers.ts";

/** "off" sends every message to the agent. */
const fastOpen = defineSetting("velmo:fast-open", oneOf("on", "off"));
const MAX_NOTES = 10;

type Task = { id: string; busy: boolean; messages: readonly EngineMessage[] };

const tell = (error: string) => void addToast({ title: error, variant: "error" });

function latestReply(messages: readonly EngineMessage[]): string {
  const parts = messages.findLast(({ info }) => info.role === "assistant")?.parts ?? [];
  return parts
    .filter(isVisibleText)
    .map(({ text }) => text)
    .join("\n");
}

export function useFastOpen({ id, busy, messages }: Task) {
  const { all: offers, show } = useSiteOffers(id, busy, useRemotePreviewState()?.hostId ?? null);
  const workbench = useMaybeWorkbench();
  const [notes, setNotes] = useState<readonly FastOpenNote[]>([]);
  const latest = useRef({ offers, workbench, messages });
  latest.current = { offers, workbench, messages };
  /** Id of the turn below which the next note is shown. The transcript sets it to its last turn. */
  const lastTurn = useRef<string | null>(null);

  /** Returns true if the message only asked for a page and was handled here. Otherwise the message goes to the agent. */
  const tryFastOpen = useCallback(
    async (text: string): Promise<boolean> => {
      const { offers, workbench, messages } = latest.current;
      const intent = fastOpen.get() === "off" ? null : parseOpenIntent(text, offers, latestReply(messages));
      const asked = `“${text.trim()}”`;
      const note = (text: string, more: Pick<FastOpenNote, "offers"> = {}) => {
        const added = { id: performance.now(), after: lastTurn.current, text, ...more };
        setNotes((notes) => [...notes, added].slice(-MAX_NOTES));
        return true;
      };
      switch (intent?.kind) {
        case "site": {
          const shown = await show(intent.offer);
          if (shown.ok) return note(`${asked}: opened ${new URL(intent.offer.url).host} in the Preview.`);
          tell(shown.error);
          return false;
        }
        case "choose":
          return note(`${asked}: which site?`, { offers: intent.offers });
        case "url":
          if (!workbench || !getBrowserBridge()) return false;
          return note(
            (await workbench.openPage(intent.url))
              ? `${asked}: opened ${intent.label} in the browser panel. Sign in there once and you stay signed in.`
              : `${asked}: opened ${intent.label} in your own browser.`,
          );
        default:
          return false;
      }
    },
    [show],
  );

  /** Opens clicked links inside `transcript` in the side panel. Links without a route there keep their default behavior. */
  const routeLinksOf = useCallback(
    (transcript: HTMLElement) => {
      function follow(event: MouseEvent) {
        const { offers, workbench } = latest.current;
        if (event.button !== 0 || event.metaKey || event.ctrlKey || event.shiftKey || event.defaultPrevented) return;
        const link = event.target instanceof Element && transcript.contains(event.target) && event.target.closest("a[href]");
        const route = link && workbench && getBrowserBridge() ? routeLink(link.getAttribute("href") ?? "", offers) : null;
        if (!route) return;
        event.preventDefault();
        if (route.kind === "browser") void workbench?.openPage(route.url);
        else void show(route.offer, route.url).then((shown) => shown.ok || tell(shown.error));
      }
      // Listens on the document, so that handlers of the page run first and can call `preventDefault`.
      document.addEventListener("click", follow);
      return () => document.removeEventListener("click", follow);
    },
    [show],
  );
  return useMemo(() => ({ notes, show, lastTurn, tryFastOpen, routeLinksOf }), [notes, show, tryFastOpen, routeLinksOf]);
}

export type FastOpen = ReturnType<typeof useFastOpen>;

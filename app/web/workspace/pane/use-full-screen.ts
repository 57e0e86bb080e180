/*
 * Keeps a full-screen flag in step with the `#fullscreen` fragment of the URL. Entering pushes a
 * history entry and sets the flag by hand, because pushState and replaceState fire neither
 * hashchange nor popstate; Back and Forward reach the flag through those two events. The flag in
 * turn drives the hint, the Escape key and the return of focus.
 */
import { useRouter } from "@tanstack/react-router";
import { useCallback, useEffect, useRef, useState } from "react";
import { openWindow } from "../../foundation/desktop.ts";

const FRAGMENT = "#fullscreen";
const HINT_TIME = 4_000;

const isIn = () => window.location.hash === FRAGMENT;

/** Full-screen mode of the app. It is a history entry, so that Back leaves it. */
export function useFullScreen() {
  const { history } = useRouter();
  const [on, setOn] = useState(isIn);
  const [hint, setHint] = useState(false);
  const before = useRef<Element | null>(null);

  useEffect(() => {
    const follow = () => setOn(isIn());
    window.addEventListener("hashchange", follow);
    window.addEventListener("popstate", follow);
    return () => {
      window.removeEventListener("hashchange", follow);
      window.removeEventListener("popstate", follow);
    };
  }, []);
  useEffect(() => {
    if (!on) {
      // Gives focus back to the element that had it when `enter` ran. On a first render outside
      // full screen the ref is still null, so nothing happens.
      if (before.current instanceof HTMLElement) before.current.focus();
      before.current = null;
      return;
    }
    setHint(true);
    const timer = setTimeout(() => setHint(false), HINT_TIME);
    return () => clearTimeout(timer);
  }, [on]);

  const leave = useCallback(() => {
    const { pathname, search } = window.location;
    // Takes the fragment off the current entry instead of going back, so leaving also works when
    // the page was opened with the fragment and has no earlier entry.
    if (isIn()) window.history.replaceState(window.history.state, "", pathname + search);
    setOn(false);
  }, []);
  useEffect(() => {
    if (!on) return;
    const onKey = (event: KeyboardEvent) => event.key === "Escape" && leave();
    window.addEventListener("keydown", onKey);
    return () => window.removeEventListener("keydown", onKey);
  }, [on, leave]);

  return {
    on,
    hint,
    leave,
    enter() {
      before.current = document.activeElement;
      // Writes pending navigation first: the router may be about to change the app in the URL.
      history.flush();
      if (!isIn()) window.history.pushState(window.history.state, "", FRAGMENT);
      setOn(true);
    },
  };
}

/** Opens the app in full screen in a new window. */
export function openInNewWindow(workspaceId: string, chatId: number | null, appId: number) {
  const search = new URLSearchParams({ chat: String(chatId ?? "all"), w: String(appId) });
  openWindow(`/workspace/${encodeURIComponent(workspaceId)}?${search}${FRAGMENT}`);
}

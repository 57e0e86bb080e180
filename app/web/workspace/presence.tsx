/*
 * Shows who else has the workspace open, as a row of avatars with a full list behind it. A
 * Listener receives presence changes over RPC and hands its complete list to React state.
 * useOthers reduces that list to one entry per other person and holds on to those who left for a
 * short while, so that their avatar can animate out. PresenceStack draws the result, and useSlides
 * moves the avatars to their new places after a render.
 */
import { RpcStub, RpcTarget } from "capnweb";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { PresenceEntry } from "../../../server-api/index.ts";
import { pluralize } from "../../common/pluralize.ts";
import { useAvatarUrl } from "../foundation/avatars.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useSubscription } from "../foundation/subscriptions.ts";
import { shareRoleLabel } from "../sharing/access-roles.ts";
import { Avatar, Popover, Tooltip } from "../ui/index.ts";
import "./presence.css";

const MAX_PRESENCE_AVATARS = 3;
/** Delay in ms before a person is removed: time for the animation, and for coming back without being removed. */
const LEAVE_DELAY = 170;

class Listener extends RpcTarget {
  /**
   * Kept by entry key, not by person: someone with two entries stays present until both are
   * removed.
   */
  #entries = new Map<string, PresenceEntry>();
  #show: (entries: PresenceEntry[]) => void;
  constructor(show: (entries: PresenceEntry[]) => void) {
    super();
    this.#show = show;
  }
  init(everyone: PresenceEntry[]) {
    this.#entries = new Map(everyone.map((entry) => [entry.key, entry]));
    this.#tell();
  }
  add(entry: PresenceEntry) {
    this.#entries.set(entry.key, entry);
    this.#tell();
  }
  remove(key: string) {
    this.#entries.delete(key);
    this.#tell();
  }
  #tell() {
    // Passes a new array each time, because React skips a state update that gets the same
    // reference.
    this.#show([...this.#entries.values()]);
  }
}

/** Other people who have the workspace open. Each person is listed once, even with several windows. */
function useOthers(overseer: WorkspaceStub): { entry: PresenceEntry; leaving: boolean }[] {
  const { currentUser } = useAuthenticatedApi();
  const [everyone, setEveryone] = useState<PresenceEntry[]>([]);
  const [shown, setShown] = useState<PresenceEntry[]>([]);
  const timers = useRef(new Map<string, ReturnType<typeof setTimeout>>());
  useSubscription(
    overseer,
    (workspace) => {
      const listener = new RpcStub(new Listener(setEveryone));
      return { listener, subscription: workspace.subscribeToPresence(listener as never) };
    },
    "presence",
  );

  // Stays empty until the current user is known, so that people don't see themselves among the
  // others. If a user has several entries, the first one counts.
  const others = new Map<string, PresenceEntry>();
  for (const entry of everyone) {
    if (currentUser && entry.user.id !== currentUser.id && !others.has(entry.user.id)) others.set(entry.user.id, entry);
  }
  const latest = useRef(others);
  latest.current = others;
  // The map is new on each render, so effects can't depend on it. They depend on this text and
  // read the map through the ref; a second window of someone already listed leaves the text
  // unchanged.
  const signature = [...others.values()].map(({ user, role }) => `${user.id}/${user.name}/${role}`).join("\n");
  useEffect(() => {
    const present = latest.current;
    setShown((before) => {
      const known = new Set(before.map(({ user }) => user.id));
      // People already shown keep their place and get fresh data, or keep their last entry if they
      // have left. Newcomers go to the end.
      return [
        ...before.map((entry) => present.get(entry.user.id) ?? entry),
        ...[...present.values()].filter(({ user }) => !known.has(user.id)),
      ];
    });
    // Someone who came back within the delay keeps the avatar, because the pending removal is
    // called off.
    for (const [id, timer] of timers.current) {
      if (!present.has(id)) continue;
      clearTimeout(timer);
      timers.current.delete(id);
    }
  }, [signature]);
  useEffect(() => {
    for (const { user } of shown) {
      // A person whose timer is running is skipped. A second timer would take the first one's
      // place in the map, and the first could no longer be cancelled.
      if (latest.current.has(user.id) || timers.current.has(user.id)) continue;
      timers.current.set(
        user.id,
        setTimeout(() => {
          timers.current.delete(user.id);
          setShown((before) => before.filter((entry) => entry.user.id !== user.id));
        }, LEAVE_DELAY),
      );
    }
  }, [shown, signature]);
  // Stops pending removals when the component goes.
  useEffect(() => {
    const pending = timers.current;
    return () => {
      for (const timer of pending.values()) clearTimeout(timer);
      pending.clear();
    };
  }, []);
  // `leaving` is worked out during render, so the leave animation starts with the same render that
  // learns of the departure, while `shown` still holds the person.
  return shown.map((entry) => ({ entry, leaving: !others.has(entry.user.id) }));
}

export function PersonPicture({ user, size }: { user: { id: string; name: string }; size: number }) {
  const { authenticatedApi } = useAuthenticatedApi();
  return <Avatar name={user.name} src={useAvatarUrl(authenticatedApi, user.id)} size={size} />;
}

/** Animates elements with `data-slides` to their new position when the row changes. */
function useSlides() {
  const row = useRef<HTMLButtonElement>(null);
  const places = useRef(new Map<string, number>());
  // Has no dependency list, since any render may move an avatar and the places must be current for
  // the next comparison.
  useLayoutEffect(() => {
    const before = places.current;
    // Starting afresh forgets elements that are gone, so one that returns later doesn't slide in
    // from its old place.
    places.current = new Map();
    if (!row.current) return;
    const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
    // Adding the row's left edge keeps places comparable when the row itself has moved, for
    // example because it grew to the left.
    const { left } = row.current.getBoundingClientRect();
    for (const element of row.current.querySelectorAll<HTMLElement>("[data-slides]")) {
      const id = element.dataset.slides!;
      // Only slides are cancelled; other animations on the element keep running.
      for (const animation of element.getAnimations()) if (animation.id === "slide") animation.cancel();
      // Layout position, without running animations.
      const place = left + element.offsetLeft;
      // The distance back to the old place. An avatar that moved from 100 to 74 gets 26, so it
      // starts 26px to the right and slides to its layout position. A new element gets 0 and
      // doesn't slide.
      const way = (before.get(id) ?? place) - place;
      places.current.set(id, place);
      if (isCalm || Math.abs(way) <= 0.5) continue;
      const easing = "cubic-bezier(0.23, 1, 0.32, 1)";
      element.animate({ transform: [`translateX(${way}px)`, "none"] }, { id: "slide", duration: 220, easing });
    }
  });
  return row;
}

/** Avatars of the other people who have the workspace open. */
export function PresenceStack({ overseer }: { overseer: WorkspaceStub }) {
  const others = useOthers(overseer);
  const row = useSlides();
  // Comes after the hooks, which must run on each render. The list still holds people who are
  // leaving, so the row goes only after the last one's delay.
  if (!others.length) return null;
  const people = pluralize(others.length, "person", "people");
  return (
    <Popover
      align="end"
      label={`${people} here now`}
      className="max-h-[min(60vh,420px)] w-65 overflow-y-auto p-3"
      trigger={
        <button
          ref={row}
          type="button"
          aria-label={`${people} viewing this workspace`}
          className="relative flex items-center rounded-pill pr-1 [&>*+*]:-ml-1.5"
        >
          {others.slice(0, MAX_PRESENCE_AVATARS).map(({ entry, leaving }) => (
            <Tooltip key={entry.user.id} label={`${entry.user.name} · ${shareRoleLabel(entry.role)}`}>
              <span
                data-slides={entry.user.id}
                className={`rounded-full ring-2 ring-ground ${leaving ? "presence-leaves" : "presence-arrives"}`}
              >
                <PersonPicture user={entry.user} size={26} />
              </span>
            </Tooltip>
          ))}
          {others.length > MAX_PRESENCE_AVATARS && (
            <span
              data-slides="more"
              className="grid size-6.5 place-items-center rounded-full bg-tint text-small ring-2 ring-ground"
            >
              +{others.length - MAX_PRESENCE_AVATARS}
            </span>
          )}
          <span className="absolute right-0 bottom-0 size-2 rounded-full bg-good ring-2 ring-ground" aria-hidden="true" />
        </button>
      }
    >
      <h2 className="mb-2 font-medium">{people} here now</h2>
      <ul className="grid gap-2">
        {others.map(({ entry }) => (
          <li key={entry.user.id} className="flex items-center gap-2">
            <PersonPicture user={entry.user} size={28} />
            <span className="min-w-0 flex-1 truncate">{entry.user.name}</span>
            <span className="text-small text-ink-faint">{shareRoleLabel(entry.role)}</span>
          </li>
        ))}
      </ul>
    </Popover>
  );
}

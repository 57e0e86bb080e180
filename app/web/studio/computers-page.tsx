/*
 * Shows a gallery of things the agent can make, each as a card that links to the studio page of
 * its kind. Everything on the cards comes from one static table, and small labels tell where each
 * use runs. Outside the desktop application the route redirects to the home page before any of the
 * page's hooks run. The button in the header is the only part that changes data: it sets the place
 * of the new-task draft to the cloud on the way to the home page.
 */
import { Link, Navigate } from "@tanstack/react-router";
import type { ReactNode } from "react";
import { isDesktop } from "../foundation/desktop.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { Button, Cloud, Laptop, Plus } from "../ui/index.ts";
import { KIND_THUMBNAILS } from "./home/kind-drawings.tsx";
import { useNewTaskDraft } from "./home/new-task-draft.ts";
import { CLOUD } from "./home/task-place.ts";
import { PageBody, PageHead } from "./page-head.tsx";
import "./computers.css";

/**
 * "here" and "platform" both describe the person's own machine: the first gives the label "This
 * computer", the second names its operating system.
 */
type Place = "cloud" | "here" | "platform";
/**
 * `kind` serves as list key, URL parameter, drawing key and `data-kind` attribute, so a new entry
 * needs a matching drawing and studio page. `places` is shown in the order given and must not
 * repeat a value, because each place is a React key.
 */
type ComputerUse = { kind: string; title: string; detail: string; places: readonly Place[] };

/** What the agent can build or run, and where it runs. */
const COMPUTER_USES: readonly ComputerUse[] = [
  {
    kind: "automations",
    title: "Run automations",
    detail: "Keep reports, website checks and routines running on a schedule, around the clock.",
    places: ["cloud"],
  },
  {
    kind: "website",
    title: "Build & host websites",
    detail: "Build a site here and give it a home on the web that stays online.",
    places: ["here", "platform", "cloud"],
  },
  {
    kind: "desktop-app",
    title: "Build desktop apps",
    detail: "Make an app that runs on this computer, with its files and folders at hand.",
    places: ["here", "platform"],
  },
  {
    kind: "mobile-app",
    title: "Build mobile apps",
    detail: "Design and build a phone app, and try it as you go.",
    places: ["here", "platform"],
  },
  {
    kind: "slides",
    title: "Make slides & documents",
    detail: "Turn notes, files and research into decks, docs and spreadsheets.",
    places: ["cloud"],
  },
  {
    kind: "game",
    title: "Make a game",
    detail: "Turn an idea into a game you can play in the browser and share.",
    places: ["here", "platform"],
  },
];

/** Page of the route `/computers`. Available only in the desktop application. */
export const ComputersPage = () => (isDesktop() ? <Computers /> : <Navigate to="/" replace />);

/**
 * Kept apart from `ComputersPage` so that the title, the session and the draft are touched only in
 * the desktop application.
 */
function Computers() {
  useDocumentTitle("Computers");
  const { authenticatedApi } = useAuthenticatedApi();
  // The draft is used here just for its `choose` method. The link's click handler stores the cloud
  // as the place, and the link itself does the navigation.
  const task = useNewTaskDraft(authenticatedApi);
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Computers">
        <Button asChild>
          <Link to="/" onClick={() => task.choose({ place: CLOUD })}>
            <Plus />
            New cloud task
          </Link>
        </Button>
      </PageHead>
      <PageBody>
        <ul className="grid gap-x-4 gap-y-7 @min-[560px]:grid-cols-2 @min-[960px]:grid-cols-3">
          {COMPUTER_USES.map((use) => (
            <li key={use.kind} className="flex">
              <ComputerUseCard {...use} />
            </li>
          ))}
        </ul>
      </PageBody>
    </div>
  );
}

/**
 * The whole card is one link, so nothing inside it may be interactive.
 */
function ComputerUseCard({ kind, title, detail, places }: ComputerUse) {
  // The kind "website" leads to `/studio/website`. `mt-auto` pushes the place labels to the bottom
  // edge, which lines them up across a row of cards with details of different lengths.
  return (
    <Link to="/studio/$kind" params={{ kind }} className="computer-use">
      <span className="monitor-tile">
        <span className="monitor-screen" data-kind={kind}>
          <span>{KIND_THUMBNAILS[kind]}</span>
        </span>
      </span>
      <span className="mt-3 px-0.5 text-read font-semibold">{title}</span>
      <span className="px-0.5 text-ink-soft">{detail}</span>
      <span className="mt-auto flex flex-wrap gap-x-4 px-0.5 pt-2 text-small text-ink-soft">
        {places.map((place) => (
          <PlaceLabel key={place} place={place} />
        ))}
      </span>
    </Link>
  );
}

/**
 * Turns one place into an icon and a text. For "website" on a Mac, the three labels read "This
 * computer", "macOS" and "Cloud".
 */
function PlaceLabel({ place }: { place: Place }) {
  // Looks for "mac" in any case in the user agent. Every other system gets the Windows label.
  const isMac = /mac/i.test(navigator.userAgent);
  // `Record<Place, …>` makes the type check fail if a new place has no label here. The table is
  // built inside the component because one entry depends on `isMac`.
  const labels: Record<Place, [ReactNode, string]> = {
    cloud: [<Cloud key="sign" className="size-3.25" />, "Cloud"],
    here: [<Laptop key="sign" className="size-3.25" />, "This computer"],
    platform: isMac ? [<Logo key="sign" path={APPLE} />, "macOS"] : [<Logo key="sign" path={WINDOWS} />, "Windows"],
  };
  const [sign, label] = labels[place];
  return (
    <span className="flex items-center gap-1.5">
      {sign}
      {label}
    </span>
  );
}

/**
 * Both outlines are drawn on a grid of 16 by 16 units, matching the `viewBox` in `Logo`. A path
 * made for another grid would come out cropped or too small.
 */
const WINDOWS = "M1 3.1 7 2.2v5.3H1zM8 2 15 1v6.5H8zM1 8.5h6v5.3l-6-.9zM8 8.5h7V15l-7-1z";
const APPLE =
  "M11.3 4.2c-1.2 0-2 .7-2.9.7-.9 0-1.9-.7-3-.7-2.2 0-3.6 1.8-3.6 4.4 0 3 2 6.4 3.9 6.4.9 0 1.5-.6 2.6-.6s1.6.6 2.6.6c1.4 0 2.7-2 3.3-3.7-1.4-.6-2.2-1.6-2.2-3 0-1.3.7-2.3 1.8-2.9-.7-.9-1.6-1.2-2.5-1.2M8.2 3.9C8.1 2.2 9.3.8 10.9.6c.2 1.7-1.1 3.2-2.7 3.3";
/**
 * Takes its color from the surrounding text through `fill-current`. The 13 pixels match the
 * `size-3.25` of the other icons: 3.25 × 4 = 13 at the default root font size. It is hidden from
 * assistive technology because the name stands next to it.
 */
const Logo = ({ path }: { path: string }) => (
  <svg viewBox="0 0 16 16" width={13} height={13} aria-hidden="true" className="fill-current">
    <path d={path} />
  </svg>
);

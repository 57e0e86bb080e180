/*
 * Draws the founders' dashboard behind a gate that admits founders only. The `tab` search
 * parameter selects the view, and one query supplies the data for the tabs, so switching tabs
 * needs no state of its own here. The data is loaded again when the window regains focus. A
 * separate notice shows the message that the application form left in the tab's storage.
 */
import { useSearch } from "@tanstack/react-router";
import { type ReactNode, useEffect, useState } from "react";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { useQuery } from "../foundation/query-cache.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useRefetchOnFocus } from "../foundation/use-refetch-on-focus.ts";
import { Button, Card, IconButton, X } from "../ui/index.ts";
import { StartupsAccountTab } from "./account-tab.tsx";
import { StartupApiAccessTab, StartupApiLockedTab } from "./api-tab.tsx";
import { clearStartupsFlash, dashboardData, takeStartupsFlash } from "./dashboard-data.ts";
import { FoundersOnly, Waiting } from "./founders-only.tsx";
import { STARTUP_DASHBOARD_TAB_LABELS } from "./labels.ts";
import { StartupsOverview } from "./overview.tsx";
import { StartupsCheckGlyph } from "./parts.tsx";
import { StartupsProgramTab } from "./program-tab.tsx";
import { StartupsFrame, StartupsHeader } from "./startups-chrome.tsx";
import { StartupsSupportTab } from "./support-tab.tsx";

/** The founders' dashboard: their application and, once accepted, the programme's benefits. */
export const StartupsDashboardPage = () => (
  <FoundersOnly>
    <StartupsDashboard />
  </FoundersOnly>
);

function StartupsDashboard() {
  // An address without a tab means the overview, which has its own title without a label in front.
  const { tab = "overview" } = useSearch({ from: "/startups/dashboard" });
  const label = STARTUP_DASHBOARD_TAB_LABELS[tab];
  useDocumentTitle(tab === "overview" ? "Startups Dashboard" : `${label} · Startups Dashboard`);
  const { authenticatedApi: api } = useAuthenticatedApi();
  const { value: data, failed, error, reload } = useQuery(dashboardData, api);
  // The application may have been decided in the meantime.
  useRefetchOnFocus(reload);

  let view: ReactNode;
  // Data is checked before `failed`, so as long as there is data to show, a failed reload doesn't
  // replace the dashboard with the error message.
  if (!data) {
    const why = errorMessageOr(error, String(error));
    // `reload` is the same function that runs on focus, so returning to the window also retries a
    // failed load.
    view = failed ? (
      <div className="grid justify-items-center gap-4 py-20 text-center">
        <p>Could not load your dashboard: {why}</p>
        <Button onClick={reload}>Try again</Button>
      </div>
    ) : (
      <Waiting />
    );
  } else if (tab === "api")
    view = data.registration?.status === "approved" ? <StartupApiAccessTab /> : <StartupApiLockedTab data={data} />;
  else if (tab === "program") view = <StartupsProgramTab data={data} />;
  else if (tab === "support") view = <StartupsSupportTab data={data} />;
  else if (tab === "account") view = <StartupsAccountTab data={data} />;
  else view = <StartupsOverview data={data} />;
  // `key={tab}` remounts the frame for each tab, so nothing in a view carries over to the next.
  // The notice stands outside the frame, so a change of tab doesn't restart its timer.
  return (
    <>
      <StartupsFrame key={tab} name={tab} header={<StartupsHeader tab={tab} />}>
        {view}
      </StartupsFrame>
      {data && <FlashNotice />}
    </>
  );
}

/**
 * The keys are the values that `takeStartupsFlash` lets through; a new kind of message needs an
 * entry in both places.
 */
const FLASH_WORDS = {
  submitted: ["Application submitted successfully", "The Velmo team will review it and email you."],
  saved: ["Changes saved successfully", "Your application is up to date."],
} as const;

/** Confirms once that the application was sent or saved. */
function FlashNotice() {
  // Passed as an initialiser, so storage is read at mount and not on each render. Reading leaves
  // the entry in place; the effect below removes it.
  const [flash, setFlash] = useState(takeStartupsFlash);
  useEffect(() => {
    if (!flash) return;
    const timer = setTimeout(() => setFlash(null), 6_000);
    // Runs when the notice closes, by timer or by button, and when the dashboard unmounts. Each of
    // these removes the stored message, so the next visit doesn't show it again.
    return () => {
      clearTimeout(timer);
      clearStartupsFlash();
    };
  }, [flash]);
  if (!flash) return null;
  const [title, about] = FLASH_WORDS[flash];
  return (
    <Card
      role="status"
      className="fixed right-6 bottom-6 z-10 flex items-start gap-3 bg-raised! py-3.5 pr-2.5 pl-4 text-base shadow-float"
    >
      <span className="startups-step" data-size="small" data-state="done">
        <StartupsCheckGlyph />
      </span>
      <span>
        <strong className="block">{title}</strong>
        <span className="text-ink-soft">{about}</span>
      </span>
      <IconButton label="Close" size="small" onClick={() => setFlash(null)}>
        <X />
      </IconButton>
    </Card>
  );
}

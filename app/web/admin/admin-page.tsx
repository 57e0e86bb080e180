/*
 * Shows the deployment's settings in tabs, once `useAdmin` has confirmed the role and delivered
 * both the admin API and the settings. Until then it returns one of three plain screens: no
 * access, failed or loading. The page holds the selected tab and the unsaved texts itself and
 * hands the loaded data down to the panels. Three of the panels also get `reload`.
 */
import { type ReactNode, useState } from "react";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { PageAbout, PageBody, PageHead } from "../studio/page-head.tsx";
import { EmptyState, ShieldAlert, Spinner, Tab, TabList, TabPanel, Tabs, TriangleAlert } from "../ui/index.ts";
import { ConnectorsTab } from "./connectors-tab.tsx";
import { FormatsPanel } from "./formats-panel.tsx";
import { GeneralTab } from "./general-tab.tsx";
import { SitesPanel } from "./sites-panel.tsx";
import { useAdmin } from "./use-admin.ts";
import { useTextSettings } from "./use-text-settings.ts";
import { RefreshUsers, UsersPanel } from "./users-panel.tsx";
import "./admin.css";

/**
 * The keys are the tab values: the initial state, the condition for `RefreshUsers` and the
 * `TabPanel` values repeat them, so a renamed key must change there, too. The tabs appear in the
 * order written here.
 */
const TABS = { users: "Users", general: "General", gatekeepers: "Connectors", formats: "Formats", sites: "Sites" };

/** The page of `/admin`: settings and accounts of the whole deployment, for administrators. */
export function AdminPage() {
  useDocumentTitle("Admin");
  const { isAdmin, admin, settings, failed, reload } = useAdmin();
  const [tab, setTab] = useState("users");
  // Called here and not in the tab, so that unsaved text survives a change of tabs.
  const texts = useTextSettings(admin, settings);

  // All hooks have to stay above this first early return, because React needs the same hooks in
  // the same order on each render.
  if (!isAdmin)
    return (
      <Whole>
        <EmptyState icon={<ShieldAlert />} title="You don't have access to this page." />
      </Whole>
    );
  // Checked before the loading state, otherwise a failure that leaves `admin` or `settings` empty
  // would show the spinner for good. The button reloads the whole page and doesn't call `reload`.
  if (failed)
    return (
      <Whole>
        <EmptyState
          icon={<TriangleAlert />}
          title="Something went wrong loading admin settings."
          actionLabel="Try again"
          onAction={() => window.location.reload()}
        />
      </Whole>
    );
  // Below this check both values are known to be set, which `shared` and the access to
  // `settings.siteLogo` rely on.
  if (!admin || !settings)
    return (
      <Whole>
        <p role="status" className="flex items-center gap-2 text-ink-soft">
          <Spinner />
          Loading admin settings...
        </p>
      </Whole>
    );
  const shared = { admin, settings, reload };
  // Makes a panel scroll on its own below the fixed tab bar. `min-h-0` lets it become smaller than
  // its content, without which the flex item would grow instead of scrolling. The stable gutter
  // keeps the width the same with and without a scrollbar. The users panel gets a flex column
  // instead.
  const narrow = "min-h-0 flex-1 overflow-y-auto px-6 py-5 [scrollbar-gutter:stable]";
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Admin" />
      <div className="-mb-2 flex-none px-6 pt-1">
        <PageAbout>Deployment-wide settings. Changes apply to all users on their next connection.</PageAbout>
      </div>
      <Tabs value={tab} onValueChange={setTab} className="flex min-h-0 flex-1 flex-col">
        <div className="flex flex-none items-center border-b border-line px-6">
          <TabList aria-label="Administration" className="admin-tabs flex-1">
            {Object.entries(TABS).map(([key, label]) => (
              <Tab key={key} value={key}>
                {label}
              </Tab>
            ))}
          </TabList>
          {tab === "users" && <RefreshUsers admin={admin} />}
        </div>
        <TabPanel value="users" className="flex flex-1 flex-col">
          <UsersPanel admin={admin} />
        </TabPanel>
        <TabPanel value="general" className={narrow}>
          <GeneralTab admin={admin} texts={texts} logoUrl={settings.siteLogo?.url ?? null} />
        </TabPanel>
        <TabPanel value="gatekeepers" className={narrow}>
          <ConnectorsTab {...shared} />
        </TabPanel>
        <TabPanel value="formats" className={narrow}>
          <FormatsPanel {...shared} />
        </TabPanel>
        <TabPanel value="sites" className={narrow}>
          <SitesPanel {...shared} />
        </TabPanel>
      </Tabs>
    </div>
  );
}

/**
 * Frame of the screens without tabs. It repeats the title, so the heading stays in place when the
 * loaded page replaces it.
 */
function Whole({ children }: { children: ReactNode }) {
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Admin" />
      <PageBody>{children}</PageBody>
    </div>
  );
}

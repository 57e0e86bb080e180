/*
 * Supplies the display texts for the startup pages: names for stages, team sizes and dashboard
 * tabs, option lists derived from them, and a short date in the browser's locale.
 */
import { STARTUP_STAGES, STARTUP_TEAM_SIZES } from "../../common/startup-registration.ts";
import type { StartupDashboardTab } from "../foundation/search-params.ts";

/**
 * The satisfies clause checks the keys against STARTUP_STAGES, while the wider declared type
 * allows lookup by a plain string. An unlisted string yields undefined at run time.
 */
export const STARTUP_STAGE_LABELS: Record<string, string> = {
  idea: "Idea",
  "pre-seed": "Pre-seed",
  seed: "Seed",
  "series-a": "Series A",
  "series-b-plus": "Series B+",
  bootstrapped: "Bootstrapped",
} satisfies Record<(typeof STARTUP_STAGES)[number], string>;

export const STARTUP_TEAM_SIZE_LABELS: Record<string, string> = {
  "1": "Just me",
  "2-5": "2–5",
  "6-10": "6–10",
  "11-25": "11–25",
  "26-50": "26–50",
  "51+": "51+",
} satisfies Record<(typeof STARTUP_TEAM_SIZES)[number], string>;

export const STARTUP_DASHBOARD_TAB_LABELS: Record<StartupDashboardTab, string> = {
  overview: "Overview",
  api: "API",
  program: "Program",
  support: "Support",
  account: "Account",
};

/**
 * Options keep the order of STARTUP_STAGES, not that of the label table.
 */
export const stageOptions = STARTUP_STAGES.map((value) => ({ value, label: STARTUP_STAGE_LABELS[value] }));
export const teamSizeOptions = STARTUP_TEAM_SIZES.map((value) => ({ value, label: STARTUP_TEAM_SIZE_LABELS[value] }));

/** As in "18 Dec". */
export const formatStartupDay = (time: number) =>
  new Date(time).toLocaleDateString(undefined, { day: "numeric", month: "short" });

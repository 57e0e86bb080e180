import type { RunnerState } from "./runner-records.ts";

/** Whether a project's page can be looked at: its server is up, whatever a check thinks of the page. */
export const isPageServed = ({ status, url, error }: Pick<RunnerState, "status" | "url" | "error">): boolean =>
  Boolean(url) && (status === "running" || status === "verifying" || (status === "failed" && error?.stage === "verify"));

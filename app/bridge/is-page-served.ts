import type { RunnerState } from "./runner-records.ts";

/** Whether the project's page can be opened: its server is running, even if the page check failed. */
export const isPageServed = ({ status, url, error }: Pick<RunnerState, "status" | "url" | "error">): boolean =>
  Boolean(url) && (status === "running" || status === "verifying" || (status === "failed" && error?.stage === "verify"));

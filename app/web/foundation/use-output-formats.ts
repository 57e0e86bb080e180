import type { OutputFormat } from "../../../server-api/index.ts";
import { askedOnce } from "./asked-once.ts";

/** The kinds of output that this deployment offers, in its order. */
export const useOutputFormats = askedOnce<readonly OutputFormat[]>(
  (api) => api.listOutputFormats(),
  [],
  "Failed to load output formats:",
);

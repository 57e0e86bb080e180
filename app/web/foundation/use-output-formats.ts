import type { NavigateOptions } from "@tanstack/react-router";
import type { OutputFormat, OutputName } from "../../../server-api/index.ts";
import { STARTER_OUTPUT_FORMATS } from "../../common/starter-formats.ts";
import { defineQuery, useQuery } from "./query-cache.ts";
import type { AccountStub } from "./session/rpc-session.ts";

const outputFormats = defineQuery((api: AccountStub) => api.listOutputFormats(), {
  what: "output formats",
  freshFor: 30_000,
});
const NONE: readonly OutputFormat[] = [];

/** Returns the output formats that this deployment offers, in its order. */
export const useOutputFormats = (api: AccountStub | null | undefined) => useQuery(outputFormats, api).value ?? NONE;

const STARTERS: readonly OutputFormat[] = [...STARTER_OUTPUT_FORMATS].map(([blueprintId, output]) => ({
  blueprintId,
  requiresSetup: false,
  output,
}));
/** Like `useOutputFormats`, but returns the built-in formats if the deployment offers none. */
export function useStarterFormats(api: AccountStub): readonly OutputFormat[] {
  const { value, loading } = useQuery(outputFormats, api);
  return value?.length ? value : loading ? NONE : STARTERS;
}

/** Label of the button that starts an output. The format "Slide" makes a whole presentation. */
export const newOutputLabel = ({ noun, plural }: OutputName) => `New ${noun === "Slide" ? plural : noun}`;

/** Returns the page on which a new output of this format starts. */
export const outputFormatStart = ({ blueprintId, requiresSetup }: OutputFormat): NavigateOptions =>
  requiresSetup ? { to: "/blueprint/$id", params: { id: blueprintId } } : { to: "/", search: { format: blueprintId } };

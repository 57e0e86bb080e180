import type { OutputFormat } from "../../../server-api/index.ts";
import { defineAnswer, useAnswer } from "./answers.ts";
import type { AccountStub } from "./session/rpc-session.ts";

const outputFormats = defineAnswer((api: AccountStub) => api.listOutputFormats(), {
  what: "output formats",
  freshFor: 30_000,
});
const NONE: readonly OutputFormat[] = [];

/** The kinds of output that this deployment offers, in its order. */
export const useOutputFormats = (api: AccountStub | null | undefined) => useAnswer(outputFormats, api).value ?? NONE;

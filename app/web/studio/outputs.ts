import { useEffect } from "react";
import type { OutputEntry } from "../../../server-api/index.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";

type Gathered = { outputs: readonly OutputEntry[]; catchingUp: boolean };

export const outputKey = ({ workspaceId, workpieceId }: OutputEntry) => `${workspaceId}:${workpieceId}`;

const outputList = defineQuery(
  async (api: AccountStub): Promise<Gathered> => {
    const told = await api.listOutputs();
    const known = outputList.get([]).value?.outputs;
    if (!told.catchingUp || !known) return told;
    // While the server is rebuilding its list, keep the outputs that were already shown.
    const heard = new Set(told.outputs.map(outputKey));
    return { ...told, outputs: [...told.outputs, ...known.filter((output) => !heard.has(outputKey(output)))] };
  },
  { what: "outputs", freshFor: 0 },
);

/** Returns the outputs of all workspaces that the person can access, most recently active first. */
export function useOutputs(api: AccountStub | null | undefined) {
  const { value, loading, failed, error, reload } = useQuery(outputList, api);
  const catchingUp = value?.catchingUp ?? false;
  useEffect(() => {
    // Request the rest while the server is rebuilding its list. Only one of the mounted components does so.
    if (value?.catchingUp && !failed && !outputList.get([]).loading) reload();
  }, [value, failed, reload]);
  return {
    outputs: value?.outputs,
    /** The list is still incomplete. */
    gathering: !failed && (value === undefined || catchingUp),
    loading,
    failed,
    error,
    reload,
  };
}

/** Updates the cached list after the server has applied a change. */
export const changeOutputs = (change: (outputs: readonly OutputEntry[]) => readonly OutputEntry[]) =>
  outputList.update([], (gathered) => ({ ...gathered, outputs: change(gathered.outputs) }));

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
    // A server that gathers anew takes nothing away that was on screen.
    const heard = new Set(told.outputs.map(outputKey));
    return { ...told, outputs: [...told.outputs, ...known.filter((output) => !heard.has(outputKey(output)))] };
  },
  { what: "outputs", freshFor: 0 },
);

/** Whatever was made in the person's workspaces and those shared with them, last active first. */
export function useOutputs(api: AccountStub | null | undefined) {
  const { value, loading, failed, error, reload } = useQuery(outputList, api);
  const catchingUp = value?.catchingUp ?? false;
  useEffect(() => {
    // Whichever of the views that show them comes first asks for the rest.
    if (value?.catchingUp && !failed && !outputList.get([]).loading) reload();
  }, [value, failed, reload]);
  return {
    outputs: value?.outputs,
    /** More may come. */
    gathering: !failed && (value === undefined || catchingUp),
    loading,
    failed,
    error,
    reload,
  };
}

/** Changes what is listed, after the server did. */
export const changeOutputs = (change: (outputs: readonly OutputEntry[]) => readonly OutputEntry[]) =>
  outputList.update([], (gathered) => ({ ...gathered, outputs: change(gathered.outputs) }));

import type { RpcStub } from "capnweb";
import type { Brimlo, OutputEntry } from "../../../server-api/index.ts";
import { openWorkspace } from "../foundation/open-workspace.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { changeOutputs, outputKey } from "../studio/outputs.ts";

/** Does one thing on an output, in its workspace, and lets go of both. */
async function onOutput(api: AccountStub, { workspaceId, workpieceId }: OutputEntry, work: (output: RpcStub<Brimlo>) => unknown) {
  const workspace = openWorkspace(api, workspaceId);
  const output = workspace.getBrimlo(workpieceId) as unknown as RpcStub<Brimlo>;
  try {
    await work(output);
  } finally {
    output[Symbol.dispose]();
    workspace[Symbol.dispose]();
  }
}

export async function renameOutput(api: AccountStub, entry: OutputEntry, title: string) {
  await onOutput(api, entry, (output) => output.setTitle(title));
  const key = outputKey(entry);
  changeOutputs((outputs) => outputs.map((output) => (outputKey(output) === key ? { ...output, title } : output)));
}

export async function removeOutput(api: AccountStub, entry: OutputEntry) {
  await onOutput(api, entry, (output) => output.remove());
  const key = outputKey(entry);
  changeOutputs((outputs) => outputs.filter((output) => outputKey(output) !== key));
}

import type { CodeStore, Proposal } from "./code-store.ts";

/** Knows on which accepted code a chat's changes stand, and what was changed elsewhere since. */
export function createCodeConflicts(codeStore: CodeStore) {
  /** Changes to these files, written on the accepted code as it is. */
  const standingHere = (workspaceId: string, files: string[]) => {
    const { version } = codeStore.accepted(workspaceId);
    return Object.fromEntries(files.map((file) => [file, version]));
  };

  /**
   * Where the chat changed one of the files before, its changes still stand on the earlier code: what clashes there must not pass
   * with the next small edit. Only an agent that has read what came in since knows better.
   */
  function onEarlier(workspaceId: string, chatId: number, files: Record<string, number>, isRead = (_file: string) => false) {
    const proposals = codeStore.proposals(workspaceId, chatId);
    const baseOf = (file: string, base: number) =>
      Math.min(base, proposals.findLast((proposal) => file in proposal.files && !isRead(file))?.files[file] ?? base);
    return Object.fromEntries(Object.entries(files).map(([file, base]) => [file, baseOf(file, base)]));
  }

  /** The accepted files that changed under the changes since their chat last wrote them. */
  function conflicts(workspaceId: string, chatId: number, proposals: Pick<Proposal, "files">[]): string[] {
    const bases = new Map(proposals.flatMap(({ files }) => Object.entries(files)));
    const steps = codeStore.steps(workspaceId, Math.min(...bases.values())).filter((step) => step.chatId !== chatId);
    return [...bases].flatMap(([file, base]) =>
      steps.some(({ version, files }) => version > base && files.includes(file)) ? [file] : [],
    );
  }

  return { standingHere, onEarlier, conflicts };
}

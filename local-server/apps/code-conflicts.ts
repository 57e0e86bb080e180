import type { CodeStore, Proposal } from "./code-store.ts";

/** Detects conflicts between a chat's changes and accepted changes. */
export function createCodeConflicts(codeStore: CodeStore) {
  /** The current code version for each of the files, as the base of new changes. */
  const standingHere = (workspaceId: string, files: string[]) => {
    const { version } = codeStore.accepted(workspaceId);
    return Object.fromEntries(files.map((file) => [file, version]));
  };

  /**
   * Lowers the base version of files that the chat changed before, so that another small edit doesn't hide an existing conflict. Exception:
   * files whose new accepted changes the agent has read.
   */
  function onEarlier(workspaceId: string, chatId: number, files: Record<string, number>, isRead = (_file: string) => false) {
    const proposals = codeStore.proposals(workspaceId, chatId);
    const baseOf = (file: string, base: number) =>
      Math.min(base, proposals.findLast((proposal) => file in proposal.files && !isRead(file))?.files[file] ?? base);
    return Object.fromEntries(Object.entries(files).map(([file, base]) => [file, baseOf(file, base)]));
  }

  /** The files that other accepted changes touched since the chat last wrote them. */
  function conflicts(workspaceId: string, chatId: number, proposals: Pick<Proposal, "files">[]): string[] {
    const bases = new Map(proposals.flatMap(({ files }) => Object.entries(files)));
    const steps = codeStore.steps(workspaceId, Math.min(...bases.values())).filter((step) => step.chatId !== chatId);
    return [...bases].flatMap(([file, base]) =>
      steps.some(({ version, files }) => version > base && files.includes(file)) ? [file] : [],
    );
  }

  return { standingHere, onEarlier, conflicts };
}

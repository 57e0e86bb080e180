/** Returns the repository's default remote: "origin", or the first one. */
export const defaultRemote = <Remote extends { name: string }>(remotes: readonly Remote[]): Remote | undefined =>
  remotes.find(({ name }) => name === "origin") ?? remotes[0];

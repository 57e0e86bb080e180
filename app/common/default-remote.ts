/** Of a repository's remotes the one that is meant where nobody names one. */
export const defaultRemote = <Remote extends { name: string }>(remotes: readonly Remote[]): Remote | undefined =>
  remotes.find(({ name }) => name === "origin") ?? remotes[0];

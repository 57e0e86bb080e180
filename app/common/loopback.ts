/** Hosts that lead to this computer. */
export const isLoopbackHost = (host: string) =>
  host === "localhost" || host.endsWith(".localhost") || /^127(\.\d+){3}$/.test(host) || host === "[::1]" || host === "::1";

/** The same and the address that stands for all of a computer's own, which browsers take for it too. */
export const servesThisComputer = (host: string) => isLoopbackHost(host) || host === "0.0.0.0";

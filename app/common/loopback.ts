/** Hosts that lead to this computer, as an address's `hostname` writes them: numbers in their usual form, perhaps a dot at the end. */
export function isThisComputerHost(hostname: string) {
  const host = hostname.replace(/\.$/, "");
  if (host === "localhost" || host.endsWith(".localhost") || /^127(\.\d+){3}$/.test(host)) return true;
  return host === "[::1]" || host === "::1" || /^\[::ffff:7f[\da-f]{2}:[\da-f]{1,4}\]$/.test(host);
}

/** The same and the addresses that stand for all of a computer's own, which browsers take for it too. */
export const servesThisComputer = (host: string) =>
  isThisComputerHost(host) || ["0.0.0.0", "[::]", "[::ffff:0:0]"].includes(host);

/** Whether a URL's `hostname` refers to this computer. */
export function isLoopbackHost(hostname: string) {
  const host = hostname.replace(/\.$/, "");
  if (host === "localhost" || host.endsWith(".localhost") || /^127(\.\d+){3}$/.test(host)) return true;
  return host === "[::1]" || host === "::1" || /^\[::ffff:7f[\da-f]{2}:[\da-f]{1,4}\]$/.test(host);
}

/** Like `isLoopbackHost`, but also accepts wildcard addresses such as 0.0.0.0, which browsers connect to this computer. */
export const servesThisComputer = (host: string) => isLoopbackHost(host) || ["0.0.0.0", "[::]", "[::ffff:0:0]"].includes(host);

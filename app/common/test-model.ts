/** Returns the URL of a simulated model server for tests. Null unless it's an HTTP URL on this computer. */
export function testModelUrl(address = process.env.VELMO_TEST_MODEL_URL): string | null {
  if (!address || !URL.canParse(address)) return null;
  const { protocol, hostname } = new URL(address);
  const loopback = ["127.0.0.1", "localhost", "[::1]"].includes(hostname);
  return loopback && protocol === "http:" ? address.replace(/\/+$/, "") : null;
}

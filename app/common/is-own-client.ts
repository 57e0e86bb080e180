import { readFile } from "node:fs/promises";
import type { Socket } from "node:net";

const LOOPBACK = "127.0.0.1";
/** State of an open connection in `/proc/net/tcp`. Closed ones are listed with the id of root. */
const ESTABLISHED = "01";
/** Prefix of IPv4 addresses in `/proc/net/tcp6`, for programs that connect through an IPv6 socket. */
const MAPPED = "0000000000000000FFFF0000";

/**
 * Whether the client of a connection to 127.0.0.1 runs under this account or as root. All accounts of the computer can connect to loopback
 * ports. Only Linux tells the account of a client: elsewhere returns true.
 */
export async function isOwnClient({ remoteAddress, remotePort = 0, localPort = 0 }: Socket): Promise<boolean> {
  const lists = await Promise.all(["tcp", "tcp6"].map((name) => readFile(`/proc/net/${name}`, "utf8").catch(() => "")));
  if (!lists[0]) return true;
  const address = (port: number) => `0100007F:${port.toString(16).toUpperCase().padStart(4, "0")}`;
  const connection = ` ${address(remotePort)} ${address(localPort)} ${ESTABLISHED} `;
  const account = lists
    .join("")
    .replaceAll(MAPPED, "")
    .split("\n")
    .find((line) => line.includes(connection))
    ?.trim()
    .split(/\s+/)[7];
  // Spoofing: another account can connect from 127.0.0.2, with the port number of this account's connection.
  return remoteAddress === LOOPBACK && (account === "0" || account === String(process.getuid?.()));
}

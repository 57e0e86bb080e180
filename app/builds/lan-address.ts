import { createSocket } from "node:dgram";
import { type NetworkInterfaceInfo, networkInterfaces } from "node:os";

/** Adapters that only programs on this computer reach, or whoever is at the other end of a tunnel. */
const VIRTUAL = /vethernet|wsl|hyper-v|docker|vmnet|virtualbox|vbox|virbr|utun|tun|tap|vpn|zerotier|tailscale/i;
const PRIVATE = /^(?:10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\./;
/** Stands for the rest of the world. Nobody has it, and nothing is sent there. */
const ELSEWHERE = "192.0.2.1";

type Interfaces = NodeJS.Dict<NetworkInterfaceInfo[]>;

/** No phone can be beside the address: a tunnel has no hardware, or a network with room for its two ends. */
const isAlone = ({ mac, netmask }: NetworkInterfaceInfo) =>
  mac === "00:00:00:00:00:00" || /^255\.255\.255\.25[2-5]$/.test(netmask);

/** This computer's addresses in its local networks, the one that a phone beside it reaches first. */
export async function lanAddresses(interfaces: Interfaces = networkInterfaces(), outward = outwardAddress()): Promise<string[]> {
  const way = await outward;
  const rank = ({ name, address }: { name: string; address: string }) => (VIRTUAL.test(name) ? 2 : 0) + (address === way ? 0 : 1);
  return Object.entries(interfaces)
    .flatMap(([name, items = []]) => items.map((item) => ({ name, ...item })))
    .filter((item) => item.family === "IPv4" && !item.internal && PRIVATE.test(item.address) && !isAlone(item))
    .sort((one, other) => rank(one) - rank(other))
    .map(({ address }) => address);
}

/** The address by which this computer reaches others; null without a network. */
async function outwardAddress(): Promise<string | null> {
  const socket = createSocket("udp4");
  try {
    await new Promise<void>((resolve, reject) => {
      socket.once("error", reject);
      socket.connect(9, ELSEWHERE, resolve);
    });
    return socket.address().address;
  } catch {
    return null;
  } finally {
    socket.close();
  }
}

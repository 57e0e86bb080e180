import { createSocket } from "node:dgram";
import { type NetworkInterfaceInfo, networkInterfaces } from "node:os";

/** Virtual network adapters and VPNs, which a phone can't reach. */
const VIRTUAL = /vethernet|wsl|hyper-v|docker|vmnet|virtualbox|vbox|virbr|utun|tun|tap|vpn|zerotier|tailscale/i;
const PRIVATE = /^(?:10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\./;
/** Reserved address (TEST-NET-1). Connecting a UDP socket to it selects the outgoing network interface without sending data. */
const TEST_NET_ADDRESS = "192.0.2.1";

type Interfaces = NodeJS.Dict<NetworkInterfaceInfo[]>;

/** Networks without room for a phone: tunnels without a MAC address, and subnets with at most two usable addresses. */
const isPointToPoint = ({ mac, netmask }: NetworkInterfaceInfo) =>
  mac === "00:00:00:00:00:00" || /^255\.255\.255\.25[2-5]$/.test(netmask);

/** This computer's local IPv4 addresses, the one that a phone most likely reaches first. */
export async function lanAddresses(interfaces: Interfaces = networkInterfaces(), outward = outwardAddress()): Promise<string[]> {
  const way = await outward;
  const rank = ({ name, address }: { name: string; address: string }) => (VIRTUAL.test(name) ? 2 : 0) + (address === way ? 0 : 1);
  return Object.entries(interfaces)
    .flatMap(([name, items = []]) => items.map((item) => ({ name, ...item })))
    .filter((item) => item.family === "IPv4" && !item.internal && PRIVATE.test(item.address) && !isPointToPoint(item))
    .sort((one, other) => rank(one) - rank(other))
    .map(({ address }) => address);
}

/** Address of the default network interface. Null without a network. */
async function outwardAddress(): Promise<string | null> {
  const socket = createSocket("udp4");
  try {
    await new Promise<void>((resolve, reject) => {
      socket.once("error", reject);
      socket.connect(9, TEST_NET_ADDRESS, resolve);
    });
    return socket.address().address;
  } catch {
    return null;
  } finally {
    socket.close();
  }
}

import { lookup } from "node:dns";
import { BlockList, isIP, type LookupFunction } from "node:net";
import { PublicError } from "./public-error.ts";

const RESERVED = new BlockList();
for (const subnet of [
  "0.0.0.0/8",
  "10.0.0.0/8",
  "100.64.0.0/10",
  "127.0.0.0/8",
  "169.254.0.0/16",
  "172.16.0.0/12",
  "192.0.0.0/24",
  "192.168.0.0/16",
  "198.18.0.0/15",
  "224.0.0.0/3",
]) {
  const [net = "", bits] = subnet.split("/");
  RESERVED.addSubnet(net, Number(bits), "ipv4");
}
// For IPv6, only 2000::/3 is the public internet. Its Teredo and 6to4 subnets are blocked, because they can lead to private IPv4 addresses.
const INTERNET = new BlockList();
INTERNET.addSubnet("2000::", 3, "ipv6");
const TUNNELS = new BlockList();
TUNNELS.addSubnet("2001::", 32, "ipv6");
TUNNELS.addSubnet("2002::", 16, "ipv6");

/** Whether the IP address is public, not on this computer or in a private network (SSRF). */
export function isPublicAddress(address: string): boolean {
  if (isIP(address) === 4) return !RESERVED.check(address, "ipv4");
  return isIP(address) === 6 && INTERNET.check(address, "ipv6") && !TUNNELS.check(address, "ipv6");
}

const notPublic = (host: string) =>
  new PublicError(`${host} isn’t on the public internet, so this server doesn’t connect to it.`);

/**
 * Options for a request that may only reach the public internet. The request is sent to the IP address that was checked: a second DNS lookup
 * could return another address (DNS rebinding). Throws if the URL itself contains another IP address.
 */
export function publicOnly(url: URL, isPublic = isPublicAddress): { lookup: LookupFunction; agent: false } {
  const host = url.hostname.replace(/^\[|\]$/g, "");
  if (isIP(host) && !isPublic(host)) throw notPublic(host);
  const checked: LookupFunction = (name, options, answer) =>
    lookup(name, { ...options, all: true }, (error, found) => {
      const [first] = found ?? [];
      if (error || !first) return answer(error ?? new Error("no address"), "");
      if (!found.every(({ address }) => isPublic(address))) return answer(notPublic(host), "");
      if (options.all) answer(null, found);
      else answer(null, first.address, first.family);
    });
  return { lookup: checked, agent: false };
}

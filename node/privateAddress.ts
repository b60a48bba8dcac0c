/** Which addresses lie on this computer or in its own networks, where no web page and no routine may look. */
import { isIP } from "node:net";

const LOOPBACK = ["localhost", "127.0.0.1", "[::1]"];

/** Whether a URL with this host reaches no further than this computer. */
export const isLoopbackHost = (hostname: string): boolean => LOOPBACK.includes(hostname);

function isPrivateV4(address: string): boolean {
  const [a = 0, b = 0] = address.split(".").map(Number);
  return (
    a === 0 ||
    a === 10 ||
    a === 127 ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && b === 168) ||
    (a === 169 && b === 254) ||
    (a === 100 && b >= 64 && b <= 127)
  );
}

/** The eight numbers of an IPv6 address. */
function groupsOf(address: string): number[] {
  // The parser also turns a dotted end into two groups.
  const { hostname } = new URL(`http://[${address}]`);
  const [head = "", tail] = hostname
    .slice(1, -1)
    .split("::")
    .map((half) => (half === "" ? [] : half.split(":").map((group) => Number.parseInt(group, 16))));
  if (tail === undefined) return [...head] as number[];
  return [...head, ...Array<number>(8 - head.length - tail.length).fill(0), ...tail] as number[];
}

function isPrivateV6(address: string): boolean {
  const groups = groupsOf(address);
  const [first = 0, second = 0, third = 0] = groups;
  const [sixth = 0, seventh = 0, last = 0] = groups.slice(5);
  if ((first & 0xffc0) === 0xfe80 || (first & 0xfe00) === 0xfc00) return true;
  const isPrivatePair = (high: number, low: number) =>
    isPrivateV4(`${high >> 8}.${high & 0xff}.${low >> 8}.0`);
  // Gateways to the older network, which may lead into the own one.
  if (first === 0x2002) return isPrivatePair(second, third);
  if (first === 0x64 && second === 0xff9b) return isPrivatePair(seventh, last);
  if (groups.slice(0, 5).some((group) => group !== 0)) return false;
  if (sixth === 0 && seventh === 0 && last <= 1) return true;
  const holdsV4 = sixth === 0 || sixth === 0xffff;
  return holdsV4 && isPrivatePair(seventh, last);
}

/** Takes addresses as they stand in URLs too. A name or anything else that is no address is not private. */
export function isPrivateAddress(value: unknown): boolean {
  if (typeof value !== "string") return false;
  const address = value.replace(/^\[|\]$/g, "").replace(/%.*/s, "");
  const version = isIP(address);
  return version === 4 ? isPrivateV4(address) : version === 6 && isPrivateV6(address);
}

/** What one person may hold: a single address, but of IPv6 a whole network of them. */
export function networkOf(address: string): string {
  if (isIP(address) !== 6) return address;
  const groups = groupsOf(address);
  // An older address that is written in the newer form.
  return groups.slice(0, 5).every((group) => group === 0) ? address : groups.slice(0, 4).join(":");
}

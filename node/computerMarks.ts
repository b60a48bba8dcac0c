/**
 * What tells this computer from one that got a copy of its disk: the addresses that its network hardware was made with,
 * and without any the id that the system gave itself. A backup that comes back to the same computer finds them unchanged.
 */
import { readdir, readFile, realpath } from "node:fs/promises";
import { join } from "node:path";
import { sha256Hex } from "./sha256Hex.ts";

export interface ComputerMarks {
  /** Of what is built in. */
  network: string[];
  system: string[];
}

const readLine = (path: string) =>
  readFile(path, "utf8").then(
    (text) => text.trim(),
    () => "",
  );

/** Undefined for an interface without hardware, or one that shows another address than its own. */
async function readAddress(folder: string): Promise<{ address: string; isPlugged: boolean } | undefined> {
  const device = await realpath(join(folder, "device")).catch(() => undefined);
  if (device === undefined) return undefined;
  const isOwn = (await readLine(join(folder, "addr_assign_type"))) === "0";
  // A wireless card goes by random addresses, and its chip names the real one.
  const address =
    (await readLine(join(folder, "phy80211/macaddress"))) ||
    (isOwn ? await readLine(join(folder, "address")) : "");
  return address === "" ? undefined : { address, isPlugged: device.includes("/usb") };
}

export async function readComputerMarks(root = "/"): Promise<ComputerMarks> {
  const folder = join(root, "sys/class/net");
  const names = await readdir(folder).catch(() => []);
  const all = (await Promise.all(names.map((name) => readAddress(join(folder, name))))).flatMap(
    (found) => found ?? [],
  );
  const addressesOf = (wanted: { isPlugged: boolean }) =>
    all.flatMap(({ address, isPlugged }) => (isPlugged === wanted.isPlugged ? address : []));
  const system = await readLine(join(root, "etc/machine-id"));
  // Hashed, since these lie in a file that backups take along.
  const marks = (values: string[]) => values.map((value) => sha256Hex(`computer ${value}`).slice(0, 24));
  return {
    network: marks(addressesOf({ isPlugged: false })),
    // What is plugged in may be elsewhere tomorrow, and is all there is while a built-in card is off.
    system: marks([system, ...addressesOf({ isPlugged: true })].filter(Boolean)),
  };
}

/** Only where both are known and have nothing in common: a card may be replaced, and a system installed anew. */
export function isOtherComputer(before: ComputerMarks, now: ComputerMarks): boolean {
  const kind = before.network.length + now.network.length > 0 ? "network" : "system";
  return (
    before[kind].length > 0 && now[kind].length > 0 && !before[kind].some((mark) => now[kind].includes(mark))
  );
}

/*
 * Checks when the marks of two computers count as different. Each case builds a small imitation of
 * the system's folders under a temporary root, has the real reader take its marks, and compares
 * them with those of one laptop. That laptop has a built-in wireless card, a dock on USB and a
 * bridge without hardware, so each kind of interface takes part.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { isOtherComputer, readComputerMarks } from "./computerMarks.ts";

interface Card {
  address: string;
  /** As the kernel counts: 0 for the card's own address, 3 for one that was set. */
  assigned?: number;
  chip?: string;
  /**
   * Becomes part of the device's path: "usb1" makes the card count as plugged in, and "virtual"
   * leaves out the device link, so that the reader skips the interface.
   */
  bus?: string;
}

async function marksOf(systemId: string, cards: Record<string, Card>) {
  const root = mkdtempSync(join(tmpdir(), "computer-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  mkdirSync(join(root, "etc"));
  writeFileSync(join(root, "etc/machine-id"), `${systemId}\n`);
  for (const [name, { address, assigned = 0, chip, bus = "pci" }] of Object.entries(cards)) {
    const [folder, device] = [join(root, "sys/class/net", name), join(root, "devices", bus, name)];
    for (const made of [folder, device]) mkdirSync(made, { recursive: true });
    writeFileSync(join(folder, "address"), `${address}\n`);
    writeFileSync(join(folder, "addr_assign_type"), `${assigned}\n`);
    if (bus !== "virtual") symlinkSync(device, join(folder, "device"));
    if (!chip) continue;
    mkdirSync(join(folder, "phy80211"));
    writeFileSync(join(folder, "phy80211/macaddress"), `${chip}\n`);
  }
  return readComputerMarks(root);
}

test("a copied disk is on another computer, and a backup or a new system on the same one is not", async () => {
  const wifi = (chip: string, address = chip) => ({ wlan0: { address, assigned: 3, chip } });
  const dock = { dock0: { address: "0d", bus: "usb1" } };
  const bridge = { br0: { address: "bb", bus: "virtual" } };
  const laptop = await marksOf("one", { ...wifi("a1"), ...dock, ...bridge });
  const isOther = async (systemId: string, cards: Record<string, Card>) =>
    isOtherComputer(laptop, await marksOf(systemId, cards));

  // The chip decides: b2 shares nothing with a1, although the id and the dock are the same.
  expect(await isOther("one", { ...wifi("b2"), ...dock, ...bridge })).toBe(true);
  // The shown address 77 is passed over, since the chip still says a1.
  expect(await isOther("one", wifi("a1", "77"))).toBe(false);
  expect(await isOther("two", { ...wifi("a1"), eth0: { address: "e1" } })).toBe(false);
  // Nothing to go by: its card hides, or has no driver yet.
  expect(await isOther("two", { eth0: { address: "99", assigned: 3 } })).toBe(false);
  // A dock counts among the system marks, so one side has no network mark at all, and the answer
  // is no in both directions.
  expect(await isOther("one", dock)).toBe(false);
  expect(isOtherComputer(await marksOf("one", dock), laptop)).toBe(false);

  // With a bridge alone neither side has a network mark, and the id decides.
  const container = await marksOf("one", bridge);
  expect(isOtherComputer(container, await marksOf("one", bridge))).toBe(false);
  expect(isOtherComputer(container, await marksOf("two", bridge))).toBe(true);
});

/*
 * Restarts one computer under another label and checks that its entry among the personal vault's
 * holders takes the new label through a single event.
 */
import { expect, onTestFinished, test } from "vitest";
import { createTestDevice, removeTestDevice } from "../vault/testing/testDevice.ts";
import { tellOwnName } from "./ownDevices.ts";

test("a renamed computer has its new name in the vault after the next start, and writes it once", async () => {
  const computer = createTestDevice({ deviceLabel: "ubuntu" });
  onTestFinished(() => removeTestDevice(computer));
  const { vaultId } = await computer.store.ensurePersonalVault();
  const renamed = computer.restart({ deviceLabel: "study" });
  // The second round finds the label equal already, so it must not write another holder-renamed
  // event.
  for (const _ of ["start", "next start"]) await tellOwnName(renamed);
  const { keyHolders } = await renamed.getVault(vaultId);
  expect(keyHolders).toMatchObject([{ label: "study" }]);
  expect(computer.events.filter((type) => type === "holder-renamed")).toHaveLength(1);
});

/*
 * Runs the agreements store on a temporary folder to check that forgetting takes hold at once and
 * that later saves reach the disk.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createSyncAgreements } from "./syncAgreements.ts";

test("a pass that begins while all agreements are forgotten finds none of them", async () => {
  const folder = mkdtempSync(join(tmpdir(), "agreements-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const agreements = createSyncAgreements(folder);
  const earlier = await agreements.replicaOf("docs");
  await agreements.save("docs");
  // Left without await, so that the next replicaOf runs while the removal is still going on.
  const forgetting = agreements.forgetAll();
  const replica = await agreements.replicaOf("docs");
  expect(replica).not.toBe(earlier);
  await forgetting;
  await agreements.save("docs");
  expect(await createSyncAgreements(folder).replicaOf("docs")).toBe(replica);
});

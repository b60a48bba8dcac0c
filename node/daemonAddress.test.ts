/*
 * Checks which socket name a user gets in a shared temporary folder, using the folder's real owner
 * as one user and the next id as another, since the choice rests on who owns the files there.
 */
import { mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { resolveEndpoint } from "./daemonAddress.ts";

test("a second user of the computer gets a socket of their own, and keeps it", () => {
  const folder = mkdtempSync(join(tmpdir(), "endpoint-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const { uid } = statSync(folder);
  const socketOf = (user: number) => basename(resolveEndpoint({ env: {}, folder, uid: user }));
  expect(socketOf(uid + 1)).toBe("driftwell.sock");

  writeFileSync(join(folder, "driftwell.sock"), "");
  // The file belongs to `uid`, so only the other user has to move to a name with an id.
  expect([socketOf(uid), socketOf(uid + 1)]).toEqual(["driftwell.sock", `driftwell-${uid + 1}.sock`]);

  rmSync(join(folder, "driftwell.sock"));
  // The usual name is free again, but this user's own socket still exists and wins.
  writeFileSync(join(folder, `driftwell-${uid}.sock`), "");
  expect(socketOf(uid)).toBe(`driftwell-${uid}.sock`);
});

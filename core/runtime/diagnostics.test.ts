/*
 * Checks that an error is found by either of its codes, whatever the case and surrounding spaces,
 * and that unknown or absent codes find nothing. The doctor must pass all three checks here.
 */
import { expect, test } from "vitest";
import { lookupDesktopError, runDesktopDoctor } from "./diagnostics.ts";

test.each([
  [" e_crvd_vault_sealed ", "E_CRVD_VAULT_SEALED"],
  ["crvd-run-1002", "E_CRVD_RUNTIME_OFFLINE"],
  ["E_INTERNAL", undefined],
  [undefined, undefined],
])("looks up %j", (code, found) => expect(lookupDesktopError(code)?.code).toBe(found));

test("the doctor finds the core process healthy", () => {
  const report = runDesktopDoctor();
  expect(report.checks.map(({ status }) => status)).toEqual(["ok", "ok", "ok"]);
  expect(report).toMatchObject({ healthy: true, app: "corvane-desktop" });
  expect(report.elapsedMs).toBeGreaterThanOrEqual(1);
});

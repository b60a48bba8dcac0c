/*
 * Runs askVendors against the test vendors with one Google model taken away, and checks the lines
 * it prints and the number of failures it returns.
 */
import { expect, onTestFinished, test } from "vitest";
import { GEMINI } from "#node/vendors/testing/sampleModels.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { askVendors } from "./askVendors.ts";

test("each model is asked in every way, and what failed is told in the vendor's words, without the key", async () => {
  const vendors = await startTestVendors();
  onTestFinished(vendors.stop);
  const { google } = vendors.liveModels;
  // The model has to be in the list: for an index of -1, splice would take the last one instead.
  google.splice(google.indexOf(GEMINI), 1);
  const lines: string[] = [];
  const env = { GOOGLE_API_KEY: TEST_KEY, CORVANE_VENDOR_URL_GOOGLE: vendors.origins.google };
  // Counts failed ways and not models, so the one missing model adds several.
  expect(await askVendors(env, (line) => lines.push(line))).toBeGreaterThanOrEqual(4);
  const printed = lines.join("\n");
  expect(printed).toContain(`${GEMINI}: plain FAILED, streamed FAILED`);
  expect(printed).toContain(`${GEMINI} is no longer available to new users`);
  expect(printed).toMatch(
    /Google · gemini-4-argon: plain ok, streamed ok, picture ok, search ok, tool ok, session ok, schema ok \(\$0\.0/,
  );
  expect(printed).not.toContain(TEST_KEY);
});

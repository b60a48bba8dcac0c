/*
 * Holds three places that name vendors against the full list of vendor ids. Each row pairs what a
 * place takes with what it leaves out on purpose, and the two together must give that list.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { TEAM_KEY_VENDORS } from "#common/people/teams.ts";
import { KEY_VENDOR_IDS, type KeyVendorId, keyVendorOf } from "#common/vendors.ts";
import { KEY_VENDORS } from "#src/pages/vendors/keyVendors.ts";

/**
 * Read as plain text: a vendor counts as explained when its label stands anywhere in the article.
 */
const HELP = readFileSync(join(import.meta.dirname, "../common/help/articles/byok-setup.md"), "utf8");

/** A new vendor belongs into the list itself or, where its keys are not taken, beside it. */
test.each<[string, taken: readonly KeyVendorId[], notTaken: readonly KeyVendorId[]]>([
  ["the web app", KEY_VENDORS.map(({ id }) => id), ["azure"]],
  ["the help on keys", KEY_VENDOR_IDS.filter((id) => HELP.includes(keyVendorOf(id).label)), ["azure"]],
  ["a team", TEAM_KEY_VENDORS, ["perplexity", "fireworks", "cerebras", "cohere", "azure"]],
])("%s knows a vendor's keys, or was decided not to", (_, taken, notTaken) => {
  // Sorted, so order is free, but duplicates still count: a vendor in both lists fails as surely
  // as one in neither.
  expect([...taken, ...notTaken].sort()).toEqual(KEY_VENDOR_IDS.toSorted());
});

/*
 * Checks vendors' labels, even for "constructor", which a bare lookup in an object finds
 * inherited.
 */
import { expect, test } from "vitest";
import { vendorLabel } from "./vendors.ts";

test.each([
  ["xai", "xAI"],
  ["together", "Together AI"],
  ["acme-cloud", "Acme Cloud"],
  ["constructor", "Constructor"],
  [undefined, ""],
])("%s is called %j", (id, label) => expect(vendorLabel(id)).toBe(label));

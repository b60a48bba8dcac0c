/*
 * Checks that the default model of each private mode vendor, azure aside, is in the catalogue and
 * not marked deprecated there.
 */
import { expect, test } from "vitest";
import { PROVIDER_VENDORS, providerOf } from "../../core/privatemode/providers.ts";
import { findModel } from "./catalogue.ts";

test.each(PROVIDER_VENDORS.filter((vendor) => vendor !== "azure"))(
  "private mode asks %s for a model that the catalogue offers as current",
  (vendor) => {
    expect(findModel(vendor, providerOf(vendor)?.defaultModel ?? "")).toMatchObject({ deprecated: false });
  },
);

/*
 * Takes each vendor's default model, azure's aside, and expects the catalogue to know it and not
 * to mark it deprecated.
 */
import { expect, test } from "vitest";
import { findModel } from "#node/vendors/catalogue.ts";
import { PROVIDER_VENDORS, providerOf } from "./providers.ts";

test.each(PROVIDER_VENDORS.filter((vendor) => vendor !== "azure"))(
  "private mode asks %s for a model that the catalogue offers as current",
  (vendor) => {
    expect(findModel(vendor, providerOf(vendor)?.defaultModel ?? "")).toMatchObject({ deprecated: false });
  },
);

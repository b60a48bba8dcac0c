/** The vendors that the settings name, in one order on all pages. */
import type { OfferedModel } from "#common/api/models.ts";
import { vendorLabel } from "#common/vendors.ts";

export type VendorChoice = readonly [id: string, label: string];

const USUAL_VENDORS = ["anthropic", "openai", "google", "deepseek", "openrouter"];

export const canAnswer = (models: readonly OfferedModel[], vendor: string): boolean =>
  models.some((model) => model.vendor === vendor && model.available);

/** The usual ones, then whoever else can answer the account or was chosen before. */
export const listVendorChoices = (
  models: readonly OfferedModel[] = [],
  chosen: readonly string[] = [],
): VendorChoice[] => {
  const answering = models.filter(({ available }) => available).map(({ vendor }) => vendor);
  return [...new Set([...USUAL_VENDORS, ...answering, ...chosen])].map((id) => [id, vendorLabel(id)]);
};

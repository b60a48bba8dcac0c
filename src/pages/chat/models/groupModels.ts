/** The groups of the composer's model picker. */
import { isLocalVendor, vendorLabel } from "#common/vendors.ts";
import { vendorRank } from "../../../lib/chat/models.ts";
import type { ModelDescriptor } from "../../../lib/preferences/modelFilter.ts";

/**
 * One heading of the picker with the models below it; a group always holds at least one model,
 * because groups are made from the models themselves.
 */
export interface VendorGroup {
  vendor: string;
  label: string;
  models: ModelDescriptor[];
}

/** The vendors that the user has pinned come first; models keep the catalogue's order. */
export function groupModelsByVendor(
  models: readonly ModelDescriptor[],
  isPinned: (vendor: string) => boolean = () => false,
): VendorGroup[] {
  // An empty vendor counts as "other" here, for the grouping and the filter alike, so such a model
  // still lands in a group.
  const vendorOf = (model: ModelDescriptor) => model.vendor || "other";
  // The sort compares pins first: if only `other` is pinned, 1 - 0 is positive and `other` moves
  // ahead. Rank, label and vendor id then break ties in turn.
  return [...new Set(models.map(vendorOf))]
    .map((vendor) => ({
      vendor,
      label: isLocalVendor(vendor) ? `Local (${vendorLabel(vendor)})` : vendorLabel(vendor),
      models: models.filter((model) => vendorOf(model) === vendor),
    }))
    .sort(
      (one, other) =>
        Number(isPinned(other.vendor)) - Number(isPinned(one.vendor)) ||
        vendorRank(one.vendor) - vendorRank(other.vendor) ||
        one.label.localeCompare(other.label) ||
        one.vendor.localeCompare(other.vendor),
    );
}

/** The model vendors as the user knows them. */
import { createTextFilter } from "#common/foldText.ts";
import { vendorDescription, vendorLabel } from "#common/vendors.ts";
import type { Connection } from "../../lib/bridge/index.ts";

export const matchesProvider = ({ vendor }: Pick<Connection, "vendor">, search: string): boolean =>
  createTextFilter(search)(`${vendor} ${vendorLabel(vendor)} ${vendorDescription(vendor)}`);

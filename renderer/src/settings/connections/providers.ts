/** The model vendors as the user knows them. */
import { vendorDescription, vendorLabel } from "#common/vendors.ts";
import type { Connection } from "../../lib/bridge/index.ts";

export const matchesProvider = ({ vendor }: Pick<Connection, "vendor">, search: string): boolean =>
  `${vendor} ${vendorLabel(vendor)} ${vendorDescription(vendor)}`
    .toLowerCase()
    .includes(search.toLowerCase());

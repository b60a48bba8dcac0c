/** What the vendors say of their models, and the server on this computer of its own. */
import { createLocalModels } from "#node/vendors/localModels.ts";
import { createModelLists } from "#node/vendors/modelLists.ts";
import type { ServiceContext } from "../../context.ts";

export const createVendorLists = ({ config, now }: ServiceContext) =>
  createModelLists({ origins: config.vendorOrigins, now });

export const createServersModels = ({ config }: ServiceContext) =>
  createLocalModels({ origin: config.vendorOrigins.ollama });

/** The request that refines a draft. */
import type { composerApi, EnhanceBody } from "#common/api/composer.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import type { DraftName } from "../../../lib/chat/outbound.ts";
import { getVendorKeys } from "../../../lib/vault/vendorKeys.ts";

export type { PromptEnhanceReply } from "#common/api/composer.ts";

export type RefineChoice = Pick<EnhanceBody, "operation"> &
  Partial<Pick<EnhanceBody, "sub_option" | "target_vendor">>;

const call = clientFor<typeof composerApi>();

/** The keys go along, because before the first turn the service has none of the user's. */
export const enhancePrompt = (draft: DraftName, text: string, choice: RefineChoice) =>
  call("POST /v1/prompt/enhance", {
    body: { ...draft, text, ...choice, privacy_mode: "smart", endpoints: getVendorKeys() },
  });

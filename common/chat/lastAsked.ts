/** Whose a conversation is: that of the model that was asked last, but for what was asked aside. */
import { isVendorId } from "../vendors.ts";

interface Said {
  readonly role?: unknown;
  readonly vendor?: unknown;
  readonly model?: unknown;
  /** Of a question that was asked again for another model. */
  readonly repeats?: unknown;
}

/** An answer that was stopped or broke off names its vendor in the model alone, as "vendor:model". */
function vendorOf({ vendor, model }: Said): string | undefined {
  if (typeof vendor === "string" && vendor) return vendor;
  const colon = typeof model === "string" ? model.indexOf(":") : -1;
  const named = String(model).slice(0, colon);
  return colon > 0 && isVendorId(named) ? named : undefined;
}

/** Whether a model on this computer gave the answer, or was to answer the question. */
export const isFromHere = (message: Said): boolean => vendorOf(message) === "ollama";

/** "vendor:model". The window names the model alone. */
export const pinOfAnswer = ({
  vendor,
  model,
}: Record<"vendor" | "model", string | null | undefined>): string =>
  model?.startsWith(`${vendor}:`) ? model : [vendor, model].filter(Boolean).join(":");

/**
 * The model that has the conversation, whether its answer is whole, was stopped or never began. Who asks one question again
 * of a vendor's model has sent it what stood before that question, and nothing that a model on this computer was told later.
 * So these answers don't make the conversation the vendor's.
 */
export function findLastAsked(messages: readonly Said[]): { vendor: string; model: string } | undefined {
  let isAside = false;
  let last: { vendor: string; model: string } | undefined;
  for (const message of messages) {
    if (message.role === "user") isAside = Boolean(message.repeats);
    const vendor = vendorOf(message);
    if (!vendor || (isAside && last?.vendor === "ollama" && vendor !== "ollama")) continue;
    last = { vendor, model: typeof message.model === "string" ? message.model : "" };
  }
  return last;
}

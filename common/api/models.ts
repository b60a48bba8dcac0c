/** The models that can be chosen. */
import { type Contract, reply } from "./contract.ts";

interface Switch {
  supported: boolean;
}

interface Range extends Switch {
  min: number;
  max: number;
  step: number;
  default: number;
}

export type OfferedModel = {
  vendor: string;
  model_id: string;
  display_name: string;
  label: string;
  /** The operator's shared key or a team's key reaches it, or it answers on the service's own computer. */
  keyless_allowed: boolean;
  byok_only: boolean;
  /** The service has a key for it at the moment: a remembered one of the caller, a team's or the shared one. */
  available: boolean;
  /** The account lets its vendor, or whoever made it, answer nothing. */
  blocked?: boolean;
  secondary: boolean;
  tier: string;
  free: boolean;
  deprecated: boolean;
  capabilities: string[];
  context_window: number | null;
  /** How long the account's answers have typically taken. */
  latency_ms: number | null;
  pricing: {
    input_per_mtok: number | null;
    output_per_mtok: number | null;
    free: boolean;
    is_estimate?: boolean;
  };
  /** Without a limit of its own, an answer is as long as it takes. */
  options: Record<"temperature" | "top_p", Range> & { max_output_tokens: Omit<Range, "default"> } & Record<
      "vision" | "pdf_input" | "tools" | "web_search",
      Switch
    > & {
      reasoning: Switch & { values: string[]; default: string };
    };
};

export const modelsApi = {
  "GET /v1/models": {
    access: "public",
    reply: reply<{
      models: OfferedModel[];
      /** The operator has set one; a team's key allows keyless models too. */
      has_shared_key: boolean;
      /** A model on the service's computer would answer, if there were one. */
      offers_local_models: boolean;
      keyless_allowed_models: string[];
      keyless_default_model: string | null;
    }>(),
  },
} satisfies Contract;

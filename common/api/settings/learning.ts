/** What the service has learned from an account's ratings, and how to erase it. */
import type { BanditState } from "../../learning.ts";
import { type Contract, emptyReply, reply } from "../contract.ts";

/**
 * Pairs each method-and-path key with who may call it and the shape of its reply, so that reading
 * learned state or datasets and erasing them rest on the same typed table.
 */
export interface EvalDataset {
  id: string;
  name: string;
  size: number;
  source: string;
  built_at?: string;
}

/**
 * `satisfies` checks each entry against Contract while keeping the literal keys and reply types,
 * which an annotation would widen.
 */
export const learningApi = {
  "GET /v1/telemetry/bandit-state": { access: "account", reply: reply<{ states: BanditState[] }>() },
  "DELETE /v1/telemetry/bandit-state/:taskClass": { access: "account", reply: emptyReply },
  "DELETE /v1/telemetry/crowd-wisdom": { access: "account", reply: emptyReply },

  "GET /v1/eval-datasets": { access: "account", reply: reply<EvalDataset[]>() },
  "DELETE /v1/eval-datasets/consent": { access: "account", reply: emptyReply },
} satisfies Contract;

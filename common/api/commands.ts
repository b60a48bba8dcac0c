/** The vendor, model and strategy that an account's clients share, changed by a sentence or by hand. */
import { z } from "zod";
import { type Contract, reply } from "./contract.ts";
import { requiredText } from "./schemas.ts";

/** A change of the shared settings. */
export interface SettingsEvent {
  /**
   * Any text fits here, so a reader needs a fallback for a value that it doesn't know.
   */
  readonly type: string;
  readonly surface: string;
  readonly at: string;
}

/**
 * `{}` is a valid body for execute: `surface` becomes "web" and `idempotencyKey` an empty text.
 * `args` passes unchecked, so its reader must narrow it first. A conflict comes as a `status` in
 * the reply. `provider_output` has no length limit of its own; the usual 1 MiB for a body bounds
 * it.
 */
export const commandsApi = {
  "GET /v1/commands/state": {
    access: "account",
    reply: reply<{ state: object; events: readonly SettingsEvent[] }>(),
  },
  "POST /v1/commands/execute": {
    access: "account",
    body: z.object({
      protocolVersion: z.number().optional(),
      commandId: z.string().optional(),
      confirmed: z.boolean().optional(),
      args: z.unknown().optional(),
      surface: z.string().max(32).default("web"),
      idempotencyKey: z.string().default(""),
      expectedRevision: z.number().optional(),
    }),
    reply: reply<{ status: "completed" | "conflict"; changed: boolean; replayed: boolean; state: object }>(),
  },
  "POST /v1/commands/resolve": {
    access: "account",
    body: z.object({ prompt: requiredText(4_000), provider_output: z.string().optional() }),
    reply: reply<{ status: string; processing: { location: string; provider: string } }>(),
  },
} satisfies Contract;

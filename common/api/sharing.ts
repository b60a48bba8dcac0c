/** What people share by a link. */
import { z } from "zod";
import { type Contract, rawReply, reply } from "./contract.ts";
import { requiredText } from "./schemas.ts";

/**
 * Defines two ways to share: an encrypted link, whose iv and tag are read apart from its raw blob,
 * and a receipt, sent as plain text. Creating either needs an account, while reading by id is
 * public. The hex helper counts characters, not bytes, so a limit of 32 allows 16 bytes; it
 * refuses empty text, an odd length and capitals.
 */
const hex = (max: number) =>
  z
    .string()
    .max(max)
    .regex(/^(?:[0-9a-f]{2})+$/);

/**
 * mode, synthesized_answer and council_responses are required here although a request may omit
 * them: its defaults fill in "council", an empty string and an empty list.
 */
export interface Receipt {
  readonly mode: "council" | "debate";
  readonly prompt: string;
  readonly synthesized_answer: string;
  readonly council_responses: readonly { vendor: string; model?: string | undefined; content: string }[];
}

/**
 * The limits are meant to be read together: 15,000,000 base64 characters stay below the 16,777,216
 * bytes allowed for the body, leaving room for the other fields.
 */
export const sharingApi = {
  /** The key stays with the client, which puts it into the link. */
  "POST /v1/social/share/link": {
    access: "account",
    maxBodyBytes: 16 * 1_024 * 1_024,
    fileIn: "ciphertext",
    body: z.object({
      iv: hex(64),
      authTag: hex(32),
      /** In base64. */
      ciphertext: z.string().min(1).max(15_000_000),
      tool: z.string().max(64).optional(),
    }),
    reply: reply<{ id: string }>(),
  },
  "GET /v1/social/share/link/:id": {
    access: "public",
    reply: reply<{ iv: string; authTag: string; tool?: string }>(),
  },
  "GET /v1/social/share/blob/:id": { access: "public", reply: rawReply },
  "POST /v1/shares/receipt": {
    access: "account",
    maxBodyBytes: 16 * 1_024 * 1_024,
    body: z.object({
      mode: z.enum(["council", "debate"]).default("council"),
      /** The link ends when this conversation is deleted. */
      session_id: z.string().max(200).optional(),
      privacy_mode: z.string().optional(),
      confirm_public_share: z.boolean().optional(),
      prompt: requiredText(100_000),
      synthesized_answer: z.string().max(200_000).default(""),
      council_responses: z
        .array(
          z.object({
            vendor: z.string().max(64).default("model"),
            model: z.string().max(128).optional(),
            content: z.string().max(200_000),
          }),
        )
        .max(20)
        .default([]),
    }),
    reply: reply<{ share_id: string }>(),
  },
  "GET /v1/shares/receipt/:id": { access: "public", reply: reply<Receipt & { attribution_url: string }>() },
} satisfies Contract;

/** Privacy packs: installing and trying one, and checking and signing a manifest. They are published like any item. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "./contract.ts";
import { jsonObject } from "./schemas.ts";

/**
 * Measured on the one text sent to the test route, which may hold up to 50,000 characters.
 */
export interface PackTestResult {
  readonly spans_redacted: number;
  readonly latency_ms: number;
  readonly redacted_text: string;
}

/**
 * 1,048,576 bytes. Both routes that take a manifest set it, since neither `z.unknown()` nor
 * `jsonObject` bounds the size of what they accept.
 */
const maxBodyBytes = 1_024 * 1_024;

/**
 * Checking takes a manifest of any type, so one that is not an object can still be answered with
 * `valid` and `errors`; signing refuses it at the body. The signing reply holds either `signature`
 * or `error`, so callers test which key is there. An install without `version` asks for "latest",
 * and a key pair is made only when `confirmed` is true.
 */
export const privacyPacksApi = {
  "GET /v1/pseudonymize/packs/installed": {
    access: "account",
    reply: reply<{ packs: { slug: string; name: string; version: string }[] }>(),
  },
  "POST /v1/pseudonymize/packs/:slug/install": {
    access: "account",
    isIdempotent: true,
    isHeavy: true,
    body: z.object({ version: z.string().default("latest") }),
    reply: reply<{ message: string }>(),
  },
  "DELETE /v1/pseudonymize/packs/:slug": { access: "account", reply: emptyReply },
  "POST /v1/pseudonymize/packs/:slug/test": {
    access: "account",
    isHeavy: true,
    body: z.object({ text: z.string().max(50_000) }),
    reply: reply<PackTestResult>(),
  },
  "POST /v1/pseudonymize/packs/validate-manifest": {
    access: "account",
    isHeavy: true,
    body: z.object({ manifest: z.unknown() }),
    reply: reply<{ valid: boolean; errors: string[] }>(),
    maxBodyBytes,
  },
  /** The service keeps the public half of a key, never the private one. */
  "POST /v1/pseudonymize/keys/generate": {
    access: "account",
    body: z.object({ confirmed: z.literal(true) }),
    reply: reply<{ private_key_base64: string; public_key_base64: string }>(),
  },
  "POST /v1/pseudonymize/packs/sign-manifest": {
    access: "account",
    body: z.object({ manifest: jsonObject, private_key_base64: z.string().max(1_000) }),
    reply: reply<{ signature: string } | { error: string }>(),
    maxBodyBytes,
  },
} satisfies Contract;

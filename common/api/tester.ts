/** The tester programme: applications and accepted agreements. Both are stored with all fields that they bring. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "./contract.ts";
import { emailAddress, requiredText } from "./schemas.ts";

/**
 * Describes how someone reads the supplement, accepts it, signs up and confirms. Signing up and
 * confirming are public, while the supplement and its acceptance need an account.
 */
const CONFIRMATION_NEEDED = "Every confirmation is needed to take part.";
/**
 * Only the boolean true passes; false, the string "true" and a missing field all fail with the
 * same message.
 */
const confirmed = z.literal(true, CONFIRMATION_NEEDED);
const legalName = requiredText(200);

/**
 * hasOwnApiKey and apiKeyAck are not in the shape, so the refinement sees them only because the
 * loose object keeps unknown keys. With hasOwnApiKey true, apiKeyAck must be exactly true; without
 * it, apiKeyAck may be absent.
 */
export const testerApi = {
  "GET /api/tester/supplement": {
    access: "account",
    reply: reply<{ html: string; docUrl: string; versionLabel: string }>(),
  },
  "POST /api/tester/accept": {
    access: "account",
    body: z
      .looseObject({ legalName, dataAck: confirmed, ageConfirmed: confirmed, scrolledToEnd: confirmed })
      .refine((body) => !body.hasOwnApiKey || body.apiKeyAck === true, CONFIRMATION_NEEDED),
    maxBodyBytes: 65_536,
    reply: emptyReply,
  },
  "GET /api/tester/confirm": {
    access: "public",
    query: z.object({ id: z.string().optional() }),
    reply: emptyReply,
  },
  "POST /api/tester/signup": {
    access: "public",
    body: z.looseObject({
      email: emailAddress,
      legalName,
      isAdult: confirmed,
      notSanctioned: confirmed,
      agreedTerms: confirmed,
      dataAck: confirmed,
      voluntaryAck: confirmed,
    }),
    maxBodyBytes: 65_536,
    reply: reply<{ alreadyApproved?: true; message: string; canRegister?: true }>(),
  },
} satisfies Contract;

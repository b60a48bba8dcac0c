/** The user's memory for other AI tools: the protocol's endpoint, the same calls as actions, and the sign-in to both. */
import { z } from "zod";
import { type Contract, rawReply, reply } from "./contract.ts";
import { requiredText } from "./schemas.ts";

/** What a program can be allowed to do with the user's memory. */
export const MEMORY_RIGHTS = ["memory.read", "memory.write"] as const;
export type MemoryRight = (typeof MEMORY_RIGHTS)[number];

const text = z.string().max(2_000);

/** What a program asks for when it sends the user here. The names are OAuth's. */
const accessRequest = z.object({
  response_type: z.literal("code"),
  client_id: requiredText(200),
  redirect_uri: requiredText(2_000),
  code_challenge: z.string().regex(/^[\w-]{43}$/, "The program's request lacks a valid code challenge."),
  code_challenge_method: z.literal("S256"),
  state: text.optional(),
  scope: text.optional(),
  resource: text.optional(),
});
export type AccessRequest = z.output<typeof accessRequest>;

export interface AccessQuestion {
  /** As the program calls itself. */
  readonly program: string;
  /** Where the answer goes: a host, or "this computer". */
  readonly destination: string;
  readonly rights: readonly MemoryRight[];
}

const json = 16 * 1_024;

export const mcpApi = {
  "POST /mcp": { access: "program", reply: rawReply },
  /** The service keeps no streams open between calls. */
  "GET /mcp": { access: "program", reply: rawReply },
  "GET /mcp/actions/openapi.json": { access: "public", reply: rawReply },
  "POST /mcp/actions/:tool": { access: "program", reply: rawReply },

  "GET /.well-known/oauth-protected-resource": {
    access: "public",
    alias: ["GET /.well-known/oauth-protected-resource/mcp"],
    reply: rawReply,
  },
  "GET /.well-known/oauth-authorization-server": { access: "public", reply: rawReply },
  "POST /oauth/register": {
    access: "public",
    maxBodyBytes: json,
    body: z.object({
      redirect_uris: z.array(z.string().max(2_000)).min(1).max(10),
      client_name: z.string().trim().max(100).optional(),
    }),
    reply: rawReply,
  },
  /** A form, as OAuth has it. */
  "POST /oauth/token": { access: "public", maxBodyBytes: json, reply: rawReply },
  "GET /v1/program-access": {
    access: "account",
    admitsKeys: false,
    query: accessRequest,
    reply: reply<AccessQuestion>(),
  },
  "POST /v1/program-access": {
    access: "account",
    body: accessRequest.extend({ allow: z.boolean() }),
    reply: reply<{ redirect_to: string }>(),
  },
} satisfies Contract;

/** Who asks for access to a service that strangers reach, and the children whose parents agree. An operator decides. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { requiredText } from "../schemas.ts";

export interface AccessRequest {
  readonly email: string;
  readonly name: string;
  readonly asked_at: string;
}

export const accessApi = {
  "GET /v1/admin/access-requests": {
    access: "operator",
    audit: "access_requests.read",
    reply: reply<{ requests: AccessRequest[] }>(),
  },
  /** Sends the invitation. */
  "POST /v1/admin/access-requests/:email/approve": {
    access: "operator",
    audit: "access_request.approve",
    reply: emptyReply,
  },
  /** Tells the person nothing. */
  "DELETE /v1/admin/access-requests/:email": {
    access: "operator",
    audit: "access_request.decline",
    reply: emptyReply,
  },
  /** Declines all that were asked until then. */
  "DELETE /v1/admin/access-requests": {
    access: "operator",
    audit: "access_requests.decline",
    query: z.object({ until: z.iso.datetime() }),
    reply: emptyReply,
  },
  /** Allows the account of a child, who got the code. */
  "POST /v1/admin/parental-consents": {
    access: "operator",
    audit: "parental_consent.accept",
    body: z.object({ code: requiredText(128) }),
    reply: reply<{ email: string }>(),
  },
} satisfies Contract;

/** Who asks for access to a service that strangers reach. An operator decides. */
import { type Contract, emptyReply, reply } from "../contract.ts";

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
} satisfies Contract;

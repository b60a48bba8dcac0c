/** How the service refuses a request. Imports nothing of the service, so that every module can use it. */
import type { ContentfulStatusCode } from "hono/utils/http-status";
import { CodedError } from "#node/errors.ts";

export class Refusal extends CodedError {
  readonly status: ContentfulStatusCode;
  /** Stands beside `error` and `message` in the answer. */
  readonly fields: Record<string, unknown>;

  constructor(status: ContentfulStatusCode, code: string, message: string, fields = {}) {
    super(code, message);
    this.status = status;
    this.fields = fields;
  }
}

/** The message is shown to the user. */
export const refuse = (status: ContentfulStatusCode, code: string, message: string, fields?: object) =>
  new Refusal(status, code, message, fields);

export const badRequest = (message: string) => refuse(400, "invalid_request", message);

/** Also for what belongs to somebody else: a stranger must not learn that it exists. */
export const notFound = (message = "Not found.") => refuse(404, "not_found", message);

/** An invitation lets in whom it names, and nobody to whom its mail was passed on. */
export const sentToOther = () =>
  forbidden(
    "This invite was sent to another email address than this account's. Sign out and open its link again, or ask for one to this account's address.",
  );

export const forbidden = (message = "You may not do that.") => refuse(403, "forbidden", message);

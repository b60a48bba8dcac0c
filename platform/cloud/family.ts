/**
 * What a family of endpoints is made of. Each file in routes/ has one as its default export; a new file is served
 * without a change elsewhere.
 */
import type { Context, Hono } from "hono";
import type { ContentfulStatusCode } from "hono/utils/http-status";
import { asRecord, parseJson } from "../../common/normalise.ts";
import { CodedError } from "../../core/shared/errors.ts";
import type { Account } from "./accounts.ts";
import type { Services } from "./services.ts";
import type { Session } from "./sessions.ts";

export interface SignedIn {
  Variables: { account: Account; session: Session };
}

export interface Family {
  /** For everybody. Never answers 401: the web app would take it for the end of a session. */
  readonly open?: Hono;
  /** Reached only with a session, whose account the handlers find in the context. */
  readonly signedIn?: Hono<SignedIn>;
  /** What belongs to the account's export beside its records. */
  readonly exportOf?: (account: Account) => Record<string, unknown>;
}

export type CreateFamily = (services: Services) => Family;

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

export type Body = Record<string, unknown>;

/** The fields of the JSON body; none for a request without one. */
export async function bodyOf(c: Context): Promise<Body> {
  const text = await c.req.text();
  const body = text === "" ? {} : parseJson(text);
  if (body === undefined) throw refuse(400, "invalid_request", "The request is not valid JSON.");
  return asRecord(body);
}

/** A text that must be there. */
export function textIn(body: Body, field: string, max: number): string {
  const value = body[field];
  if (typeof value !== "string" || value.trim() === "")
    throw refuse(400, "invalid_request", `"${field}" is missing.`);
  if (value.length > max)
    throw refuse(400, "invalid_request", `"${field}" is longer than ${max} characters.`);
  return value;
}

/** For tests: the vendors' addresses for embeddings, which refuse what the real ones refuse. */
import { asRecord } from "#common/normalise.ts";
import type { VendorId } from "#common/vendors.ts";
import { at, records } from "../fields.ts";
import type { Refusal } from "./refusals.ts";

type Json = Record<string, unknown>;

/**
 * Google names the action after a colon at the path's end, so a path such as
 * /v1beta/models/x:embedContent matches whatever stands before it. For the others the whole path
 * must match.
 */
export const isForEmbeddings = (vendor: VendorId, { pathname }: URL): boolean =>
  vendor === "google"
    ? /:(?:batchEmbedContents|embedContent)$/.test(pathname)
    : pathname === "/v1/embeddings";

/**
 * Both numbers are exact in 32-bit floats, so the base64 form decodes to the same values as the
 * plain list.
 */
const VECTOR = [0.25, -0.5];
const refuse = (message: string): Refusal => ({ status: 400, body: { error: { message } } });

function answerGoogle({ pathname }: URL, body: Json): Refusal {
  const model = /(models\/[^:]+):/.exec(pathname)?.[1];
  const isBatch = pathname.endsWith(":batchEmbedContents");
  // A single request takes its model from the path unless the body names one. In a batch each
  // entry must name it, or the comparison below refuses it.
  const requests = isBatch ? records(body.requests) : [{ model, ...body }];
  if (requests.length === 0) return refuse("The request has no requests.");
  if (requests.some((one) => one.model !== model)) return refuse("The models must match.");
  // An empty first text is refused like a missing one.
  if (requests.some(({ content }) => !at(content, "parts", 0, "text"))) return refuse("content is required");
  const embeddings = requests.map(() => ({ values: VECTOR }));
  return { status: 200, body: isBatch ? { embeddings } : { embedding: embeddings[0] } };
}

const KNOWN = ["model", "input", "encoding_format", "dimensions", "user"];

export function answerEmbedding(vendor: VendorId, url: URL, body: Json): Refusal {
  if (vendor === "google") return answerGoogle(url, body);
  const unknown = Object.keys(body).find((name) => !KNOWN.includes(name));
  if (unknown) return refuse(`Unrecognized request argument supplied: ${unknown}`);
  if (!/embed/.test(String(body.model))) return refuse(`${body.model} makes no embeddings.`);
  // A lone string and a list both become a list, so one check serves both.
  const texts = [body.input].flat();
  if (texts.length === 0 || texts.includes("")) return refuse("'$.input' is invalid.");
  // Two floats of four bytes each make 8 bytes, thus 12 characters of base64.
  const embedding =
    body.encoding_format === "base64"
      ? Buffer.from(Float32Array.from(VECTOR).buffer).toString("base64")
      : VECTOR;
  const data = texts.map((_, index) => ({ object: "embedding", index, embedding }));
  const usage = { prompt_tokens: 7, total_tokens: 7 };
  return { status: 200, body: asRecord({ object: "list", data, model: body.model, usage }) };
}

/** The service's way to buckets and model servers that its users name. Sources, routines and webhooks reach the public web alone. */
import { createNamedFetch } from "#node/wayOut.ts";
import type { ServiceContext } from "../context.ts";
import { isPublicOrigin } from "../deployment.ts";

/** The hosts inside the operator's own network that accounts may name, with their ports. */
const INNER_HOSTS = "CORVANE_INNER_HOSTS";

export function createWayOut({ config }: ServiceContext) {
  const allowed = (config.env[INNER_HOSTS] ?? "").toLowerCase().split(/[\s,]+/);
  // Whoever uses a service that nobody else reaches may reach what runs beside it.
  const allowsInner = ({ host }: URL) => !isPublicOrigin(config.webOrigin) || allowed.includes(host);
  return { allowsInner, fetchNamed: createNamedFetch({ allowsInner }) };
}

/** The cloud service's endpoint that ties an identity to an account. */
import { settings } from "#node/settings.ts";
import { currentFetch } from "../shared/currentFetch.ts";
import type { DeviceAttestationClaim } from "./attestation.ts";

export interface AttestationClient {
  /** The service's reply, or a failure when it did not accept the claim. */
  submitAttestation(claim: DeviceAttestationClaim): Promise<unknown>;
}

/**
 * Counts for the whole exchange, the reading of the reply included. When it runs out, the promise
 * rejects.
 */
const PATIENCE_MS = 15_000;

export function createCorvaneApiClient({
  baseUrl = settings.apiOrigin,
  fetchImpl = currentFetch,
}: {
  baseUrl?: string;
  fetchImpl?: typeof fetch;
} = {}): AttestationClient {
  return {
    // The signature was made from the other three values, so they have to go out just as they were
    // signed; a fresh `issuedAt` here would no longer match it.
    async submitAttestation({ accountId, publicKey, issuedAt, keySignature }) {
      const reply = await fetchImpl(`${baseUrl}/v1/attestations/bind`, {
        method: "POST",
        headers: { "content-type": "application/json" },
        body: JSON.stringify({ accountId, publicKey, issuedAt, keySignature }),
        signal: AbortSignal.timeout(PATIENCE_MS),
      });
      // `fetch` also resolves for a 4xx or 5xx status, so without this line a refusal would pass
      // for a reply.
      if (!reply.ok) throw new Error(`corvane-api attestation bind failed with status ${reply.status}`);
      return reply.json();
    },
  };
}

export const createUnavailableApiClient = (): AttestationClient => ({
  submitAttestation: async () => {
    throw new Error("No attestation endpoint is configured for this client");
  },
});

/**
 * Signing in with an account elsewhere. Each provider needs a client of its own, set by `CORVANE_<NAME>_CLIENT_ID`
 * and `CORVANE_<NAME>_CLIENT_SECRET`.
 */
import { createHash } from "node:crypto";
import { asRecord, isRecord } from "#common/normalise.ts";
import { fetchKnown } from "#node/wayOut.ts";

export interface Identity {
  /** The provider's own name for somebody. Their address can change. */
  readonly subject?: string | undefined;
  readonly email: string;
  readonly name?: string | undefined;
}

interface Provider {
  readonly label: string;
  readonly authorize: string;
  readonly token: string;
  readonly scope: string;
  /** Only an address that the provider has confirmed says who somebody is. */
  identify(read: (url: string) => Promise<unknown>): Promise<Identity | undefined>;
}

/**
 * Takes a missing, null, empty or non-text field for absent, so the optional fields of an identity
 * are either real text or undefined.
 */
const textOf = (value: unknown) => (typeof value === "string" && value !== "" ? value : undefined);

/**
 * The keys become `ProviderId` and also shape the names of the environment variables, so a new
 * entry here is listed and looked up without further changes.
 */
const PROVIDERS = {
  google: {
    label: "Google",
    authorize: "https://accounts.google.com/o/oauth2/v2/auth",
    token: "https://oauth2.googleapis.com/token",
    scope: "openid email profile",
    async identify(read) {
      const { sub, email, email_verified, name } = asRecord(
        await read("https://openidconnect.googleapis.com/v1/userinfo"),
      );
      // Compared with `true` itself: a missing field or the text "true" identifies nobody.
      return email_verified === true
        ? { subject: textOf(sub), email: String(email), name: textOf(name) }
        : undefined;
    },
  },
  github: {
    label: "GitHub",
    authorize: "https://github.com/login/oauth/authorize",
    token: "https://github.com/login/oauth/access_token",
    scope: "read:user user:email",
    async identify(read) {
      const addresses = await read("https://api.github.com/user/emails");
      // An answer that is no list counts as an empty one. A single entry must be both primary and
      // verified, so a confirmed secondary address is not enough.
      const primary = (Array.isArray(addresses) ? addresses.filter(isRecord) : []).find(
        ({ primary, verified }) => primary === true && verified === true,
      );
      const { id, name } = asRecord(await read("https://api.github.com/user"));
      // The id comes as a number and the subject is text: 1234 becomes "1234". Without this check,
      // a missing id would become the text "undefined", the same for everybody.
      const subject = typeof id === "number" ? String(id) : undefined;
      return primary && { subject, email: String(primary.email), name: textOf(name) };
    },
  },
} as const satisfies Record<string, Provider>;

export type ProviderId = keyof typeof PROVIDERS;
export const providerLabel = (id: ProviderId): string => PROVIDERS[id].label;

/**
 * Holds for each request by itself. Signing in with GitHub makes three in a row, so their limits
 * add up to 45 seconds.
 */
const TIMEOUT_MS = 15_000;

function readClient(env: NodeJS.ProcessEnv, id: ProviderId) {
  const name = `CORVANE_${id.toUpperCase()}_CLIENT`;
  const [clientId, secret] = [env[`${name}_ID`], env[`${name}_SECRET`]];
  // Half a client counts as none, and so does an empty variable.
  return clientId && secret ? { clientId, secret } : undefined;
}

export const listConfiguredProviders = (env: NodeJS.ProcessEnv): ProviderId[] =>
  (Object.keys(PROVIDERS) as ProviderId[]).filter((id) => readClient(env, id));

export function createSignInProviders(options: { env: NodeJS.ProcessEnv; callback: string }) {
  const { env, callback } = options;
  const clientOf = (id: ProviderId) => readClient(env, id);
  // A refusal or a timeout rejects, which keeps it apart from the undefined of an unconfirmed
  // address.
  const call = async (url: string, init: RequestInit): Promise<unknown> => {
    const response = await fetchKnown(url, { ...init, signal: AbortSignal.timeout(TIMEOUT_MS) });
    if (!response.ok) throw new Error(`The sign-in provider answered with status ${response.status}.`);
    return response.json();
  };

  return {
    /** The provider's page; undefined where no client is set. */
    pageOf(id: ProviderId, state: string, verifier: string): string | undefined {
      const client = clientOf(id);
      if (!client) return undefined;
      // Only the verifier's hash travels through the browser. `identify` must get the same
      // verifier later, or the provider will not exchange the code.
      const query = new URLSearchParams({
        client_id: client.clientId,
        redirect_uri: callback,
        response_type: "code",
        scope: PROVIDERS[id].scope,
        state,
        code_challenge: createHash("sha256").update(verifier).digest("base64url"),
        code_challenge_method: "S256",
        // Who has used this browser before can still be signed in there.
        prompt: "select_account",
      });
      return `${PROVIDERS[id].authorize}?${query}`;
    },

    isSet: (id: ProviderId): boolean => clientOf(id) !== undefined,

    // Undefined means that no client is set or that the provider confirms no address.
    async identify(id: ProviderId, code: string, verifier: string): Promise<Identity | undefined> {
      const client = clientOf(id);
      if (!client) return undefined;
      // GitHub answers in form encoding unless JSON is asked for, and `call` parses only JSON. The
      // callback must equal the one that `pageOf` sent.
      const granted = await call(PROVIDERS[id].token, {
        method: "POST",
        headers: { accept: "application/json" },
        body: new URLSearchParams({
          grant_type: "authorization_code",
          code,
          redirect_uri: callback,
          client_id: client.clientId,
          client_secret: client.secret,
          code_verifier: verifier,
        }),
      });
      const headers = {
        authorization: `Bearer ${asRecord(granted).access_token}`,
        accept: "application/json",
      };
      // The provider's entry names only addresses; the token, time limit and status check come
      // with the reader.
      return PROVIDERS[id].identify((url) => call(url, { headers }));
    },
  };
}

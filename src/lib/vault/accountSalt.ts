/** The salt that an account's keys are made with, as the service keeps it. */
import type { signInApi } from "#common/api/account.ts";
import { clientFor } from "../api/clientFor.ts";
import { type Bytes, fromBase64 } from "../crypto/encoding.ts";

const call = clientFor<typeof signInApi>();

export async function fetchAccountSalt(email: string): Promise<Bytes> {
  const { argon2Salt } = await call("GET /v1/auth/salt", { query: { email } });
  return fromBase64(argon2Salt);
}

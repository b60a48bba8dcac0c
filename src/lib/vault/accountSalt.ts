/** The salt that an account's keys are made with, as the service keeps it. */
import { apiClient } from "../api/client.ts";
import { type Bytes, fromBase64 } from "../crypto/encoding.ts";

export async function fetchAccountSalt(email: string): Promise<Bytes> {
  const path = `/v1/auth/salt?email=${encodeURIComponent(email)}`;
  const reply = await apiClient.get<{ argon2Salt?: string }>(path);
  return fromBase64(reply?.argon2Salt ?? "");
}

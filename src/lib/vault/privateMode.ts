/** What an account in Private mode needs on this browser before its content opens. */
import type { SessionUser } from "../api/types.ts";
import { restoreEncryptionKey } from "../crypto/contentKey.ts";
import { hasLocalVault } from "./localVault.ts";

/** True while the content is under a passphrase of its own and not under the account's password. */
export const hasOwnPassphrase = (user: SessionUser): boolean =>
  user.encryption_mode === "private" && Boolean(user.encryption_salt);

/** What its user enters to open the account's keys in a browser that has none. */
export const nameSecret = (user: SessionUser | null): "passphrase" | "password" =>
  user && (hasOwnPassphrase(user) || !user.has_password) ? "passphrase" : "password";

/** True when neither this browser nor a vault on it has the key of a Private-mode account. */
export async function needsVaultSetup(user: SessionUser): Promise<boolean> {
  if (user.encryption_mode !== "private" || hasLocalVault()) return false;
  return !(await restoreEncryptionKey());
}

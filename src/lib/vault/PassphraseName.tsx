/**
 * The name under which password managers keep a passphrase. Without one, they offer to save it in place of the account's
 * password, and the next new password in place of the passphrase.
 */
import { authStore } from "../stores/auth.ts";

export function PassphraseName({ of = "Private mode" }: { of?: string }) {
  const email = authStore(({ user }) => user?.email);
  return (
    <input
      className="unseen"
      autoComplete="username"
      value={[of, email].filter(Boolean).join(", ")}
      readOnly
      tabIndex={-1}
      aria-hidden="true"
    />
  );
}

/** How the user signs in. */
import { Badge } from "#ui/index.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { SettingsRow } from "../parts/index.ts";

/**
 * Only an explicit `false` shows "No password yet"; a missing value counts as active, as in
 * PasswordCard. The value comes from the auth store here, not from a fresh load.
 */
export function SignInAccountsSection() {
  const user = authStore((state) => state.user);
  return (
    <div className="settings-stack">
      <SettingsRow label="Email / password" hint={user?.email || "—"}>
        {user?.has_password === false ? <Badge>No password yet</Badge> : <Badge tone="good">Active</Badge>}
      </SettingsRow>
      <p className="note">
        Additional sign-in providers (Google, GitHub) can be linked to your account. Coming soon.
      </p>
    </div>
  );
}

/** Whether the service keeps one of the user's vendor keys for what runs while no browser is open. */
import { vendorLabel } from "#common/vendors.ts";
import { SwitchRow, useAction } from "#ui/index.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { keepVendorKey, releaseVendorKey } from "../../lib/vault/ownKeys.ts";
import { useContentKey } from "../../lib/vault/useContentKey.tsx";

export const KEPT_KEY_TITLE = "Also for routines, agents and other programs";

/** Who can open a kept key, and what that changes for this account. */
export function KeptKeyNote() {
  const isPrivate = authStore((state) => state.user?.encryption_mode) === "private";
  return (
    <p className="note">
      The service then keeps the key, sealed, until you switch this off, and opens it for your own requests.
      Whoever runs the service could open it too.
      {isPrivate &&
        " Your account is end-to-end encrypted, and so far only you can open your keys: for this key you give that up. Your conversations stay as they are."}
    </p>
  );
}

interface KeptKeySwitchProps {
  vendor: string;
  /** Names the switch; the vendor where several stand in one list. */
  title?: string;
  isKept: boolean;
  onChanged(): unknown;
}

export function KeptKeySwitch({ vendor, title = KEPT_KEY_TITLE, isKept, onChanged }: KeptKeySwitchProps) {
  const [ensureContentKey, vaultDialogs] = useContentKey();
  const { busy, error, run } = useAction();
  const change = async (keeps: boolean) => {
    if (keeps && !(await ensureContentKey())) return;
    if (await run(() => (keeps ? keepVendorKey(vendor) : releaseVendorKey(vendor)))) await onChanged();
  };
  return (
    <div>
      <SwitchRow
        title={title}
        description={title === KEPT_KEY_TITLE ? vendorLabel(vendor) : undefined}
        checked={isKept}
        disabled={busy}
        onChange={change}
      />
      {error && (
        <p className="field__error" role="alert">
          {error}
        </p>
      )}
      {vaultDialogs}
    </div>
  );
}

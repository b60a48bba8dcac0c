/** Asks for the passphrase when Private mode was switched on elsewhere: without its key this chat could not be saved. */
import { useLoad } from "#ui/index.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { VaultSetupNeededDialog } from "../../../lib/vault/lazyDialogs.ts";
import { needsVaultSetup } from "../../../lib/vault/privateMode.ts";
import { syncVendorKeysFromServer } from "../../../lib/vault/vendorKeySync.ts";

export function PrivateKeyPrompt() {
  const user = authStore((state) => state.user);
  const isNeeded = useLoad(async () => user !== null && needsVaultSetup(user), {
    key: user?.encryption_salt,
  });
  if (!isNeeded.data) return null;
  return (
    <VaultSetupNeededDialog
      onResolved={() => {
        isNeeded.setData(false);
        void syncVendorKeysFromServer();
      }}
    />
  );
}

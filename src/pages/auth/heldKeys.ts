/** What a new password costs, which depends on the browser in which it is set. */
import { restoreEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { fetchSessionUser } from "../../lib/session.ts";
import { claimDeviceFor } from "../../lib/vault/deviceAccount.ts";
import { hasOwnPassphrase } from "../../lib/vault/privateMode.ts";

export interface HeldKeys {
  /** A signed-in change ends no application key. */
  isSignedIn: boolean;
  /** Carried: this browser encrypts them anew. Untouched: they are under a passphrase of their own. */
  vendorKeys: "carried" | "untouched" | "lost";
}

export async function findHeldKeys(): Promise<HeldKeys> {
  const user = await fetchSessionUser();
  if (!user) return { isSignedIn: false, vendorKeys: "lost" };
  // This page is open to visitors, so nobody has checked yet whose key the browser holds.
  await claimDeviceFor(user);
  if (hasOwnPassphrase(user)) return { isSignedIn: true, vendorKeys: "untouched" };
  return { isSignedIn: true, vendorKeys: (await restoreEncryptionKey()) ? "carried" : "lost" };
}

/** A session that ends takes the content key along, and many have not typed their passphrase since they chose it. */
const PASSPHRASE_NOTE =
  "Afterwards every device asks for the passphrase of end-to-end encryption again, and without it only a recovery code opens your private conversations. If you have neither, don't go on: first choose Shared as the encryption mode, under Privacy and data in the settings.";
const INTRUDER_NOTE =
  "If somebody else knew your password, open this link in a private window instead: then API keys and a Telegram chat that they may have connected end too.";

export function describeLoss({ isSignedIn, vendorKeys }: HeldKeys): string {
  if (!isSignedIn)
    return "You are not signed in here, so your API keys and a connected Telegram chat end, and the vendor keys that you saved without end-to-end encryption can't be opened any more. To keep them, open this link in a browser that is still signed in.";
  if (vendorKeys === "lost")
    return `Your API keys stay. This browser can't open your saved vendor keys, so you will have to enter them again. ${INTRUDER_NOTE}`;
  const kept = "Your API keys and saved vendor keys stay.";
  return `${kept} ${vendorKeys === "untouched" ? `${PASSPHRASE_NOTE} ` : ""}${INTRUDER_NOTE}`;
}

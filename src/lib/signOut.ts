/** A sign-out by hand: it also removes what waits on this device to be sent or saved. */
import { clearDrafts } from "./drafts/draftStore.ts";
import { removeFromOutbox } from "./history/outbox.ts";
import { authStore } from "./stores/auth.ts";

export async function signOutByHand(): Promise<void> {
  const forgotten = Promise.all([removeFromOutbox(), clearDrafts()]);
  await authStore.getState().logout();
  await forgotten;
}

/** A sign-out by hand: it also removes what waits on this device to be sent or saved. */
import { clearDrafts } from "./drafts/draftStore.ts";
import { removeFromOutbox } from "./history/outbox.ts";
import { authStore } from "./stores/auth.ts";

export const forgetUnsent = (): Promise<unknown> => Promise.all([removeFromOutbox(), clearDrafts()]);

/** The session ends at once, so that the caller can lead to another page before the guards do. */
export async function signOutByHand(): Promise<void> {
  const forgotten = forgetUnsent();
  await authStore.getState().logout();
  await forgotten;
}

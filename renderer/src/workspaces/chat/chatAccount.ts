/** The account that the chat asks with. What was said with one account must not go along with the next one's. */
import { errorText } from "#ui/index.ts";
import { accountBridge } from "../../lib/bridge/index.ts";
import { keepIfEqual } from "../../lib/daemonStatus.ts";
import type { OpenChat } from "./openChat.ts";
import type { ChatMode } from "./preferences.ts";

interface AccountOptions extends Pick<OpenChat, "store"> {
  changeMode(mode: ChatMode): void;
  clearConversation(): void;
}

export function createChatAccount({ store, changeMode, clearConversation }: AccountOptions) {
  const { getState: get, setState: set } = store;
  let lastEmail: string | undefined;

  async function askAccount(): Promise<boolean> {
    const account = keepIfEqual(get().account, await accountBridge.getStatus());
    const isThere = account?.state === "signed-in" && get().missing === "account";
    const wasSignedOut = get().account?.state === "signed-out";
    set(isThere ? { account, missing: null, error: "" } : { account });
    // Smart answers need an account. Who has just left it, or comes back without one, can go on asking.
    if (account?.state === "signed-out" && !wasSignedOut && get().contextPlane === "cloud")
      changeMode("private");
    // One account's chat must not go along with the next one's questions. Who signs in again keeps theirs.
    const email = account?.user?.email ?? lastEmail;
    if (lastEmail && email !== lastEmail) clearConversation();
    lastEmail = email;
    return account?.state !== "unavailable";
  }

  return {
    askAccount,

    async signIn(): Promise<void> {
      if (get().openingSignIn) return;
      set({ openingSignIn: true });
      try {
        await accountBridge.startSignIn();
        const account = await accountBridge.getStatus();
        set(account.state === "signed-in" ? { account, missing: null, error: "" } : { account });
      } catch (error) {
        set({ error: errorText(error, "Could not start sign-in.") });
      }
      set({ openingSignIn: false });
    },
  };
}

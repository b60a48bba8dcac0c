/** Shows what would leave with the question in the composer, in private mode. */
import { errorText } from "#ui/index.ts";
import { type Project, primaryStageBridge } from "../../lib/bridge/index.ts";
import { earlierMessages, privateContext } from "./chatState.ts";
import type { OpenChat } from "./openChat.ts";

interface PreviewOptions extends Pick<OpenChat, "store" | "draft"> {
  activeProject(): Project | null | undefined;
}

export function createOutgoingPreview({ store, draft, activeProject }: PreviewOptions) {
  const { getState: get, setState: set } = store;
  let previewsDropped = 0;

  return {
    /** It shows what would have been sent, and no longer what will be. One that is still on its way is dropped too. */
    dropPreview(): void {
      previewsDropped += 1;
      if (get().preview) set({ preview: null });
    },

    async previewOutgoing(): Promise<void> {
      set({ error: "" });
      const dropped = previewsDropped;
      try {
        const messages = earlierMessages(get());
        const asked = {
          question: draft.get().trim(),
          messages,
          ...privateContext(get(), draft.store.getState(), activeProject()),
        };
        const preview = await primaryStageBridge.shapePrompt(asked);
        if (dropped === previewsDropped) set({ preview });
      } catch (error) {
        set({ error: errorText(error), missing: "turn" });
      }
    },
  };
}

/** For a user without any key, while models on this computer could answer: the shortest way to a first answer. */

import { pluralize } from "#common/text.ts";
import { Button, Notice } from "#ui/index.ts";
import { pinOf } from "../../../lib/chat/models.ts";
import { focusMessageBox } from "../composer/MessageBox.tsx";
import { chooseModel } from "../controller/settingsCommands.ts";
import { useChatPage, useConversationState, usePageState } from "../state/context.ts";
import { hasVendorKeys } from "../state/page.ts";

export function LocalModelsOffer() {
  const page = useChatPage();
  const isEmpty = useConversationState(({ messages }) => messages.length === 0);
  const isPicked = useConversationState(({ settings }) => settings.model !== null);
  const isKeyed = usePageState(hasVendorKeys);
  // Undefined until the catalogue is there, which the next line turns into an empty list, so
  // nothing is offered meanwhile.
  const models = usePageState(({ catalog }) => catalog?.models);
  const local = (models ?? []).filter(({ vendor }) => vendor === "ollama");
  const [first] = local;
  // Each condition withdraws the offer: no Ollama model, a chat that has begun, a model already
  // chosen, or a vendor key.
  if (!first || !isEmpty || isPicked || isKeyed) return null;
  const ask = () => {
    // Takes the first Ollama model in the catalogue's order, the one that the button names. The
    // focus follows so that the user can type at once.
    chooseModel(page, pinOf(first));
    focusMessageBox();
  };
  return (
    <Notice
      title={`Ollama is running here with ${pluralize(local.length, "model")}: ask one`}
      action={
        <Button small onClick={ask}>
          Ask {first.display_name}
        </Button>
      }
    >
      No key, no charge, and no vendor sees your question.
    </Notice>
  );
}

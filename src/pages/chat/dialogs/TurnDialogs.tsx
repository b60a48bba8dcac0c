/** The two questions that a turn can wait for: what to do about personal data, and whether it may cost this much. */
import { focusMessageBox } from "../composer/MessageBox.tsx";
import {
  useChatPage,
  useConversation,
  useConversationState,
  usePageState,
  useUserQuestion,
} from "../state/context.ts";
import { addToComposerDraft } from "../state/page.ts";
import { putBack } from "../turn/putBack.ts";
import { proceedWithExpensiveCall, runPlan } from "../turn/send.ts";
import { ExpensiveCallDialog } from "./ExpensiveCallDialog.tsx";
import { PseudonymReviewDialog } from "./PseudonymReviewDialog.tsx";

export default function TurnDialogs() {
  const page = useChatPage();
  const conversation = useConversation();
  // Both hooks run on each render, as React requires. Which dialog is drawn is decided below,
  // where the cost question is looked at first.
  const [preview, confirmation] = [useUserQuestion("personalData"), useUserQuestion("cost")];
  // Clears the question that the conversation waits on. The ways that send nothing call it
  // themselves, while the sending ones hand over to `proceedWithExpensiveCall` or `runPlan` with
  // the question still set.
  const close = () => conversation.setState({ waitsFor: null });
  const showsCost = usePageState((state) => state.prefs.showCost);
  const isVerified = useConversationState((state) => state.settings.verifyMode);

  // The preference can hide the cost only if there is a routing plan to show instead. Without one,
  // the amount is what the dialog asks about.
  if (confirmation)
    return (
      <ExpensiveCallDialog
        response={confirmation.reply}
        showsCost={showsCost || !confirmation.reply.routing_plan}
        isVerified={isVerified}
        onProceed={(choice) => void proceedWithExpensiveCall(page, choice)}
        onCancel={() => {
          close();
          putBack(page, conversation, confirmation.plan);
        }}
      />
    );
  if (!preview) return null;

  const { plan } = preview;
  return (
    <PseudonymReviewDialog
      originalPrompt={plan.prompt}
      redactedPrompt={preview.redactedPrompt}
      spans={preview.spans}
      onSendRedacted={() => void runPlan(page, plan)}
      onSendRaw={() => void runPlan(page, { ...plan, _skipPreview: true })}
      onCancel={() => {
        // Cancelling hands the plan back through `putBack`, as cancelling the cost question does,
        // so that the prompt isn't lost with the dialog.
        close();
        putBack(page, conversation, plan);
      }}
      onEdit={() => {
        close();
        // What was typed while the preview was on its way stays, after the prompt.
        const { input } = page.getState();
        // The box is emptied before the prompt goes back into it. The newer text was read
        // beforehand, because this line would otherwise destroy it.
        page.setState({ input: "", attachments: [] });
        putBack(page, conversation, plan);
        if (input) addToComposerDraft(page, input);
        // Focus waits for the next animation frame, since the dialog is still on the page while
        // this handler runs.
        requestAnimationFrame(focusMessageBox);
      }}
    />
  );
}

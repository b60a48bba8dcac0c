/** The last turn's notice and the two key banners. They stand above the thread, where scrolling can't hide them. */
import { Link } from "react-router";
import { vendorLabel } from "#common/vendors.ts";
import { Notice, sessionStore } from "#ui/index.ts";
import { vendorOfPin } from "../../../lib/chat/models.ts";
import { useChatPage, useConversation, useConversationState, usePageState } from "../state/context.ts";
import { settleModelPin } from "../state/modelPin.ts";
import { hasAnsweringModel, hasSharedKey, hasVendorKeys, KEY_BANNER_DISMISSED } from "../state/page.ts";

/**
 * Holds two banners, and a failing key goes before the hint about the shared one. They have one
 * dismissal in common, so closing either silences both.
 */
function KeyBanner() {
  const page = useChatPage();
  const isEmpty = useConversationState(({ messages }) => messages.length === 0);
  const settings = useConversationState((state) => state.settings);
  // Without a key of one's own, a model on this computer answers first.
  const usesSharedKey = usePageState(
    (state) =>
      hasSharedKey(state) &&
      hasAnsweringModel(state) &&
      !hasVendorKeys(state) &&
      !state.areKeysLocked &&
      !state.showOnboardingBanner &&
      vendorOfPin(settings.model ?? settleModelPin(state, settings)) !== "ollama",
  );
  // A failure counts only while there are keys of one's own; otherwise null leaves the way open
  // for the hint about the shared key.
  const failedVendor = usePageState((state) => (hasVendorKeys(state) ? state.vendorAuthError : null));
  // A last message that offers an action already tells the reader what to do, so the banner about
  // the key stays silent then.
  const isSaidInThread = useConversationState(({ messages }) => Boolean(messages.at(-1)?.action));
  if (usePageState((state) => state.keyBannerDismissed)) return null;

  const dismiss = () => {
    // Both are needed: this component reads the page's state, and the stored mark is there for a
    // state that is built anew.
    sessionStore.set(KEY_BANNER_DISMISSED, "1");
    page.setState({ keyBannerDismissed: true });
  };
  if (failedVendor)
    return isSaidInThread ? null : (
      <Notice
        kind="error"
        title={`${vendorLabel(failedVendor)} key is missing or invalid`}
        action={<Link to="/app/vendors">Fix API key</Link>}
        onDismiss={dismiss}
      >
        Update your key in Settings → Models and connections to restore access.
      </Notice>
    );
  if (!isEmpty || !usesSharedKey) return null;
  return (
    <Notice
      title="You're using the free shared key"
      action={<Link to="/app/vendors">Add API key</Link>}
      onDismiss={dismiss}
    >
      Add your own API key to unlock faster models and higher limits.
    </Notice>
  );
}

export function ThreadNotices() {
  const conversation = useConversation();
  // One string carries both parts, split at the line break: the first line is the notice, the
  // second its reason, and further lines are dropped. Without a notice the empty list leaves both
  // undefined, and nothing is drawn.
  const [notice, reason] = useConversationState((state) => state.notice)?.split("\n") ?? [];
  return (
    <>
      {notice && (
        <Notice kind="warning" role="alert" onDismiss={() => conversation.setState({ notice: null })}>
          <p>{notice}</p>
          {reason && <p>{reason}</p>}
        </Notice>
      )}
      <KeyBanner />
    </>
  );
}

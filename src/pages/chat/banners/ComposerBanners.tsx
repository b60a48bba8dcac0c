/** The one banner above the thread. */

import { X } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { formatFixedUsd } from "#common/figures.ts";
import { IconButton, LinkButton, Notice } from "#ui/index.ts";
import { useRightRail } from "../../../lib/inspector/RightRailProvider.tsx";
import { authStore } from "../../../lib/stores/auth.ts";
import { nameSecret } from "../../../lib/vault/privateMode.ts";
import { useContentKey } from "../../../lib/vault/useContentKey.tsx";
import { useChatPage, useConversationState, usePageState } from "../state/context.ts";
import { canAsk, lacksModel } from "../state/page.ts";
import { pickComposerBanner } from "./pickComposerBanner.ts";

/** Dismissed, it keeps its place: no lesser banner moves up. */
function BudgetModeBanner({ mode }: { mode: string | null }) {
  // Held by this component, so it lasts while the banner stays mounted. If another kind takes its
  // place for a time, the banner shows again when it returns.
  const [isDismissed, setDismissed] = useState(false);
  if (isDismissed) return null;
  const dismiss = () => setDismissed(true);
  // Whatever isn't "critical" gets the milder wording. A null or "normal" mode doesn't get here,
  // as `pickComposerBanner` passes over both.
  return mode === "critical" ? (
    <Notice kind="error" action={<Link to="/app/settings/budgets">Budgets</Link>} onDismiss={dismiss}>
      Budget critical — replies will be shorter, and stop at the limit.
    </Notice>
  ) : (
    <Notice kind="warning" onDismiss={dismiss}>
      Your budget's warning level is reached — routing to cheaper models. Pick a model to override.
    </Notice>
  );
}

/** Single sign-on brings no key that opens them: only the password, or the account's passphrase, does. */
function LockedKeysNotice() {
  // The function asks through these dialogs, so they have to be rendered beside the notice;
  // without them the click would have nowhere to ask.
  const [ensureKey, dialogs] = useContentKey();
  const secret = authStore(({ user }) => nameSecret(user));
  return (
    <>
      <Notice kind="warning" action={<LinkButton onClick={ensureKey}>Enter your {secret}</LinkButton>}>
        Your saved API keys are locked in this browser until you enter your {secret}.
      </Notice>
      {dialogs}
    </>
  );
}

/**
 * Collects the facts from the caller's projection, the right rail, the conversation and the page,
 * leaves the choice to `pickComposerBanner` and draws the one it names. The hooks stand before the
 * switch because React needs them in the same order on each render, whichever banner is chosen.
 */
export function ComposerBanners({ projectedCostUsd = 0 }: { projectedCostUsd?: number }) {
  const page = useChatPage();
  const { compactDisabled, setCompactDisabled } = useRightRail();
  const isEmpty = useConversationState(({ messages }) => messages.length === 0);
  const budgetMode = usePageState((state) => state.budgetMode);
  const overrides = usePageState((state) => Object.keys(state.conversationOverrides).length);
  // A new chat asks for the key in its middle.
  const isAsked = usePageState(lacksModel) && isEmpty;
  // The hooks among these facts run on every render, since each stands alone or to the left of its
  // `&&`. Moved to the right of one, a hook would be skipped at times and upset React's order.
  const kind = pickComposerBanner({
    projectedCostUsd,
    compactDisabled,
    budgetMode,
    areKeysLocked: usePageState((state) => state.areKeysLocked),
    // Until the catalogue is here, nobody knows whether a team's key or the operator's answers.
    showOnboardingBanner:
      usePageState((state) => state.showOnboardingBanner && state.catalog !== null) && !isAsked,
    hasEndpoints: usePageState(canAsk),
    conversationOverridesCount: overrides,
  });
  // Unlike the budget banner, this one gives up its place: the flag is a fact for the picker, so a
  // notice about overrides can follow.
  const dismissOnboarding = () => page.setState({ showOnboardingBanner: false });

  // The order of these cases means nothing; which banner goes first is settled in
  // `pickComposerBanner`.
  switch (kind) {
    // Can't be dismissed. It goes when the projected cost no longer exceeds the limit.
    case "high-cost-projection":
      return (
        <Notice kind="error">
          <b>High context detected:</b> This request will cost approximately{" "}
          <b>{formatFixedUsd(projectedCostUsd, 2)}</b>. Use a cheaper model or reduce context to save.
        </Notice>
      );
    // The cross doesn't just hide the notice: it turns compaction on again, and the banner goes
    // because its condition no longer holds.
    case "compact-disabled":
      return (
        <Notice
          kind="warning"
          action={
            <IconButton label="Re-enable compaction" icon={X} onClick={() => setCompactDisabled(false)} />
          }
        >
          Full context mode — compaction disabled. Context may be larger and slower.
        </Notice>
      );
    case "soft-limit":
      return <BudgetModeBanner mode={budgetMode} />;
    case "keys-locked":
      return <LockedKeysNotice />;
    case "onboarding-add-key":
      return (
        <Notice action={<Link to="/app/vendors">Add key →</Link>} onDismiss={dismissOnboarding}>
          Add an API key to send your first message — takes 30 seconds.
        </Notice>
      );
    case "onboarding-repo-import":
      return (
        <Notice
          action={<Link to="/app/memory/settings">Import a repository</Link>}
          onDismiss={dismissOnboarding}
        >
          Bring your project decisions in — Corvane reads the CLAUDE.md, AGENTS.md and Cursor rules you
          already have.
        </Notice>
      );
    // Clear drops all overrides at once. The count is then 0, which the picker takes for none.
    case "conversation-overrides":
      return (
        <Notice
          action={<LinkButton onClick={() => page.setState({ conversationOverrides: {} })}>Clear</LinkButton>}
        >
          Conversation overrides active ({overrides})
        </Notice>
      );
    default:
      return null;
  }
}

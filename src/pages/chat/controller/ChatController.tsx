/** Connects the page's state to the address, the inspector, the vault and the rest of the app. */

import { Suspense, useEffect, useLayoutEffect } from "react";
import { sessionStore } from "#ui/helpers/storage.ts";
import { ACTIVE_PRIVACY_KEY } from "../../../lib/api/privacyMode.ts";
import { applyAnalyticsConsent } from "../../../lib/consent/applyConsent.ts";
import { readConsent } from "../../../lib/consent/record.ts";
import { ENCRYPTION_KEY_CHANGED } from "../../../lib/crypto/contentKey.ts";
import { useRightRail } from "../../../lib/inspector/RightRailProvider.tsx";
import { lazyPart } from "../../../lib/lazyPage.ts";
import { useWindowEvent } from "../../../lib/useWindowEvent.ts";
import { useVault } from "../../../lib/vault/useVault.ts";
import { useChatPage, useConversation, useConversationState, useUserQuestion } from "../state/context.ts";
import { sendOutbox } from "../state/history.ts";
import { planApprovalStore } from "../state/planApprovalStore.ts";
import { runPlan } from "../turn/send.ts";
import { startOpeningLoads } from "./openingLoads.ts";
import { PrivateKeyPrompt } from "./PrivateKeyPrompt.tsx";
import { useChatAddress, useParamWriter } from "./useChatAddress.ts";
import { useInspector } from "./useInspector.ts";
import { useOutsideChanges } from "./useOutsideChanges.ts";

/**
 * The module exports the dialog by name, while a lazy component is taken from `default`, hence the
 * rewrapping.
 */
const VaultUnlockModal = lazyPart(async () => ({
  default: (await import("../../../lib/vault/VaultUnlockModal.tsx")).VaultUnlockModal,
}));

/** Requests announce the open conversation's privacy mode, and analytics stay off in the private ones. */
function useActivePrivacy(): void {
  const privacy = useConversationState(({ settings }) => settings.composerPrivacy);
  // Layout effects run before passive ones, so the mode is stored before `startOpeningLoads` below
  // sends its first requests.
  useLayoutEffect(() => {
    sessionStore.set(ACTIVE_PRIVACY_KEY, privacy);
    // Without a consent record this passes false, so a missing answer counts as a refusal.
    applyAnalyticsConsent(Boolean(readConsent()?.analytics));
  }, [privacy]);
}

function usePlanApproval(): void {
  const page = useChatPage();
  const conversation = useConversation();
  const asked = useUserQuestion("plan");
  useEffect(() => {
    // A collapsed plan is also withdrawn: the cleanup of the previous run has cleared the store
    // before this returns.
    if (!asked || asked.isCollapsed) return;
    const { plan } = asked;
    const { register, clear } = planApprovalStore.getState();
    // The first callback runs the plan, the second only drops the question by emptying `waitsFor`.
    register(
      plan,
      () => void runPlan(page, plan),
      () => conversation.setState({ waitsFor: null }),
    );
    return clear;
  }, [page, conversation, asked]);
}

export function ChatController() {
  const page = useChatPage();
  const rail = useRightRail();
  const writeParams = useParamWriter();
  const { unlockModalOpen, ensureUnlocked, handleUnlock, handleCancel } = useVault();

  // Without a dependency list this runs after every render, so `page.host` holds the current
  // callbacks. Cleanup and renewal fall into one synchronous commit, so a load that resumes from
  // an `await` doesn't meet the null between them.
  useLayoutEffect(() => {
    page.host = {
      setThreadParam: (thread) => writeParams({ thread, continue: null, tool_chain: null }),
      showTrace: rail.setTraceMsg,
      isCompactDisabled: () => rail.compactDisabled,
      ensureUnlocked,
    };
    // After unmounting, the null tells pending loads to stop: `loadAccountPreferences` drops its
    // answer and `loadPersistently` tries no more.
    return () => {
      page.host = null;
    };
  });
  useActivePrivacy();
  // Must stay a passive effect or come after the host is set, since the loads take a missing host
  // for a closed page.
  useEffect(() => startOpeningLoads(page), [page]);
  useWindowEvent("online", () => void sendOutbox());
  // What an earlier visit left may have waited for the passphrase.
  useWindowEvent(ENCRYPTION_KEY_CHANGED, () => void sendOutbox());
  // A turn that waits for the vault ends when its dialog goes with the page.
  useEffect(() => handleCancel, [handleCancel]);
  useChatAddress();
  useOutsideChanges(page);
  useInspector();
  usePlanApproval();

  // With no fallback, nothing is drawn here while a dialog's code loads, and the rest of the page
  // stays visible.
  return (
    <Suspense>
      {unlockModalOpen && <VaultUnlockModal open onUnlock={handleUnlock} onCancel={handleCancel} />}
      <PrivateKeyPrompt />
    </Suspense>
  );
}

/** The small print under the composer: what the privacy mode means, the free tier, and the running turn's figures. */
import { X } from "lucide-react";
import { useEffect, useState } from "react";
import { Link } from "react-router";
import { IconButton, LinkButton, Notice } from "#ui/index.ts";
import { PRIVATE_MODE_TEXT } from "../../../lib/chat/composerOptions.ts";
import { modelName } from "../../../lib/chat/modelLabels.ts";
import { isFreeModel, pinOf } from "../../../lib/chat/models.ts";
import { dismissFreeTierDisclosure, isFreeTierDisclosureDismissed } from "../../../lib/chat/preferences.ts";
import { advancedAddress } from "../../../lib/navigation/homes.ts";
import { savePromptPrefs } from "../../../lib/preferences/promptPrefs.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { projectsStore } from "../../../lib/stores/projects.ts";
import { followEncryptionMode } from "../../../lib/vault/encryptionMode.ts";
import { AnswerMetaLine } from "../message/AnswerMetaLine.tsx";
import { useConversationState, usePageState } from "../state/context.ts";
import { settleModelPin } from "../state/modelPin.ts";
import { hasSharedKey, savesHistory } from "../state/page.ts";

function FreeTierNotice() {
  const [isDismissed, setDismissed] = useState(isFreeTierDisclosureDismissed);
  if (isDismissed) return null;
  const dismiss = () => {
    dismissFreeTierDisclosure();
    setDismissed(true);
  };
  return (
    <Notice role="status" action={<IconButton label="Dismiss free-tier notice" icon={X} onClick={dismiss} />}>
      You're on the shared free tier.{" "}
      <Link to="/app/vendors">Add your own free OpenRouter key for better performance →</Link>
    </Notice>
  );
}

/**
 * The next question goes by the active project and takes its chat there, which nobody wants who just goes on. The chat's own
 * one may have been deleted, or be that of a team that its user has left.
 */
function ProjectNote() {
  const home = useConversationState((state) => state.home);
  const { projects, activeProject, activate } = projectsStore();
  const own = projects.find(({ id }) => id === home);
  if (!home || !activeProject || home === activeProject.id) return null;
  return (
    <p className="composer__note" role="status">
      <span>
        {own && `This chat belongs to “${own.title}”. `}Your next question takes {own ? "it" : "this chat"} to
        “{activeProject.title}”, which is active.
      </span>{" "}
      {own && <LinkButton onClick={() => activate(own.id)}>Stay in “{own.title}”</LinkButton>}
    </p>
  );
}

/** Web search stays on from chat to chat and costs extra, while its switch is mostly out of sight. */
function WebSearchNote() {
  const settings = useConversationState((state) => state.settings);
  const isOn = usePageState(({ prefs }) => prefs.webSearch);
  const searchless = usePageState((state) => {
    const pin = settings.model ?? settleModelPin(state, settings);
    const model = state.catalog?.models?.find((offered) => pinOf(offered) === pin);
    return model?.options?.web_search?.supported === false ? modelName(model) : null;
  });
  if (!isOn) return null;
  return (
    <p className="composer__note" role="status">
      <span>
        {searchless
          ? `Web search is on, but ${searchless} has none: it will answer from what it knows.`
          : "Web search is on."}
      </span>{" "}
      <LinkButton onClick={() => savePromptPrefs({ webSearch: false })}>Turn off</LinkButton>
    </p>
  );
}

/** The switch holds for all chats on all devices, and lies out of sight. Who has forgotten it would lose each chat with its tab. */
function UnsavedNote() {
  const isSaved = usePageState(savesHistory);
  if (isSaved) return null;
  return (
    <p className="composer__note" role="status">
      <span>What you say here is not saved: your account keeps no turn in its history.</span>{" "}
      <Link to={advancedAddress("context")}>Change that</Link>
    </p>
  );
}

function LiveUsage() {
  const usage = useConversationState((state) => state.liveUsage);
  const model = useConversationState(({ messages }) => messages.at(-1)?.model);
  return (
    <div className="composer__live">
      {usage && <AnswerMetaLine usage={usage} model={model ?? "pending"} />}
    </div>
  );
}

export function ComposerNotes() {
  const settings = useConversationState((state) => state.settings);
  const { composerPrivacy: privacy } = settings;
  const isEncrypted = authStore(({ user }) => user?.encryption_mode === "private");
  const isUnsaved = privacy === "private" && !isEncrypted;
  // Another device may have switched encryption on since this page was opened.
  useEffect(() => {
    if (isUnsaved) void followEncryptionMode();
  }, [isUnsaved]);
  const usesFreeTier = usePageState(
    (state) =>
      hasSharedKey(state) &&
      !state.vendorKeys.openrouter &&
      isFreeModel(settings.model ?? settleModelPin(state, settings)),
  );
  return (
    <>
      <WebSearchNote />
      {privacy !== "incognito" && <ProjectNote />}
      {privacy !== "incognito" && !isUnsaved && <UnsavedNote />}
      {privacy === "incognito" && (
        <p className="composer__note">
          <span>This conversation is not saved.</span>{" "}
          <span>The vendor reads names as you type them: only Private replaces them.</span>
        </p>
      )}
      {privacy === "private" && (
        <p className="composer__note">
          <span>{PRIVATE_MODE_TEXT}</span>{" "}
          {isUnsaved && <span>Without end-to-end encryption, what you say here is not saved either.</span>}
        </p>
      )}
      {privacy === "smart" && usesFreeTier && <FreeTierNotice />}
      <LiveUsage />
    </>
  );
}

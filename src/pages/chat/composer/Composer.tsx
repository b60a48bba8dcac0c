/** The place where the user writes, with all that stands above and below it. */

import { type ReactNode, Suspense, useCallback, useEffect, useRef, useState } from "react";
import { Link } from "react-router";
import { cx, LinkButton } from "#ui/index.ts";
import { costMultiplier } from "../../../lib/chat/modeCosts.ts";
import { findModeEntry, MODE_DESCRIPTIONS } from "../../../lib/chat/modes.ts";
import { lazyPart } from "../../../lib/lazyPage.ts";
import { DEFAULT_PERSONA_ID, personaStore } from "../../../lib/stores/personas.ts";
import { CapViolationCard } from "../banners/CapViolationCard.tsx";
import { chooseMode } from "../controller/settingsCommands.ts";
import { useExpectedMode } from "../estimates/useExpectedMode.ts";
import {
  useChatPage,
  useConversation,
  useConversationSettings,
  useConversationState,
  usePageState,
  useUserQuestion,
} from "../state/context.ts";
import { listOpenTexts } from "../turn/localStep.ts";
import { unlockSavedKeys } from "../turn/savedKeys.ts";
import { sendTo } from "../turn/send.ts";
import { useWireXRay } from "../xray/useWireXRay.ts";
import { Attachments } from "./Attachments.tsx";
import { ComposerControls } from "./ComposerControls.tsx";
import { ComposerNotes } from "./ComposerNotes.tsx";
import { MessageBox } from "./MessageBox.tsx";
import { useComposerLayout } from "./useComposerLayout.ts";
import { useComposerSize } from "./useComposerSize.ts";
import { useIncomingFiles } from "./useIncomingFiles.ts";
import "./composer.css";

/**
 * Lays out the writing place from top to bottom: questions that wait for the user, notes on what
 * the next message will do, attachments, the field with its controls, then estimates and small
 * print. Composer itself keeps only what is open and whether a refinement runs; the draft,
 * attachments and excluded words live in the page's state, the mode and options in the
 * conversation's settings. Parts loaded on demand stand in a Suspense without a fallback, so
 * nothing holds their place until they arrive.
 */
const ChatSettingsChips = lazyPart(() => import("../settings/ChatSettingsChips.tsx"));
const ExecutionPlanPreview = lazyPart(() => import("../estimates/ExecutionPlanPreview.tsx"));
const Estimates = lazyPart(() => import("../estimates/Estimates.tsx"));
/**
 * The module exports WireXRay by name, so the import is reshaped into the `default` that the three
 * imports above hand on as it is.
 */
const WireXRay = lazyPart(async () => ({ default: (await import("../xray/WireXRay.tsx")).WireXRay }));

function LimitCard() {
  const page = useChatPage();
  const conversation = useConversation();
  const limit = useUserQuestion("limit");
  // Picking a model does not pass through here: it goes straight to sendTo, with the plan that the
  // question carries.
  const dismiss = () => conversation.setState({ waitsFor: null });
  const unlock = () => {
    // The question is taken back before the unlocking starts, and nothing here waits for the
    // outcome.
    dismiss();
    void unlockSavedKeys(page);
  };
  return (
    limit && (
      <CapViolationCard
        error={limit.violation}
        onDismiss={dismiss}
        onUnlockVault={unlock}
        onPickModel={(pin) => void sendTo(page, limit.plan, pin)}
      />
    )
  );
}

/** Its exemptions and its key hold in every layout, also where it is not shown. */
function PrivacyShield({ shown }: { shown: boolean }) {
  const page = useChatPage();
  const input = usePageState((state) => state.input);
  const privacy = useConversationState(({ settings }) => settings.composerPrivacy);
  const attachments = usePageState((state) => state.attachments);
  const conversation = useConversation();
  // The draft changes with each key, but listOpenTexts stays the same function until the
  // attachments or the conversation change.
  const xray = useWireXRay(input, {
    isPrivate: privacy === "private",
    reversalMap: conversation.reversalMap,
    listOpenTexts: useCallback(() => listOpenTexts(attachments, conversation), [attachments, conversation]),
  });
  const { xrayOpen, setXrayOpen, excludedWords } = xray;
  // Puts the exempted words into the page's state, so that code outside this component can read
  // them.
  useEffect(() => page.setState({ excludedWords }), [page, excludedWords]);
  // This must stay below the hooks. Further up, a change of layout would change the number of
  // hooks between renders, which React forbids, and the simple layout would no longer pass on the
  // excluded words.
  if (!shown) return null;
  return (
    <Suspense>
      <WireXRay
        input={input}
        wireText={xray.wireText}
        pills={xray.pills}
        namesFollow={xray.namesFollow}
        xrayOpen={xrayOpen}
        privacyMode={privacy}
        onToggleXRay={() => setXrayOpen(!xrayOpen)}
        onCloseXRay={() => setXrayOpen(false)}
        onToggleBypass={xray.toggleBypassWord}
      />
    </Suspense>
  );
}

/** Says before sending that "auto" will ask several models. */
function SeveralModelsNote() {
  const page = useChatPage();
  const expected = useExpectedMode();
  // Any other expected mode is named with its cost: a multiplier of 3 reads "~3× cost".
  if (expected === "single") return null;
  const { label } = findModeEntry(expected);
  return (
    <p className="composer__note" role="status">
      <span>
        Several models will answer this: {label}, ~{costMultiplier(expected)}× cost.
      </span>{" "}
      <LinkButton onClick={() => chooseMode(page, "single")}>Ask one model</LinkButton>
    </p>
  );
}

/** A profile changes every answer, so it is named wherever somebody writes. Corvane's own adds nothing. */
function ActiveProfileNote() {
  const { activeId, activeName, status, activate } = personaStore();
  // No persona and the default one both count as none. That is why switching off activates the
  // default instead of clearing the choice.
  if (activeId === null || activeId === DEFAULT_PERSONA_ID) return null;
  return (
    <p className="composer__note" role="status">
      <span>
        {activeName} answers, your <Link to="/app/settings/personas">active persona</Link>.
      </span>{" "}
      <LinkButton disabled={status === "pending"} onClick={() => void activate(DEFAULT_PERSONA_ID)}>
        Switch it off
      </LinkButton>
    </p>
  );
}

export function Composer({ children }: { children: ReactNode }) {
  // `focused` is true on a phone whatever view was chosen, so `!focused` below also means "not on
  // a phone".
  const { isMobile, isExpert, focused } = useComposerLayout();
  const [{ chatMode, tone, lengthTarget, contextStrategy }] = useConversationSettings();
  const asked = useUserQuestion("plan");
  // Kept here and not in the chips, so they come back open when the user leaves the full layout
  // and returns to it.
  const [settingsOpen, setSettingsOpen] = useState(false);
  const [optionsOpen, setOptionsOpen] = useState(false);
  // Reported by the refining tools among the controls. While it is true the field is read-only and
  // Send is locked, so the draft can be neither edited nor sent under a running refinement.
  const [isRefining, setRefining] = useState(false);
  // Both hooks below work on this one element: the first measures and pads it, the second takes
  // incoming files for it.
  const region = useRef<HTMLDivElement>(null);
  useComposerSize(region, isMobile);
  const awaitsFiles = useIncomingFiles(region, useChatPage());

  const modeDescription = MODE_DESCRIPTIONS[findModeEntry(chatMode).id];
  // These four values count as untouched. With all of them in place the result is false; a tone
  // other than "match" alone makes it true. Only the `focused` layouts use it, to point to options
  // that are set but not in view there.
  const hasCustomOptions =
    chatMode !== "auto" || lengthTarget !== "auto" || tone !== "match" || contextStrategy !== "smart";

  // PrivacyShield is mounted in every layout and merely told whether to show, unlike its
  // neighbours, which are left out altogether. Mounting it on a condition would stop the work that
  // it does unseen.
  return (
    <div ref={region} className="composer writing-place">
      <LimitCard />
      {children}
      <Suspense>{!focused && asked?.isCollapsed && <ExecutionPlanPreview plan={asked.plan} />}</Suspense>
      {modeDescription && (
        <p className="composer__note">
          <span>{modeDescription}</span> <Link to="/app/chat/modes">All modes</Link>
        </p>
      )}
      {chatMode === "auto" && <SeveralModelsNote />}
      {contextStrategy !== "off" && <ActiveProfileNote />}
      <Attachments />
      <Suspense>{!focused && isExpert && settingsOpen && <ChatSettingsChips />}</Suspense>
      <PrivacyShield shown={!focused} />
      <div className={cx("writing-desk", awaitsFiles && "writing-desk--awaits-files")}>
        <MessageBox readOnly={isRefining} />
        <ComposerControls
          settingsOpen={settingsOpen}
          onToggleSettings={() => setSettingsOpen(!settingsOpen)}
          optionsOpen={optionsOpen}
          onOptionsOpen={() => setOptionsOpen(true)}
          onOptionsClose={() => setOptionsOpen(false)}
          isRefining={isRefining}
          onRefiningChange={setRefining}
        />
      </div>
      {focused && hasCustomOptions && (
        <p className="composer__note">
          <LinkButton onClick={() => setOptionsOpen(true)}>
            Custom options are set for this conversation
          </LinkButton>
        </p>
      )}
      <Suspense>{!focused && isExpert && <Estimates />}</Suspense>
      <ComposerNotes />
    </div>
  );
}

/** Has a model improve the draft in the composer. The draft only changes when the user accepts the result. */

import { Palette, Sparkles } from "lucide-react";
import { Suspense, useEffect, useState } from "react";
import { vendorLabel } from "#common/vendors.ts";
import { Button, Menu, MenuItem, Popover, SvgIcon, useAction } from "#ui/index.ts";
import type { PrivacyMode } from "../../../lib/api/privacyMode.ts";
import type { DraftName } from "../../../lib/chat/outbound.ts";
import { lazyPart } from "../../../lib/lazyPage.ts";
import { ControlBubble } from "../tools/ControlBubble.tsx";
import { enhancePrompt, type PromptEnhanceReply, type RefineChoice } from "./api.ts";
import "./refine.css";

/**
 * Fetched when the first preview is due. The `Suspense` around it has no fallback, so nothing
 * shows until the code has arrived.
 */
const RefinePreviewDialog = lazyPart(() => import("./RefinePreviewDialog.tsx"));

/**
 * The first of each pair goes into the request as `sub_option`, the second is what the menu shows.
 */
const REPHRASE_STYLES = [
  ["concise", "More concise"],
  ["detailed", "More detailed"],
  ["formal", "More formal"],
  ["casual", "More casual"],
] as const;

const TUNE_TARGETS = [
  ["anthropic", vendorLabel("anthropic")],
  ["openai", vendorLabel("openai")],
  ["google", vendorLabel("google")],
  ["openrouter", "Open-source"],
] as const;

/** The field is locked while the model works, but who dictates can go on. */
function findAdded(original: string, input: string): string {
  // With "Fix the bug" sent and "Fix the bug in login" there now, this gives " in login", space
  // included. If the draft no longer begins with what was sent, nothing can be told apart and the
  // result is empty.
  const [before, now] = [original.trim(), input.trim()];
  return now.startsWith(before) ? now.slice(before.length) : "";
}

export interface PromptRefineProps {
  input: string;
  /**
   * Called when a request is sent, not on render, so it names the draft as of that moment.
   */
  nameDraft(): DraftName;
  onReplace(text: string): void;
  privacyMode: PrivacyMode;
  disabled?: boolean | undefined;
  /** The composer locks its field meanwhile: "Accept" would lose what was typed. Must be a stable function. */
  onBusyChange?: ((busy: boolean) => void) | undefined;
}

/**
 * A pick in the menu goes to `refine`, which sends the draft and keeps the reply beside the text
 * it was made from. That opens the preview; accepting passes the rewrite to `onReplace`, while
 * rejecting only drops the preview.
 */
export function PromptRefine(props: PromptRefineProps) {
  const { input, nameDraft, onReplace, privacyMode, disabled, onBusyChange } = props;
  const [open, setOpen] = useState(false);
  // Only decides which "Tune for" item is ticked. A request takes its vendor from the pick itself,
  // so "Improve" sends none.
  const [target, setTarget] = useState<RefineChoice["target_vendor"]>("anthropic");
  // Keeps the draft as it was sent, because `input` may have grown by the time the user accepts.
  const [preview, setPreview] = useState<{ original: string; reply: PromptEnhanceReply }>();
  const { busy, error, clearError, run } = useAction();
  // Each mode other than "smart" switches the feature off, in line with the fixed `privacy_mode`
  // of the request.
  const isOff = privacyMode !== "smart";

  useEffect(() => {
    if (!busy) return;
    onBusyChange?.(true);
    // The cleanup runs when the work ends and also when the component unmounts, so the composer's
    // field does not stay locked. With an `onBusyChange` that changed on each render, it would
    // unlock and lock again every time.
    return () => onBusyChange?.(false);
  }, [busy, onBusyChange]);

  const refine = (choice: RefineChoice) => {
    // The menu closes and the vendor is ticked before the check below, so both happen even if
    // nothing is sent.
    setOpen(false);
    if (choice.target_vendor) setTarget(choice.target_vendor);
    // The trigger is disabled in these cases too, but the menu may already be open when the draft
    // is emptied or the mode changes.
    if (isOff || !input.trim()) return;
    void run(async () => {
      const reply = await enhancePrompt(nameDraft(), input, choice);
      // An empty rewrite opens no preview, so it can't replace the draft with nothing.
      if (reply.rewrite) setPreview({ original: input, reply });
    }, "Enhancement failed — original text unchanged");
  };

  return (
    <ControlBubble error={error} onDismissError={clearError}>
      <Popover
        open={open}
        onOpenChange={setOpen}
        label="Prompt refinement"
        side="top"
        align="end"
        className="refine-menu"
        trigger={
          <Button
            variant="quiet"
            small
            title={isOff ? "Refine works in Smart mode only" : "Refine your prompt"}
            disabled={disabled || isOff || busy || !input.trim()}
          >
            <SvgIcon of={Sparkles} small /> {busy ? "Refining…" : "Refine"}
          </Button>
        }
      >
        <Menu label="Prompt refinement">
          <MenuItem
            start={<SvgIcon of={Sparkles} small />}
            title="Improve"
            note="Clarify intent, add specificity, structure into sections"
            onPick={() => refine({ operation: "improve" })}
          />
          <MenuItem
            start={<SvgIcon of={Palette} small />}
            title="Beautify"
            note="Format with markdown — bullets, line breaks. Meaning unchanged."
            onPick={() => refine({ operation: "beautify" })}
          />
          <fieldset className="refine-menu__group">
            <legend className="menu__group">Rephrase</legend>
            {REPHRASE_STYLES.map(([sub_option, label]) => (
              <MenuItem
                key={sub_option}
                title={label}
                onPick={() => refine({ operation: "rephrase", sub_option })}
              />
            ))}
          </fieldset>
          <fieldset className="refine-menu__group">
            <legend className="menu__group">Tune for</legend>
            {TUNE_TARGETS.map(([target_vendor, label]) => (
              <MenuItem
                key={target_vendor}
                title={label}
                checked={target_vendor === target}
                onPick={() => refine({ operation: "tune", target_vendor })}
              />
            ))}
          </fieldset>
        </Menu>
      </Popover>
      {preview && (
        <Suspense>
          <RefinePreviewDialog
            {...preview}
            onReject={() => setPreview(undefined)}
            onAccept={(text) => {
              setPreview(undefined);
              // `preview` is still the value of this render, although the line above has cleared
              // the state. What was added since the request goes after the accepted text, edited
              // or not.
              onReplace(text + findAdded(preview.original, input));
            }}
          />
        </Suspense>
      )}
    </ControlBubble>
  );
}

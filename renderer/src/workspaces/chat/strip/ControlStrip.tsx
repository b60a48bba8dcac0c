/** The bar above the composer: where the conversation lives, who answers, how many, and for how much. */

import { DollarSign } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { IconButton, Popover } from "#ui/index.ts";
import {
  type ControlTarget,
  onControlFocusRequest,
  takePendingControlFocus,
} from "../../../app/controlFocus.ts";
import { usePrivatePlane } from "../../../planes/usePrivatePlane.ts";
import { findLocalModel, isAnonymous, strategyInForce } from "../chatState.ts";
import { useKeptModel } from "../draft.ts";
import { ModelSwitcher } from "../models/ModelSwitcher.tsx";
import { CHAT_STRATEGIES, DESKTOP_CHAT_MODES, PAIRED_CHAT_MODES, planeToChatMode } from "../preferences.ts";
import { sharedSettingsText } from "../sharedSettings.ts";
import { SpendingLimitsPopover } from "../spending/SpendingLimitsPopover.tsx";
import { useChat, useWorkbench } from "../useChat.ts";
import { ControlStripPill } from "./ControlStripPill.tsx";
import { CostMeter } from "./CostMeter.tsx";

/**
 * The model is left out because ModelSwitcher opens on a signal, not through openItem.
 */
type OpenItem = Exclude<ControlTarget, "model">;

/**
 * Maps the id of each strategy except "single" to the same reason. ControlStripPill disables
 * whatever id is a key here, so "single" can be chosen in every case.
 */
const allButSingle = (reason: string) =>
  Object.fromEntries(CHAT_STRATEGIES.filter(({ id }) => id !== "single").map(({ id }) => [id, reason]));
const NEEDS_ACCOUNT = allButSingle("Sign in to Corvane to use this");
const NOT_IN_PRIVATE = allButSingle("Private mode asks one model. Switch to Smart to use this");
const NEEDS_VENDOR = allButSingle("Needs a vendor that is connected here");

/**
 * Reads the chat's settings from the workbench store and writes changes back to it, while what is
 * open stays in local state. One openItem serves mode, strategy and limits, so opening one closes
 * the others. Of the reasons against a strategy the first that applies is shown: no account, then
 * Private mode, then no vendor connected here.
 */
export function ChatControlStrip() {
  const workbench = useWorkbench();
  const mode = useChat((state) => planeToChatMode(state.contextPlane));
  const strategy = useChat(strategyInForce);
  const shared = useChat((state) => state.shared);
  const anonymous = useChat(isAnonymous);
  // Decides which list of modes the first pill offers.
  const isPaired = usePrivatePlane() === "private-synced";
  // The first answer of a model on this computer makes it the choice, and a retired one leads to another.
  const answeredBy = useChat((state) => state.thread.findLast(({ meta }) => meta)?.meta?.model);
  const localModel = useChat((state) => findLocalModel(state.thread));
  const keptModel = useKeptModel(workbench.draft);
  const [openItem, setOpenItem] = useState<OpenItem | null>(null);
  // A count and not a flag, so that each request gives ModelSwitcher a new value, even when it was
  // opened by an earlier one and closed since.
  const [openModels, setOpenModels] = useState(0);
  // Set by ModelSwitcher along with the active model. While true, it disables the strategies that
  // need a vendor.
  const [isServices, setIsServices] = useState(false);
  const buttons = {
    mode: useRef<HTMLButtonElement>(null),
    strategy: useRef<HTMLButtonElement>(null),
    limits: useRef<HTMLButtonElement>(null),
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: the buttons' refs never change
  useEffect(() => {
    // Opens the wanted control. For all but the model, focus goes to the button, from which the
    // arrow keys lead into a pill's list.
    const show = (target: ControlTarget) => {
      if (target === "model") {
        setOpenModels((count) => count + 1);
        return;
      }
      setOpenItem(target);
      buttons[target].current?.focus();
    };
    // A request made before the strip was mounted found no listener, so it is fetched here; later
    // ones come through the subscription below.
    const pending = takePendingControlFocus();
    // Waits for the next frame before opening. The 0 stands for no frame, and cancelling it on
    // unmount does nothing.
    const frame = pending ? requestAnimationFrame(() => show(pending)) : 0;
    const stop = onControlFocusRequest(show);
    // Both must end with the strip, or a request would still set state and move focus after it is
    // gone.
    return () => {
      cancelAnimationFrame(frame);
      stop();
    };
  }, []);

  // Gives the open state and its handler in the shape that the pills and the popover take as
  // props.
  const item = (name: OpenItem) => ({
    open: openItem === name,
    // Closing clears the state only if this item is still the open one. If "limits" has opened
    // meanwhile, a late close from "mode" leaves it open.
    onOpenChange: (open: boolean) =>
      setOpenItem((current) => (open ? name : current === name ? null : current)),
  });

  return (
    <section className="control-strip" aria-label="Chat controls">
      <ControlStripPill
        name="mode"
        label="Mode"
        options={isPaired ? PAIRED_CHAT_MODES : DESKTOP_CHAT_MODES}
        value={mode}
        onChange={workbench.changeMode}
        buttonRef={buttons.mode}
        {...item("mode")}
      />
      <ModelSwitcher
        openSignal={openModels}
        isPrivate={mode === "private"}
        revision={`${anonymous} ${shared?.revision} ${answeredBy}`}
        localModel={localModel}
        keptModel={keptModel}
        onPick={() => workbench.draft.store.setState({ keptModel: undefined })}
        onActiveChange={(activeModel, byService) => {
          // The store holds the model because the cost estimate reads it from there too.
          workbench.store.setState({ activeModel });
          setIsServices(byService);
        }}
      />
      <ControlStripPill
        name="strategy"
        label="Strategy"
        options={CHAT_STRATEGIES}
        value={strategy}
        onChange={(next) => workbench.store.setState({ strategy: next })}
        disabledReasons={
          (anonymous && NEEDS_ACCOUNT) ||
          (mode === "private" && NOT_IN_PRIVATE) ||
          (isServices && NEEDS_VENDOR) ||
          {}
        }
        footnote={shared && `Shared settings: ${sharedSettingsText(shared)}`}
        buttonRef={buttons.strategy}
        {...item("strategy")}
      />
      <Popover
        label="Spending limits"
        side="top"
        className="limits"
        trigger={
          <IconButton
            ref={buttons.limits}
            icon={DollarSign}
            label="Spending limits"
            title="Spending limits"
          />
        }
        {...item("limits")}
      >
        <SpendingLimitsPopover onClose={() => setOpenItem(null)} />
      </Popover>
      <CostMeter />
    </section>
  );
}

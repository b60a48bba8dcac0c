/** The bar above the composer: where the conversation lives, who answers, how many, and for how much. */
import { DollarSign } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { IconButton, Popover } from "../../../../../ui/index.ts";
import {
  type ControlTarget,
  onControlFocusRequest,
  takePendingControlFocus,
} from "../../../app/controlFocus.ts";
import { usePrivatePlane } from "../../../planes/usePrivatePlane.ts";
import { isAnonymous } from "../chatState.ts";
import { ModelSwitcher } from "../models/ModelSwitcher.tsx";
import { CHAT_STRATEGIES, DESKTOP_CHAT_MODES, PAIRED_CHAT_MODES, planeToChatMode } from "../preferences.ts";
import { SpendingLimits } from "../spending/SpendingLimits.tsx";
import { useChat, useWorkbench } from "../useChat.ts";
import { ControlStripPill } from "./ControlStripPill.tsx";
import { CostMeter } from "./CostMeter.tsx";

type OpenItem = Exclude<ControlTarget, "model">;

const NEEDS_ACCOUNT = Object.fromEntries(
  CHAT_STRATEGIES.filter(({ id }) => id !== "single").map(({ id }) => [id, "Sign in to Corvane to use this"]),
);

export function ChatControlStrip() {
  const workbench = useWorkbench();
  const mode = useChat((state) => planeToChatMode(state.contextPlane));
  const strategy = useChat((state) => state.strategy);
  const anonymous = useChat(isAnonymous);
  const isPaired = usePrivatePlane() === "private-synced";
  const [openItem, setOpenItem] = useState<OpenItem | null>(null);
  const [openModels, setOpenModels] = useState(0);
  const buttons = {
    mode: useRef<HTMLButtonElement>(null),
    strategy: useRef<HTMLButtonElement>(null),
    limits: useRef<HTMLButtonElement>(null),
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: the buttons' refs never change
  useEffect(() => {
    const show = (target: ControlTarget) => {
      if (target === "model") {
        setOpenModels((count) => count + 1);
        return;
      }
      setOpenItem(target);
      buttons[target].current?.focus();
    };
    const pending = takePendingControlFocus();
    const frame = pending ? requestAnimationFrame(() => show(pending)) : 0;
    const stop = onControlFocusRequest(show);
    return () => {
      cancelAnimationFrame(frame);
      stop();
    };
  }, []);

  const item = (name: OpenItem) => ({
    open: openItem === name,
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
        onActiveChange={(activeModel) => workbench.store.setState({ activeModel })}
      />
      <ControlStripPill
        name="strategy"
        label="Strategy"
        options={CHAT_STRATEGIES}
        value={strategy}
        onChange={(next) => workbench.store.setState({ strategy: next })}
        {...(anonymous ? { disabledReasons: NEEDS_ACCOUNT } : {})}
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
        <SpendingLimits onClose={() => setOpenItem(null)} />
      </Popover>
      <CostMeter />
    </section>
  );
}

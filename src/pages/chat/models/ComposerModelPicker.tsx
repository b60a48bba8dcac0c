/** The composer's "Model:" button. It chooses the model of the next turn; its menu is loaded when it first opens. */

import { ChevronDown } from "lucide-react";
import { Suspense, useMemo, useState } from "react";
import { Button, Popover, Skeleton, SvgIcon } from "#ui/index.ts";
import { modelName } from "../../../lib/chat/modelLabels.ts";
import { modelOfPin, pinOf } from "../../../lib/chat/models.ts";
import { lazyPart } from "../../../lib/lazyPage.ts";
import {
  FREE_AUTO_MODEL,
  filterAvailableModels,
  getSecondaryRouterModels,
} from "../../../lib/preferences/modelFilter.ts";
import { useModelPreferences } from "../../../lib/preferences/useModelPreferences.ts";
import { useConversationState, usePageState } from "../state/context.ts";
import { settleModelPin } from "../state/modelPin.ts";
import "./modelPicker.css";

const ModelMenu = lazyPart(() => import("./ModelMenu.tsx"));

export function ComposerModelPicker({
  holdsOptions,
  optionsOpen,
  onOptionsClose,
}: {
  /** The menu also has the conversation's further options, wherever the composer shows no controls for them. */
  holdsOptions: boolean;
  /** Opens the menu with those options unfolded. */
  optionsOpen: boolean;
  onOptionsClose(): void;
}) {
  const settings = useConversationState((state) => state.settings);
  const { model: value } = settings;
  const vendorKeys = usePageState((state) => state.vendorKeys);
  const accountPin = usePageState(({ account }) => account?.default_model && pinOf(account.default_model));
  /** The model that answers while none is chosen. */
  const usualPin = usePageState((state) => settleModelPin(state, settings));
  const preferences = useModelPreferences();
  const [open, setOpen] = useState(false);

  const { availableModels: catalog, loading } = preferences;
  const keyed = useMemo(() => new Set(Object.keys(vendorKeys)), [vendorKeys]);
  // The stand-in for the shared free model is offered only while the catalogue can't say whether there is one.
  const available = filterAvailableModels(catalog, keyed).filter(
    (model) => model !== FREE_AUTO_MODEL || (!loading && catalog.length === 0),
  );
  const secondary = keyed.has("openrouter") ? getSecondaryRouterModels(catalog) : [];
  const chosen = [...available, ...secondary].find((model) => pinOf(model) === value);
  const usual = catalog.find((model) => pinOf(model) === usualPin);
  // Where a chat stays on this computer, "Auto" would sound as if it could leave.
  const usualKind = usualPin === accountPin ? "default" : usual?.vendor === "ollama" && "local";
  const defaultLabel = usual && usualKind ? `${modelName(usual)} (${usualKind})` : undefined;
  const named = chosen ?? catalog.find((model) => pinOf(model) === value);
  // No list names a model that its vendor has retired.
  const retired = value && modelOfPin(value);
  const label = named ? modelName(named) : (retired ?? defaultLabel ?? (holdsOptions ? "Automatic" : "Auto"));
  const isWaiting = loading && available.length === 0;

  const close = () => {
    setOpen(false);
    onOptionsClose();
  };

  return (
    <Popover
      open={open || optionsOpen}
      onOpenChange={(next) => (next ? setOpen(true) : close())}
      label="Model"
      side="top"
      align="end"
      trigger={
        <Button small variant="quiet" aria-label={`Model: ${label}`} disabled={isWaiting}>
          <span className="note model-picker__name">Model:</span>{" "}
          <span className="model-picker__value">{isWaiting ? "…" : label}</span>
          <SvgIcon of={ChevronDown} small />
        </Button>
      }
    >
      <Suspense
        fallback={
          <div className="model-picker__waiting">
            <Skeleton />
          </div>
        }
      >
        <ModelMenu
          {...{ preferences, keyed, available, secondary, chosen, defaultLabel }}
          moreOptions={holdsOptions ? { defaultExpanded: optionsOpen } : null}
          onClose={close}
        />
      </Suspense>
    </Popover>
  );
}

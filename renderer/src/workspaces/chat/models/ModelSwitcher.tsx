/** Shows the model that answers, and opens the library of all others. */

import { useContext, useEffect, useRef, useState } from "react";
import { vendorLabel } from "#common/vendors.ts";
import { Mark, Popover } from "#ui/index.ts";
import { SettingsOpen } from "../../../app/shellState.ts";
import type { CatalogModel } from "./catalog.ts";
import { ModelLibrary } from "./ModelLibrary.tsx";
import { useModelCatalog } from "./useModelCatalog.ts";
import "./models.css";

interface ModelSwitcherInput {
  /** `isServices` while nobody is connected here, so that the account's service answers, with one model. */
  onActiveChange(model: CatalogModel | null, isServices: boolean): void;
  /** Each rise opens the library. */
  openSignal?: number;
  isPrivate: boolean;
  /** Goes on with the open chat while no model is selected. */
  localModel: string | undefined;
  /** Goes on with the open chat whatever is selected for others, until another is picked. */
  keptModel: string | undefined;
  onPick(): void;
  /** Changes with the shared settings, which choose a model too, and with signing in or out. */
  revision: string;
}

export function ModelSwitcher({
  onActiveChange,
  openSignal = 0,
  isPrivate,
  localModel,
  keptModel,
  onPick,
  revision,
}: ModelSwitcherInput) {
  const [open, setOpen] = useState(false);
  const models = useModelCatalog({
    isPrivate,
    localModel,
    keptModel,
    onPick,
    revision: `${revision} ${useContext(SettingsOpen)}`,
    onSelected: () => setOpen(false),
  });
  const search = useRef<HTMLInputElement>(null);
  const { active, automatic, catalog, loading, load } = models;
  const answering = active ?? automatic;
  const isServices = catalog !== null && !catalog.automatic;
  const unnamed = automatic ? "Automatic" : loading ? "Loading models" : "Choose model";
  const name = active?.displayName ?? unnamed;

  const report = useRef(onActiveChange);
  report.current = onActiveChange;
  useEffect(() => report.current(answering, isServices), [answering, isServices]);
  // Favourites and the chain may have been changed on another device.
  useEffect(() => {
    if (open) void load();
  }, [open, load]);
  useEffect(() => {
    if (openSignal > 0) setOpen(true);
  }, [openSignal]);

  return (
    <Popover
      open={open}
      onOpenChange={setOpen}
      label="Choose a model"
      side="top"
      align="center"
      mayCoverTrigger
      className="model-library"
      initialFocus={search}
      trigger={
        <button
          type="button"
          className="pill"
          title={active ? vendorLabel(active.vendor) : automatic ? `Now ${automatic.displayName}` : undefined}
          aria-label={`Model: ${name}`}
        >
          <Mark of={active ? vendorLabel(active.vendor) : "◇"} />
          <span
            className="pill__name"
            data-drawn={active && catalog?.stale ? "Last known model" : "Active model"}
          />
          <span className="pill__value">{name}</span>
        </button>
      }
    >
      <ModelLibrary models={models} searchRef={search} onClose={() => setOpen(false)} />
    </Popover>
  );
}

/** A searchable drop-down of the models that can be asked, with the account's favourites on top. */

import { ChevronDown } from "lucide-react";
import { useState } from "react";
import type { ModelPin } from "#common/chat/wire.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Button, Popover, SvgIcon } from "#ui/index.ts";
import { matchesModelSearch, modelName } from "../lib/chat/modelLabels.ts";
import { pinOf } from "../lib/chat/models.ts";
import { filterAvailableModels, type ModelDescriptor } from "../lib/preferences/modelFilter.ts";
import { useModelPreferences } from "../lib/preferences/useModelPreferences.ts";
import { AutoRow, FavoriteStar, ModelGroup, ModelList, ModelRow, NoModelsMatch } from "./ModelList.tsx";

export interface ModelPickerProps {
  /** None stands for the automatic choice. */
  value?: ModelPin | null;
  onChange(pin: ModelPin | null): void;
  /** The list closed without a choice. */
  onClose?(): void;
  /** The vendors that hold the user's key. Without any, only models that need no key are listed. */
  userVendorKeys?: ReadonlySet<string>;
  /** The models to list, in place of those that the keys allow. */
  offered?: readonly ModelDescriptor[];
  /** Left out of the list, unless no other vendor would remain. */
  excludeVendor?: string | null | undefined;
  label?: string;
  /** Tells it from others beside it that have the same model. */
  description?: string;
  dropUp?: boolean;
  defaultOpen?: boolean;
  className?: string;
}

const NO_KEYS: ReadonlySet<string> = new Set();

export function ModelPicker({
  value,
  onChange,
  onClose,
  userVendorKeys = NO_KEYS,
  offered,
  excludeVendor,
  label,
  description,
  dropUp = false,
  defaultOpen = false,
  className,
}: ModelPickerProps) {
  const { availableModels, loading, isFavorite, toggle } = useModelPreferences();
  const [open, setOpen] = useState(defaultOpen);
  const [search, setSearch] = useState("");

  const models = offered ?? (loading ? [] : filterAvailableModels(availableModels, userVendorKeys));
  const others = models.filter((model) => model.vendor !== excludeVendor);
  // A vendor's further models, which can be hundreds, are found by their names.
  const matching = (others.length > 0 ? others : models).filter(
    (model) => matchesModelSearch(model, search) && (!model.secondary || search !== "" || isFavorite(model)),
  );
  const selected = models.find((model) => pinOf(model) === value);
  const selection = selected ? modelName(selected) : value || "Auto";

  const choose = (pin: ModelPin | null) => {
    setOpen(false);
    setSearch("");
    onChange(pin);
  };
  const row = (model: ModelDescriptor) => (
    <ModelRow
      key={pinOf(model)}
      name={modelName(model)}
      selected={model === selected}
      details={
        <>
          <span>{vendorLabel(model.vendor)}</span>
          {userVendorKeys.has(model.vendor) && <span title="Bring your own key">Your key</span>}
          {model.free && <span>free</span>}
          {model.deprecated && <span>⚠ deprecated</span>}
        </>
      }
      star={
        <FavoriteStar
          name={modelName(model)}
          favorite={isFavorite(model)}
          onToggle={() => void toggle(model)}
        />
      }
      onPick={() => choose(pinOf(model))}
    />
  );

  return (
    <Popover
      open={open}
      onOpenChange={(next) => {
        setOpen(next);
        if (!next) onClose?.();
      }}
      label="Choose a model"
      side={dropUp ? "top" : "bottom"}
      trigger={
        <Button
          small
          className={className}
          aria-label={label ? `${label}: ${selection}` : selection}
          aria-description={description}
        >
          {label && <span className="note">{label}:</span>} {selection} <SvgIcon of={ChevronDown} small />
        </Button>
      }
    >
      <ModelList search={search} onSearch={setSearch}>
        <AutoRow selected={!value} onPick={() => choose(null)} />
        <ModelGroup title="★ Favorites">{matching.filter(isFavorite).map(row)}</ModelGroup>
        <ModelGroup title="Planned vendors">
          {[
            <ModelRow
              key="copilot"
              name="GitHub Copilot"
              title="Copilot adapter is not implemented in backend yet"
              details={
                <>
                  <span>copilot</span>
                  <span>not yet available</span>
                </>
              }
              disabled
            />,
          ]}
        </ModelGroup>
        <ModelGroup title="All models">{matching.filter((model) => !isFavorite(model)).map(row)}</ModelGroup>
        {loading && <p className="note model-list__note">Loading models…</p>}
        {!loading && matching.length === 0 && <NoModelsMatch search={search} />}
      </ModelList>
    </Popover>
  );
}

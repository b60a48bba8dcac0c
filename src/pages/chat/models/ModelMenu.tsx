/** What the composer's model picker opens: the models in groups, the chosen one's options, and further settings. */
import { ChevronDown } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { Link } from "react-router";
import type { ModelPin } from "#common/chat/wire.ts";
import { capitalize } from "#common/text.ts";
import { SvgIcon } from "#ui/index.ts";
import {
  AutoRow,
  FavoriteStar,
  ModelGroup,
  ModelList,
  ModelRow,
  NoModelsMatch,
  StarButton,
} from "../../../components/ModelList.tsx";
import {
  capabilityLabels,
  contextLabel,
  latencyLabel,
  matchesModelSearch,
  modelName,
  priceLabel,
} from "../../../lib/chat/modelLabels.ts";
import { isFreeModel, pinOf, vendorOfPin } from "../../../lib/chat/models.ts";
import { trackProductEvent } from "../../../lib/consent/productEvents.ts";
import type { ModelDescriptor } from "../../../lib/preferences/modelFilter.ts";
import type { useModelPreferences } from "../../../lib/preferences/useModelPreferences.ts";
import { chooseModel } from "../controller/settingsCommands.ts";
import { MoreOptions } from "../settings/MoreOptions.tsx";
import { useChatPage, useConversationSettings } from "../state/context.ts";
import { groupModelsByVendor } from "./groupModels.ts";
import { ModelOptionsPanel } from "./ModelOptionsPanel.tsx";

/**
 * Pairs each text with an optional explanation shown on hover. Facts that the model lacks give an
 * empty text and are left out.
 */
function ModelFacts({ model }: { model: ModelDescriptor }) {
  const facts: [text: string | null | undefined, title?: string][] = [
    [model.tier && capitalize(model.tier)],
    ...capabilityLabels(model.capabilities).map((label): [string] => [label]),
    [contextLabel(model.context_window), "Context window size"],
    [priceLabel(model.pricing), "Price per million tokens, input then output"],
    [latencyLabel(model.latency_ms), "How long your answers from it typically take"],
  ];
  // The title serves as key where there is one, and the text elsewhere, so the texts without a
  // title must differ from one another.
  return facts.map(
    ([text, title]) =>
      text && (
        <span key={title ?? text} title={title}>
          {text}
        </span>
      ),
  );
}

/**
 * `defaultExpanded` counts only when the fold is first drawn; later changes to it do nothing. The
 * children exist only while it is open, so state of their own is lost when it closes.
 */
function Fold(props: { label: string; openLabel?: string; defaultExpanded?: boolean; children: ReactNode }) {
  const { label, openLabel = label, defaultExpanded = false } = props;
  const [isOpen, setOpen] = useState(defaultExpanded);
  return (
    <div className="model-picker__fold">
      <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {isOpen ? openLabel : label} <SvgIcon of={ChevronDown} small />
      </button>
      {isOpen && props.children}
    </div>
  );
}

export interface ModelMenuProps {
  preferences: ReturnType<typeof useModelPreferences>;
  /**
   * The vendors for which the user has a key.
   */
  keyed: ReadonlySet<string>;
  available: readonly ModelDescriptor[];
  /** The router's further models, for those who hold its key. */
  secondary: readonly ModelDescriptor[];
  /**
   * Undefined while none is chosen, and also when the chosen pin is in neither `available` nor
   * `secondary`; then there are no options to adjust.
   */
  chosen: ModelDescriptor | undefined;
  /** Names the model that answers while none is chosen: the account's default, or the one with which the chat stays here. */
  defaultLabel: string | undefined;
  /**
   * Null leaves the fold out altogether; otherwise the object is handed to it as props.
   */
  moreOptions: { defaultExpanded: boolean } | null;
  onClose(): void;
}

/**
 * The search, the groups and the rows are worked out anew on each drawing from the lists that the
 * picker passes in. Each pick goes through `choose`, which stores it and closes the menu.
 */
export default function ModelMenu({
  preferences,
  keyed,
  available,
  secondary,
  chosen,
  defaultLabel,
  moreOptions,
  onClose,
}: ModelMenuProps) {
  // While `loading` is true, neither the note about no match nor the one about no models is shown,
  // since an empty list proves nothing yet.
  const { loading, isFavorite, toggle, isVendorFavorite, toggleVendor } = preferences;
  const page = useChatPage();
  const [{ model: value, modelOptions, composerPrivacy }, change] = useConversationSettings();
  // Each mode other than `smart` refuses free models: their rows stay visible but disabled, and a
  // note says why.
  const refusesFree = composerPrivacy !== "smart";
  const [search, setSearch] = useState("");
  const root = useRef<HTMLDivElement>(null);
  // The empty dependency list makes this run once per opening. It focuses the first input inside
  // the menu, without letting the page scroll to it.
  useEffect(() => root.current?.querySelector("input")?.focus({ preventScroll: true }), []);

  // Null stands for "Auto". Only a change to another named model is tracked: picking the present
  // one again, or going back to "Auto", reports nothing but still closes the menu.
  function choose(pin: ModelPin | null): void {
    if (pin && pin !== value) trackProductEvent("model_switched", { model_vendor: vendorOfPin(pin) ?? pin });
    chooseModel(page, pin);
    onClose();
  }

  // Shared by all groups, so a model looks and acts alike wherever it is listed. The pin is its
  // key and also decides whether it is selected.
  function row(model: ModelDescriptor) {
    const pin = pinOf(model);
    // Such a row shows the reason as its title and loses its facts, and it can't be picked.
    const isBlocked = refusesFree && isFreeModel(pin);
    return (
      <ModelRow
        key={pin}
        name={modelName(model)}
        selected={pin === value}
        disabled={isBlocked}
        title={isBlocked ? "Not available in private/incognito mode" : undefined}
        details={isBlocked ? model.free && "private only" : <ModelFacts model={model} />}
        star={
          <FavoriteStar
            name={modelName(model)}
            favorite={isFavorite(model)}
            onToggle={() => void toggle(model)}
          />
        }
        onPick={() => choose(pin)}
      />
    );
  }

  // Following a link closes the menu, which would otherwise stay open over the page.
  const link = (to: string, text: string) => (
    <Link to={to} onClick={onClose}>
      {text}
    </Link>
  );
  // The search narrows both lists before they are grouped, so the groups below hold only matches.
  const matching = available.filter((model) => matchesModelSearch(model, search));
  const matchingSecondary = secondary.filter((model) => matchesModelSearch(model, search));
  // Favorites have a group of their own and are taken out here, so a model from `available` isn't
  // listed twice. That group takes them from `matching` without asking `isListed`, so a secondary
  // model marked as favorite shows even without a search.
  const others = matching.filter((model) => !isFavorite(model));
  // A vendor's further models, which can be hundreds, are found by their names. The router's have a group.
  const isListed = ({ vendor, secondary }: ModelDescriptor) =>
    !secondary || (search !== "" && vendor !== "openrouter");
  // Only vendors without a key get a group each. With a key for `openai` alone, its models stand
  // under "Your API keys" and an `ollama` model under its own vendor.
  const vendorGroups = groupModelsByVendor(
    others.filter((model) => !keyed.has(model.vendor)),
    isVendorFavorite,
  );

  return (
    <div ref={root}>
      <ModelList
        search={search}
        onSearch={setSearch}
        above={
          <>
            {moreOptions && (
              <Fold label="More options" {...moreOptions}>
                <MoreOptions onLeave={onClose} />
              </Fold>
            )}
            {chosen?.options && (
              <Fold label={`Adjust options for ${modelName(chosen)}`} openLabel="Hide options">
                <ModelOptionsPanel
                  model={chosen}
                  values={modelOptions}
                  onChange={(values) => change({ modelOptions: values })}
                />
              </Fold>
            )}
          </>
        }
        below={
          <p className="note model-picker__foot">
            {link("/app/settings/chat-defaults", "Manage favorite vendors & models →")}
          </p>
        }
      >
        <AutoRow
          {...(defaultLabel && { name: defaultLabel })}
          selected={!value}
          onPick={() => choose(null)}
        />
        <ModelGroup title="Your API keys">
          {others.filter((model) => keyed.has(model.vendor) && isListed(model)).map(row)}
        </ModelGroup>
        <ModelGroup title="Favorites">{matching.filter(isFavorite).map(row)}</ModelGroup>
        {vendorGroups.map(({ vendor, label, models }) => {
          // The star pins the vendor as a whole, apart from the stars on its models, and its label
          // names what the next press does.
          const isPinned = isVendorFavorite(vendor);
          const star = (
            <StarButton
              pressed={isPinned}
              label={isPinned ? `Unpin ${label}` : `Pin ${label} to top`}
              title={isPinned ? "Unpin vendor" : "Pin vendor to top"}
              onClick={() => void toggleVendor(vendor)}
            />
          );
          return (
            <ModelGroup key={vendor} title={label} end={star}>
              {models.map(row)}
            </ModelGroup>
          );
        })}
        <ModelGroup title="More models (via OpenRouter)">{matchingSecondary.map(row)}</ModelGroup>
        {refusesFree && (
          <p className="note model-list__note">
            Free (unverified) models are disabled in private/incognito mode.{" "}
            {link("/app/vendors", "Add an API key")} for private inference.
          </p>
        )}
        {!loading && search && matching.length + matchingSecondary.length === 0 && (
          <NoModelsMatch search={search} />
        )}
        {!loading && !search && !refusesFree && available.length === 0 && (
          <p className="note model-list__note">
            No models configured yet. {link("/app/vendors", "Add a vendor API key →")}
          </p>
        )}
      </ModelList>
    </div>
  );
}

/** Sums up the settings of the next turn, and lets the user pin or exclude the sources of the last answer. */
import { useState } from "react";
import type { ContextSource } from "#common/chat/wire.ts";
import { Badge, Button, cx, LinkButton } from "#ui/index.ts";
import { type ContextPins, contextSourceId, toggleContextPin } from "../../../lib/chat/contextPins.ts";
import type { ConversationSettings } from "../../../lib/chat/conversationSettings.ts";
import { meterCost } from "../../../lib/chat/formats.ts";
import { useNamedSources } from "../../../lib/chat/namedSources.ts";

/**
 * Keyed by `composerPrivacy`, so a new privacy mode needs an entry here. `plane` is the class that
 * colours the dot.
 */
const PRIVACY_PLANE_LABELS = {
  smart: { label: "Smart privacy", plane: "plane-badge--cloud" },
  private: { label: "Private", plane: "plane-badge--private-synced" },
  incognito: { label: "Incognito", plane: "plane-badge--session-only" },
};

/**
 * Strategies without an entry, such as "smart", are shown as "Memory on".
 */
const MEMORY_STRATEGY_LABELS = new Map([
  ["recent", "Recent messages only"],
  ["full", "Full context"],
  ["aggressive", "Wide memory search"],
  ["manual", "Selected sources only"],
  ["off", "Memory off"],
]);

/**
 * `list` is the key into `ContextPins`, and `as const` keeps it a literal type so that it can
 * index the pins and be passed to `toggleContextPin`. `add` and `remove` are the button's words
 * for a source that is not, or already is, on that list.
 */
const PIN_ACTIONS = [
  { list: "pinned", tag: "Pinned", add: "Pin", remove: "Unpin" },
  { list: "excluded", tag: "Excluded", add: "Exclude", remove: "Include" },
] as const;

function SourceRow({
  source,
  pins,
  onChange,
}: {
  source: ContextSource;
  pins: ContextPins;
  onChange(pins: ContextPins): void;
}) {
  // The pins store this id, not the title. It also serves as the title of a source that has none.
  const id = contextSourceId(source);
  const title = source.title || id;
  return (
    <li>
      <span>{title}</span>
      {PIN_ACTIONS.map(({ list, tag }) => pins[list].includes(id) && <Badge key={list}>{tag}</Badge>)}
      {PIN_ACTIONS.map(({ list, add, remove }) => {
        // Tags and buttons are derived from the pins that were passed in. The row keeps no state
        // of its own and changes once the settings come back with the new pins.
        const isListed = pins[list].includes(id);
        const verb = isListed ? remove : add;
        return (
          <Button
            key={list}
            small
            variant="quiet"
            aria-pressed={isListed}
            aria-label={`${verb} ${title}`}
            onClick={() => onChange(toggleContextPin(pins, id, list))}
          >
            {verb}
          </Button>
        );
      })}
    </li>
  );
}

export function ContextSourcesLine({
  settings,
  readsMemory,
  onChange,
  modelLabel,
  estimatedCost,
  sources,
}: {
  settings: ConversationSettings;
  /** Whatever the settings say, the private modes take none along. */
  readsMemory: boolean;
  /**
   * Takes just the settings that change. The raw switch sends a strategy, and the rows send a
   * complete new set of pins.
   */
  onChange(patch: Partial<ConversationSettings>): void;
  modelLabel: string;
  /** Null while there is nothing to send. */
  estimatedCost: number | null;
  sources: readonly ContextSource[];
}) {
  const [isListOpen, setListOpen] = useState(false);
  const { label: privacy, plane } = PRIVACY_PLANE_LABELS[settings.composerPrivacy];
  const strategy = MEMORY_STRATEGY_LABELS.get(settings.contextStrategy) ?? "Memory on";
  // `readsMemory` overrules the strategy: "Full context" in the settings still reads "Memory off"
  // when no memory will go along.
  const memory = readsMemory ? strategy : "Memory off";
  // An estimate of 0 is formatted like other amounts. Null alone means that there is none.
  const cost = estimatedCost === null ? null : meterCost(estimatedCost);
  // The spoken version for screen readers, as the visible line sits inside an element with
  // `role="img"`. Joining after `filter` avoids a dangling comma when there is no cost.
  const spoken = [privacy, memory, `model ${modelLabel}`, cost && `estimated cost ${cost}`]
    .filter(Boolean)
    .join(", ");
  // Raw mode is no setting of its own but the strategy "off". Leaving it sets "smart", not the
  // strategy that was chosen before.
  const isRaw = settings.contextStrategy === "off";
  const named = useNamedSources(sources, isListOpen);
  // The `Map` keeps one entry per id: for sources a, b, a it holds two, with a still first but
  // carrying the later object. Sources with an empty id are dropped, because pins are stored by
  // id. The count on the button is taken after this, so it matches the rows.
  const listed = [...new Map(named.map((source) => [contextSourceId(source), source]))].filter(([id]) => id);

  return (
    <>
      <div className="estimates__line">
        <span role="img" aria-label={`Current chat settings: ${spoken}`}>
          <span className={cx("estimates__dot", plane)}>
            <span className="plane-badge__dot" />
          </span>
          {`${privacy} · ${memory} · Model: ${modelLabel}`}
          {cost && (
            <>
              {" · Estimated cost "}
              <span className="cost">{cost}</span>
            </>
          )}
        </span>
        <LinkButton
          role="switch"
          aria-checked={isRaw}
          title="Sends your message exactly as written, with no saved context added."
          onClick={() => onChange({ contextStrategy: isRaw ? "smart" : "off" })}
        >
          {isRaw ? "Raw mode on" : "Raw mode off"}
        </LinkButton>
        {listed.length > 0 && (
          <LinkButton aria-expanded={isListOpen} onClick={() => setListOpen(!isListOpen)}>
            {listed.length === 1 ? "1 source" : `${listed.length} sources`} used last turn
          </LinkButton>
        )}
      </div>
      {isListOpen && listed.length > 0 && (
        <ul className="estimates__sources" aria-label="Context sources used last turn">
          {listed.map(([id, source]) => (
            <SourceRow
              key={id}
              source={source}
              pins={settings.contextPins}
              onChange={(contextPins) => onChange({ contextPins })}
            />
          ))}
        </ul>
      )}
    </>
  );
}

/** The panel that puts a usage bar together. Every change holds at once. */
import { Button, Checkbox, Segments, Select } from "#ui/index.ts";
import { applyUsageBarPreset, defaultUsageBarPrefs, type UsageBarPrefs } from "./prefs.ts";
import {
  type ChosenTile,
  type Thresholds,
  tileOf,
  USAGE_DENSITIES,
  USAGE_DENSITY_LABELS,
  USAGE_SCOPE_LABELS,
  type UsagePresets,
  type UsageRegistry,
} from "./tiles.ts";

/**
 * The panel holds no state of its own: it draws from prefs and hands each edit to onChange as a
 * complete new object. A change therefore shows once the caller passes that object back as prefs.
 */
interface UsageBarSettingsInput<Context> {
  prefs: UsageBarPrefs;
  onChange(prefs: UsageBarPrefs): void;
  registry: UsageRegistry<Context>;
  presets: UsagePresets;
  /**
   * Tiles that get a pair of limit inputs. An empty list leaves the whole fieldset out, and an id
   * the registry lacks draws no row.
   */
  thresholdTileIds: readonly string[];
}

export function UsageBarSettings<Context>({
  prefs,
  onChange,
  registry,
  presets,
  thresholdTileIds,
}: UsageBarSettingsInput<Context>) {
  const { tiles } = prefs;
  // Replaces the tile list and carries the other choices over. The list's order matters, because
  // computeUsageCells yields the cells in that same order.
  const setTiles = (next: ChosenTile[]) => onChange({ ...prefs, tiles: next });

  return (
    <div className="usage-settings" role="dialog" aria-label="Usage bar settings">
      <div className="row">
        <span className="field__label">Presets:</span>
        {Object.entries(presets).map(([name, preset]) => (
          <Button
            key={name}
            small
            onClick={() => onChange(applyUsageBarPreset(prefs, name, registry, presets))}
          >
            {preset.label}
          </Button>
        ))}
        <Button variant="quiet" small onClick={() => onChange(defaultUsageBarPrefs(registry, presets))}>
          Reset to default
        </Button>
      </div>
      <Segments
        legend="Density:"
        value={prefs.density}
        options={USAGE_DENSITIES.map((value) => ({ value, label: USAGE_DENSITY_LABELS[value] }))}
        onPick={(density) => onChange({ ...prefs, density })}
      />
      <ul className="usage-settings__tiles">
        {Object.entries(registry).map(([id, tile]) => {
          // Rows follow the registry's order, so a tile's place among the chosen ones has to be
          // looked up. For a tile that is not chosen this is -1, tiles[-1] is undefined, and entry
          // then doubles as the "is chosen" flag. An id can be chosen twice, as the budgetWatcher
          // preset does with cost: the row then shows, rescopes and moves the first entry, while
          // unticking removes both.
          const at = tiles.findIndex((chosen) => chosen.id === id);
          const entry = tiles[at];
          // Exchanges this tile with the one at the other position, working on a copy because
          // prefs belongs to the caller. With cost, tokens and replyTime chosen, swap(0) from
          // position 1 gives tokens, cost, replyTime.
          const swap = (other: number) => {
            const next = [...tiles];
            const [a, b] = [next[at], next[other]];
            // A position outside the list reads as undefined, so nothing is saved. Without this
            // check the exchange would write an undefined entry into the list.
            if (!a || !b) return;
            [next[at], next[other]] = [b, a];
            setTiles(next);
          };
          return (
            <li key={id}>
              <Checkbox
                checked={Boolean(entry)}
                onChange={(event) =>
                  setTiles(
                    event.target.checked
                      ? [...tiles, { id, scope: tile.defaultScope }]
                      : tiles.filter((chosen) => chosen.id !== id),
                  )
                }
              >
                {tile.label}
              </Checkbox>
              {entry && tile.scopes.length > 1 && (
                <Select
                  quiet
                  aria-label={`${tile.label} scope`}
                  value={entry.scope}
                  options={tile.scopes.map((scope) => [scope, USAGE_SCOPE_LABELS[scope]] as const)}
                  onPick={(scope) => setTiles(tiles.with(at, { id, scope }))}
                />
              )}
              {entry && (
                <span className="usage-settings__order">
                  <Button
                    variant="quiet"
                    small
                    aria-label={`Move ${tile.label} earlier`}
                    disabled={at === 0}
                    onClick={() => swap(at - 1)}
                  >
                    Earlier
                  </Button>
                  <Button
                    variant="quiet"
                    small
                    aria-label={`Move ${tile.label} later`}
                    disabled={at === tiles.length - 1}
                    onClick={() => swap(at + 1)}
                  >
                    Later
                  </Button>
                </span>
              )}
            </li>
          );
        })}
      </ul>
      {thresholdTileIds.length > 0 && (
        <fieldset className="usage-settings__thresholds">
          <legend className="field__label">
            Thresholds (percent for context and budget, dollars for cost)
          </legend>
          {thresholdTileIds.map((id) => {
            // The ids come from the caller separately from the registry, so one may have no tile
            // here and is passed over.
            const tile = tileOf(registry, id);
            if (!tile) return null;
            // Typed as unknown on purpose: normalizing checks that thresholds is an object but not
            // what each entry holds, so this may be null or a string.
            const stored: unknown = prefs.thresholds[id];
            // Both grades start as null and the stored entry is spread over them, so the order
            // counts. A stored { warning: 70 } becomes 70 and null, while a string or a missing
            // entry spreads nothing and leaves both inputs empty.
            const limits: Thresholds = {
              warning: null,
              critical: null,
              ...(typeof stored === "object" ? stored : null),
            };
            // Editing one grade writes the whole pair back, so the other grade survives: 80 typed
            // as the warning of 70 and 90 stores 80 and 90. It also replaces a malformed stored
            // entry with a proper pair.
            return (
              <div key={id} className="row">
                <span className="usage-settings__name">{tile.label}</span>
                {(["warning", "critical"] as const).map((grade) => (
                  <label key={grade} className="row">
                    {grade === "warning" ? "Warning " : "Critical "}
                    <input
                      className="input"
                      type="number"
                      aria-label={`${tile.label} ${grade} threshold`}
                      value={limits[grade] ?? ""}
                      onChange={(event) =>
                        onChange({
                          ...prefs,
                          thresholds: {
                            ...prefs.thresholds,
                            [id]: { ...limits, [grade]: numberOrNull(event.target.value) },
                          },
                        })
                      }
                    />
                  </label>
                ))}
              </div>
            );
          })}
        </fieldset>
      )}
    </div>
  );
}

/**
 * The blank check has to come first, because Number("") is 0 and a cleared field would turn into a
 * limit of zero that an amount of 0 already reaches. So "" gives null, "70" gives 70, and text
 * that is no finite number gives null too.
 */
const numberOrNull = (text: string): number | null =>
  text.trim() !== "" && Number.isFinite(Number(text)) ? Number(text) : null;

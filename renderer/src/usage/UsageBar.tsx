/** A strip of figures above a screen's content. The user chooses which, how much of each, and when to be warned. */
import { useEffect, useRef, useState } from "react";
import { Badge, Button, cx } from "#ui/index.ts";
import { CHAT_USAGE_PRESETS, CHAT_USAGE_TILES } from "./chatTiles.ts";
import { computeUsageCells, loadUsageBarPrefs, saveUsageBarPrefs, type UsageCell } from "./prefs.ts";
import { USAGE_SCOPE_LABELS, type UsageDensity, type UsagePresets, type UsageRegistry } from "./tiles.ts";
import { UsageBarSettings } from "./UsageBarSettings.tsx";
import "./usage.css";

export interface UsageBarInput<Context extends object> {
  /** The measures that the tiles read. While its `loading` is true, the bar counts the seconds. */
  context?: Context;
  /**
   * Preferences are loaded and saved under this key, so bars with different keys keep separate
   * choices.
   */
  storageKey?: string;
  registry?: UsageRegistry<Context>;
  presets?: UsagePresets;
  /** The tiles whose thresholds can be set. */
  thresholdTileIds?: readonly string[];
  ariaLabel?: string;
}

/**
 * Without further props this is the bar for chat figures. The casts switch off the type check
 * between the default registry and `Context`, so a caller with other measures has to pass a
 * registry that reads them.
 */
export function UsageBar<Context extends object>({
  context = {} as Context,
  storageKey = "corvane.usageBar.v1",
  registry = CHAT_USAGE_TILES as UsageRegistry<Context>,
  presets = CHAT_USAGE_PRESETS,
  thresholdTileIds = ["contextFullness", "budgetRemaining", "cost"],
  ariaLabel = "Usage telemetry",
}: UsageBarInput<Context>) {
  // Loaded once on mounting; a later change of the key, registry or presets does not load the
  // preferences again.
  const [prefs, setPrefs] = useState(() => loadUsageBarPrefs(storageKey, registry, presets));
  const [settingsOpen, setSettingsOpen] = useState(false);
  // `Context` need not have a `loading` field, hence the test with `in`. Only the value true
  // starts the counting.
  const elapsedSeconds = useElapsedSeconds("loading" in context && context.loading === true);
  // The seconds come last in the spread and so win over a field of the same name in the context.
  const cells = computeUsageCells(prefs, { ...context, elapsedSeconds }, registry);
  const announcement = useSeverityNews(cells);
  // Stands below the hooks, because React needs them on each render, also while the bar is
  // switched off.
  if (!prefs.enabled) return null;

  // State takes what the save function returns and not `next` itself, so the bar shows the
  // preferences as they came back from saving.
  const change = (next: typeof prefs) => setPrefs(saveUsageBarPrefs(next, storageKey, registry, presets));

  // The live region lies outside the check for `collapsed`, so a warning is announced even while
  // the tiles are hidden. It is rendered empty as well, because screen readers report changes to a
  // region that is already there.
  return (
    <section className="usage-bar" aria-label={ariaLabel}>
      <div className="usage-bar__row">
        <div className="usage-bar__tiles">
          {!prefs.collapsed &&
            cells.map((cell, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the same tile may stand here twice
              <UsageBarTile key={index} cell={cell} density={prefs.density} />
            ))}
        </div>
        <div className="usage-bar__do">
          <Button
            variant="quiet"
            small
            aria-expanded={settingsOpen}
            onClick={() => setSettingsOpen(!settingsOpen)}
          >
            Customize
          </Button>
          <Button variant="quiet" small onClick={() => change({ ...prefs, collapsed: !prefs.collapsed })}>
            {prefs.collapsed ? "Show usage" : "Hide"}
          </Button>
        </div>
      </div>
      <p className="unseen" aria-live="polite">
        {announcement}
      </p>
      {settingsOpen && (
        <UsageBarSettings
          prefs={prefs}
          onChange={change}
          registry={registry}
          presets={presets}
          thresholdTileIds={thresholdTileIds}
        />
      )}
    </section>
  );
}

/**
 * The scope is added only where a measure appears in several scopes and the density leaves room
 * for it. The detail is in the tooltip at each density, but in the text only at "detailed".
 */
function UsageBarTile({ cell, density }: { cell: UsageCell; density: UsageDensity }) {
  const { result, severity } = cell;
  return (
    <span className={cx("usage-tile", `usage-tile--${severity}`)} title={result.detail}>
      <span>
        {cell.label}
        {cell.manyScopes && density !== "line" && `, ${USAGE_SCOPE_LABELS[cell.scope].toLowerCase()}`}:
      </span>{" "}
      <strong className="number">{result.value}</strong>
      {density === "detailed" && result.detail && <small> ({result.detail})</small>}
      {severity !== "normal" && (
        <>
          {" "}
          <Badge tone={severity === "critical" ? "danger" : "warning"}>
            {severity === "critical" ? "Critical" : "Warning"}
          </Badge>
        </>
      )}
    </span>
  );
}

/**
 * Counts whole seconds while `loading` is true and gives 0 otherwise.
 */
function useElapsedSeconds(loading: boolean): number {
  const [elapsed, setElapsed] = useState(0);
  useEffect(() => {
    if (!loading) return;
    // The update takes the current count as its argument, since the effect runs once per loading
    // phase and would otherwise keep adding to the value it started with.
    const timer = setInterval(() => setElapsed((seconds) => seconds + 1), 1000);
    // Runs when loading ends as well as on unmounting. After seven seconds the value goes from 7
    // back to 0, so the next phase starts afresh.
    return () => {
      clearInterval(timer);
      setElapsed(0);
    };
  }, [loading]);
  return elapsed;
}

/** Says once that a measure has become worse; that it is well again needs no words. */
function useSeverityNews(cells: readonly UsageCell[]): string {
  const [announcement, setAnnouncement] = useState("");
  // Holds the last severity per measure. It is a ref because noting a severity must not cause
  // another render.
  const last = useRef(new Map<string, string>());
  // Has no dependency list and runs after each render. That does not loop: the render caused by an
  // announcement finds the same severities, so it has no news and sets nothing.
  useEffect(() => {
    const news = cells.filter(({ id, scope, severity }) => {
      // The scope belongs to the key, so one measure is tracked separately in each scope. The same
      // tile standing twice shares one key and is announced once.
      const place = `${id}/${scope}`;
      // A measure not seen before counts as normal, so one that starts out critical is announced
      // at once.
      const before = last.current.get(place) ?? "normal";
      // Normal is stored too, so a measure that recovers and slips again makes news again. The
      // sequence normal, warning, warning, critical, normal gives two announcements, at the first
      // warning and at critical.
      last.current.set(place, severity);
      return severity !== "normal" && severity !== before;
    });
    // Without news the earlier text stays, so nothing is read out again.
    if (news.length > 0)
      setAnnouncement(
        news.map(({ label, severity, result }) => `${label} ${severity}: ${result.value}`).join(". "),
      );
  });
  return announcement;
}

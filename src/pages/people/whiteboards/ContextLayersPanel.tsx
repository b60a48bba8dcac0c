/** What goes along with the questions of AI blocks, and the switch that leaves it out. */
import { Badge, Disclosure, SwitchRow } from "#ui/index.ts";

/**
 * `isAlwaysOn` marks what raw mode cannot switch off. The rows are only for display: what a
 * question really carries is decided where it is sent, so the two have to be kept in step by hand.
 */
const LAYERS = [
  { name: "Active behavior", kind: "persona", isAlwaysOn: false },
  { name: "User goals", kind: "context", isAlwaysOn: false },
  { name: "Personal info remover", kind: "hook", isAlwaysOn: true },
];

export function ContextLayersPanel({
  isRaw,
  onRawChange,
}: {
  isRaw: boolean;
  onRawChange(isRaw: boolean): void;
}) {
  // Without raw mode all three layers pass and the badge says "3 active"; with it only the last
  // one does, "1 active". The filter keeps the same objects, which is why `includes` can find a
  // layer in the rows below.
  const active = LAYERS.filter(({ isAlwaysOn }) => isAlwaysOn || !isRaw);
  const summary = (
    <>
      Corvane context <Badge>{active.length} active</Badge> {isRaw && <Badge tone="warning">raw mode</Badge>}
    </>
  );
  return (
    <div className="board-context">
      <Disclosure summary={summary}>
        <ul className="ruled-list">
          {LAYERS.map((layer) => (
            <li key={layer.name}>
              <span className="ruled-list__main">{layer.name}</span>
              <span className="note">{layer.kind}</span>
              <Badge tone={active.includes(layer) ? "good" : undefined}>
                {active.includes(layer) ? "on" : "off"}
              </Badge>
            </li>
          ))}
        </ul>
        <SwitchRow
          title="Raw mode"
          note="Run without any Corvane context injections"
          checked={isRaw}
          onChange={onRawChange}
        />
      </Disclosure>
    </div>
  );
}

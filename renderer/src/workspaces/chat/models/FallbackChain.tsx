/** The models that are tried in turn when the chosen one fails. Edits hold once the chain is saved. */
import { ArrowDown, ArrowUp, X } from "lucide-react";
import { LONGEST_FALLBACK_CHAIN } from "#common/preferences.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Button, CardHeader, IconButton } from "#ui/index.ts";
import { modelKey } from "./catalog.ts";
import type { ModelCatalogState } from "./useModelCatalog.ts";

/**
 * Edits go through setChain, which replaces the whole unsaved list held by the hook; only
 * saveChain sends it on. The library draws this card just when a catalogue is there and Private
 * mode is off.
 */
export function FallbackChain({ models }: { models: ModelCatalogState }) {
  // The hook has already taken the selected model out of this chain, so the count, the positions
  // and what gets saved all refer to the filtered list.
  const { chain, setChain, busy, catalog } = models;
  const swap = (at: number, other: number) => {
    const [a, b] = [chain[at], chain[other]];
    // The check keeps out positions beyond the ends: with(-1) would write to the last entry, and
    // an index equal to the length would throw. Both calls copy, so the old array stays as it was.
    // Moving C up in [A, B, C] is swap(2, 1): first [A, B, B], then [A, C, B].
    if (a && b) setChain(chain.with(at, b).with(other, a));
  };

  // A running change disables every button. A stale catalogue blocks only saving, so the list can
  // still be rearranged.
  return (
    <section className="fallback-chain" aria-label="Model fallback chain">
      <CardHeader
        title="Fallback chain"
        note="Corvane tries these in order if the active model fails before answering. No vendor stands in for a model on this computer."
        actions={
          <span className="note">
            {chain.length}/{LONGEST_FALLBACK_CHAIN}
          </span>
        }
      />
      {chain.length === 0 ? (
        <p className="note">No fallback models selected.</p>
      ) : (
        <ol className="steps">
          {chain.map((entry, at) => (
            <li key={modelKey(entry)}>
              <span>
                <strong>{entry.label}</strong>
                <small>{vendorLabel(entry.vendor)}</small>
              </span>
              <IconButton
                icon={ArrowUp}
                label={`Move ${entry.label} up`}
                disabled={busy || at === 0}
                onClick={() => swap(at, at - 1)}
              />
              <IconButton
                icon={ArrowDown}
                label={`Move ${entry.label} down`}
                disabled={busy || at === chain.length - 1}
                onClick={() => swap(at, at + 1)}
              />
              <IconButton
                icon={X}
                label={`Remove ${entry.label} from fallbacks`}
                disabled={busy}
                onClick={() => setChain(chain.toSpliced(at, 1))}
              />
            </li>
          ))}
        </ol>
      )}
      <div className="row">
        <Button small variant="quiet" disabled={busy || chain.length === 0} onClick={() => setChain([])}>
          Clear
        </Button>
        <Button
          small
          variant="primary"
          disabled={busy || catalog?.stale}
          onClick={() => void models.saveChain()}
        >
          Save chain
        </Button>
      </div>
    </section>
  );
}

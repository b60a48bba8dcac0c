/** The patterns of privacy packs as detectors of the pseudonymiser. Strangers wrote them: see `userPatterns.ts`. */
import type { PseudonymizerPackManifest } from "#common/catalogue/manifest.ts";
import type { Detector } from "#common/redaction/detectors.ts";
import { detectorsOf, type PseudonymMode } from "#common/redaction/pseudonyms.ts";
import { detect, readForDetectors } from "#common/redaction/redaction.ts";
import { refuse } from "../../errors.ts";
import { compilePattern, createTimeLimit, lookUp } from "../userPatterns.ts";
import { VALIDATORS } from "./validators.ts";

/** For all texts of one turn. */
const TIME_LIMIT_MS = 2_000;

type Span = readonly [start: number, end: number];

/** The parts of a span that nothing has claimed yet, which it claims. */
function claimRest(claimed: Uint8Array, [start, end]: Span): Span[] {
  const parts: [number, number][] = [];
  for (let at = start; at < end; at++) {
    if (claimed[at]) continue;
    const last = parts.at(-1);
    if (last?.[1] === at) last[1]++;
    else parts.push([at, at + 1]);
  }
  claimed.fill(1, start, end);
  return parts;
}

/** "pack:<slug>" for a detector of a pack. */
export const findPackOf = (detectorId: string): string | undefined => /^pack:[^:]+/.exec(detectorId)?.[0];

const compilePackPattern = ({ regex, flags }: PseudonymizerPackManifest["patterns"][number]) =>
  compilePattern(regex, flags?.includes("i"));

/**
 * For one turn. The pseudonymiser drops a find that overlaps an earlier one, which would leave the rest of it
 * readable. So each detector finds only the parts of its matches that `mode` and the patterns before it have left.
 */
export function createPackDetectors(
  packs: readonly PseudonymizerPackManifest[],
  mode: PseudonymMode,
  countTime = <Result>(search: () => Result): Result => search(),
): { detectors: Detector[]; searchAhead(texts: readonly string[]): void } {
  const patterns = packs.flatMap(({ slug, patterns }) => patterns.map((pattern) => ({ ...pattern, slug })));
  const withinLimit = createTimeLimit(TIME_LIMIT_MS, () =>
    refuse(422, "pack_timeout", "A privacy pack took too long on this text, so it was not sent."),
  );
  const finders = patterns.map(compilePackPattern);
  let last: { text: string; spans: Span[][] } | undefined;
  const foundAhead = new Map<string, Span[][]>();
  const search = (text: string): Span[][] =>
    patterns.map(({ validate }, at) =>
      [...(finders[at]?.(text) ?? [])].filter(
        (span) => !validate || VALIDATORS[validate](text.slice(...span)),
      ),
    );

  function findAll(text: string): Span[][] {
    const matches =
      foundAhead.get(text) ??
      lookUp(() => search(text))?.result ??
      countTime(() => withinLimit(() => search(text)));
    if (matches.every((spans) => spans.length === 0)) return matches;
    const claimed = new Uint8Array(text.length);
    for (const { start, end } of detect(text, detectorsOf(mode))) claimed.fill(1, start, end);
    return matches.map((spans) => spans.flatMap((span) => claimRest(claimed, span)));
  }

  const detectors = patterns.map(
    ({ slug, id, prefix }, at): Detector => ({
      id: `pack:${slug}:${id}`,
      // The pseudonymiser makes the placeholder from the label.
      label: prefix,
      find(text) {
        if (last?.text !== text) last = { text, spans: findAll(text) };
        return last.spans[at] ?? [];
      },
    }),
  );
  return {
    detectors,
    /** Under one watch: one for each message of a long conversation takes longer than the searches. */
    searchAhead(texts) {
      if (patterns.length === 0) return;
      const searchAll = () => {
        for (const { text } of texts.flatMap((one) => readForDetectors(one)))
          if (!foundAhead.has(text)) foundAhead.set(text, search(text));
      };
      countTime(() => withinLimit(searchAll));
    },
  };
}

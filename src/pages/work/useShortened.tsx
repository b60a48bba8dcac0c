/** Long lists begin short: what comes after them on the page stays in reach. */
import { useState } from "react";
import { Button } from "#ui/index.ts";

const FIRST_ENTRIES = 20;
/** A few more are no reason for a button. */
const LONG_FROM = 25;

/** The list's first entries, and the button that brings the others. */
export function useShortened<Entry>(entries: readonly Entry[]) {
  const [isWhole, setWhole] = useState(false);
  const isLong = entries.length >= LONG_FROM;
  return {
    shown: isLong && !isWhole ? entries.slice(0, FIRST_ENTRIES) : entries,
    more: isLong && (
      <Button small variant="quiet" aria-expanded={isWhole} onClick={() => setWhole(!isWhole)}>
        {isWhole ? "Show fewer" : `Show all ${entries.length}`}
      </Button>
    ),
  };
}

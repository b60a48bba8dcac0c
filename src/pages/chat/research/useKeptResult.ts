/** As `useState` for what several models were paid for: it is there again after a visit to another page. */
import { useState } from "react";
import { holdOffReload } from "../../../lib/drafts/holdTab.ts";
import { onSignOut } from "../../../lib/stores/auth.ts";

const kept = new Map<string, unknown>();
let allowReload = () => {};
onSignOut(() => {
  kept.clear();
  allowReload();
});

export function useKeptResult<Result>(name: string) {
  const [result, setResult] = useState(() => kept.get(name) as Result | undefined);
  const keep = (next: Result | undefined) => {
    kept.set(name, next);
    allowReload();
    if ([...kept.values()].some(Boolean)) allowReload = holdOffReload();
    setResult(next);
  };
  return [result, keep] as const;
}

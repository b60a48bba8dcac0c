/** As `useState` for what several models were paid for: it is there again after a visit to another page. */
import { createStore, useStore } from "zustand";
import { holdOffReload } from "../../../lib/drafts/holdTab.ts";
import { onSignOut } from "../../../lib/stores/auth.ts";

const keptResults = createStore<Readonly<Record<string, unknown>>>(() => ({}));
let allowReload = () => {};
onSignOut(() => {
  keptResults.setState({}, true);
  allowReload();
});

export function useKeptResult<Result>(name: string) {
  const result = useStore(keptResults, (kept) => kept[name]) as Result | undefined;
  const keep = (next: Result | undefined) => {
    keptResults.setState({ [name]: next });
    allowReload();
    if (Object.values(keptResults.getState()).some(Boolean)) allowReload = holdOffReload();
  };
  return [result, keep] as const;
}

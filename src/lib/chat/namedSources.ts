/**
 * The titles of what an answer was given. A saved answer keeps ids alone, so that what was deleted since is named nowhere;
 * the titles are asked for when somebody looks.
 */
import type { memoryApi } from "#common/api/memory.ts";
import { useLoad } from "#ui/index.ts";
import { clientFor } from "../api/clientFor.ts";

const call = clientFor<typeof memoryApi>();
const MOST = 200;

type Source = { [Field in "title" | "id" | "canonical_memory_id"]?: string | null | undefined };

const idOf = ({ canonical_memory_id, id }: Source) => canonical_memory_id ?? id ?? "";

/** The sources with a title each. `isShown`: nothing is asked for a list that is closed. */
export function useNamedSources<Some extends Source>(sources: readonly Some[] = [], isShown = true): Some[] {
  const ids = sources.flatMap((source) => (source.title ? [] : idOf(source) || [])).slice(0, MOST);
  const { data } = useLoad(
    async () => (await call("POST /v1/tesk/memory/titles", { body: { ids } })).titles,
    { key: ids.join(" "), enabled: isShown && ids.length > 0 },
  );
  return sources.map((source) =>
    source.title || !idOf(source) || !data
      ? source
      : { ...source, title: data[idOf(source)] ?? "No longer there" },
  );
}

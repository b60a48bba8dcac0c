/** The user's artifacts, the one that is open, and the marketplace beside them. */
import { useCallback, useContext, useEffect, useRef, useState } from "react";
import { errorText, useLatest } from "#ui/index.ts";
import { AccountChanges, LocalOnly } from "../../app/shellState.ts";
import { artifactsBridge, type Result } from "../../lib/bridge/index.ts";
import { useActions } from "../../lib/useActions.ts";
import type { Artifact, ArtifactDetail, KindFilter, MarketplaceItem } from "./artifacts.ts";

const TYPING_PAUSE = 180;

export type LibraryTab = "library" | "marketplace";
type Identity = Pick<Artifact, "slug" | "version">;

export const artifactKey = ({ slug, version }: Identity): string => `${slug}:${version}`;
const isSame = (a: Identity | null | undefined, b: Identity) =>
  a != null && artifactKey(a) === artifactKey(b);

export type Library = ReturnType<typeof useLibrary>;

export function useLibrary({ showRoutines }: { showRoutines(): void }) {
  const [tab, setTab] = useState<LibraryTab>("library");
  const [kind, setKind] = useState<KindFilter>("all");
  const [query, setQuery] = useState("");
  const [list, setList] = useState<Result<"artifacts.list">>();
  const [loading, setLoading] = useState(true);
  const [items, setItems] = useState<readonly MarketplaceItem[]>();
  const [browsing, setBrowsing] = useState(true);
  /** Each rise reads the marketplace again. */
  const [browses, setBrowses] = useState(0);
  const [selected, select] = useState<Artifact | null>(null);
  const [detail, setDetail] = useState<ArtifactDetail | null>(null);
  const [error, setError] = useState("");
  const { running, run } = useActions(setError);
  const [accountChanges, localOnly] = [useContext(AccountChanges), useContext(LocalOnly)];
  const beginList = useLatest();
  const beginBrowse = useLatest();
  const beginDetail = useLatest();
  const filter = useRef({ kind, query });
  filter.current = { kind, query };

  /** Selects `wanted` if it is listed, else keeps the selection. */
  const loadAndSelect = useCallback(
    async (wanted?: Identity) => {
      const isNewest = beginList();
      setError("");
      setLoading(true);
      try {
        const found = await artifactsBridge.list({ ...filter.current, limit: 100 });
        if (!isNewest()) return;
        setList(found);
        const find = (identity?: Identity | null) => found.artifacts.find((one) => isSame(identity, one));
        select((before) => find(wanted) ?? find(before) ?? found.artifacts[0] ?? null);
      } catch (failure) {
        if (isNewest()) setError(errorText(failure));
      }
      if (isNewest()) setLoading(false);
    },
    [beginList],
  );
  const load = useCallback(() => loadAndSelect(), [loadAndSelect]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of the filter or the account loads again
  useEffect(() => {
    const pause = setTimeout(load, TYPING_PAUSE);
    return () => clearTimeout(pause);
  }, [kind, query, accountChanges, localOnly, load]);

  /** Both lists: a failure may have kept either of them away. */
  const readAgain = useCallback(() => {
    setBrowses((count) => count + 1);
    void load();
  }, [load]);

  // Who comes back from the web app should find what they made there.
  useEffect(() => {
    window.addEventListener("focus", readAgain);
    return () => window.removeEventListener("focus", readAgain);
  }, [readAgain]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the marketplace is another with an account
  useEffect(() => {
    const isNewest = beginBrowse();
    if (tab !== "marketplace") return;
    setBrowsing(true);
    const pause = setTimeout(async () => {
      try {
        const page = await artifactsBridge.browseMarketplace({ kind, query, page: 1 });
        if (isNewest()) setItems(page.items);
      } catch (failure) {
        if (isNewest()) setError(errorText(failure));
      }
      if (isNewest()) setBrowsing(false);
    }, TYPING_PAUSE);
    return () => clearTimeout(pause);
  }, [tab, kind, query, accountChanges, localOnly, browses, beginBrowse]);

  useEffect(() => {
    const isNewest = beginDetail();
    // What is on screen stays there only while it is the chosen one.
    setDetail((before) => (selected && isSame(before?.artifact, selected) ? before : null));
    if (!selected) return;
    artifactsBridge.get(selected).then(
      (found) => isNewest() && setDetail(found),
      (failure) => isNewest() && setError(errorText(failure)),
    );
  }, [selected, beginDetail]);

  const takeAway = (key: "delete" | "revoke", request: () => Promise<unknown>) =>
    run(key, async () => {
      await request();
      select(null);
      await load();
    });

  return {
    ...{ tab, setTab, kind, setKind, query, setQuery, running, error, load, readAgain },
    ...{
      artifacts: list?.artifacts ?? [],
      /** Undefined until the list has been read. */
      total: list?.total,
      account: list?.account,
      loading,
      selected,
      detail,
    },
    /** Undefined until the marketplace has been read. */
    items,
    browsing,

    select(artifact: Artifact): void {
      // What has failed with the one before is no word about this one.
      setError("");
      // As a new object it is read again, also when it was the one that failed.
      select({ ...artifact });
    },

    remove: (artifact: Artifact) => takeAway("delete", () => artifactsBridge.remove(artifact)),
    revoke: (artifact: Artifact) => takeAway("revoke", () => artifactsBridge.revoke(artifact)),
    install: (item: MarketplaceItem) =>
      run(artifactKey(item), async () => {
        setError("");
        await artifactsBridge.install(item);
        // The library does not list it.
        if (item.kind === "routine") return showRoutines();
        await loadAndSelect(item);
        setTab("library");
      }),
    async showSaved(artifact: Artifact): Promise<void> {
      await load();
      select(artifact);
    },
  };
}

/** The catalogue on screen, and the changes to it: one at a time, each taking over only what the account answered. */
import { useCallback, useEffect, useRef, useState } from "react";
import { errorText } from "../../../../../ui/index.ts";
import { modelsBridge } from "../../../lib/bridge/index.ts";
import { type CatalogModel, type DesktopModelCatalog, type ModelChoice, modelKey } from "./catalog.ts";

export const LONGEST_CHAIN = 5;

export type ModelCatalogState = ReturnType<typeof useModelCatalog>;

export function useModelCatalog({ onSelected }: { onSelected(): void }) {
  const [catalog, setCatalog] = useState<DesktopModelCatalog | null>(null);
  const [loading, setLoading] = useState(true);
  const [error, setError] = useState("");
  /** Names the running change: "select:…", "favorite:…" or "fallbacks". */
  const [busyKey, setBusyKey] = useState("");
  const [chain, setChain] = useState<readonly ModelChoice[]>([]);
  const running = useRef(false);

  const load = useCallback(async () => {
    setLoading(true);
    setError("");
    try {
      const loaded = await modelsBridge.list();
      setCatalog(loaded);
      setChain(loaded.fallbacks ?? []);
    } catch (failure) {
      setError(errorText(failure));
    }
    setLoading(false);
  }, []);
  useEffect(() => void load(), [load]);

  async function change(key: string, request: () => Promise<Partial<DesktopModelCatalog>>): Promise<void> {
    if (running.current) return;
    running.current = true;
    setBusyKey(key);
    setError("");
    try {
      const answered = await request();
      setCatalog((before) => before && { ...before, ...answered, source: "cloud", stale: false });
    } catch (failure) {
      setError(errorText(failure));
    }
    running.current = false;
    setBusyKey("");
  }

  const { selected } = catalog ?? {};
  const isFavorite = (model: CatalogModel) =>
    catalog?.favorites.some((saved) => modelKey(saved) === modelKey(model)) ?? false;

  return {
    catalog,
    loading,
    error,
    busy: busyKey !== "",
    load,
    active: catalog?.models.find((model) => selected && modelKey(model) === modelKey(selected)) ?? null,
    isFavorite,

    select: (model: CatalogModel) =>
      change(`select:${modelKey(model)}`, async () => {
        const answer = await modelsBridge.select(model);
        setChain((before) => before.filter((entry) => modelKey(entry) !== modelKey(model)));
        onSelected();
        return { selected: answer.selected };
      }),

    toggleFavorite: (model: CatalogModel) =>
      change(`favorite:${modelKey(model)}`, async () => ({
        favorites: (await modelsBridge.setFavorite(model, !isFavorite(model))).favorites,
      })),

    chain,
    setChain,
    saveChain: () =>
      change("fallbacks", async () => {
        const { fallbacks } = await modelsBridge.setFallbacks(chain);
        setChain(fallbacks);
        return { fallbacks };
      }),
  };
}

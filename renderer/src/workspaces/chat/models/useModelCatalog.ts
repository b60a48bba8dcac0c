/** The catalogue on screen, and the changes to it: one at a time, each taking over only what the account answered. */
import { useCallback, useContext, useEffect, useMemo, useRef, useState } from "react";
import { errorText, useLoad } from "#ui/index.ts";
import { AccountChanges } from "../../../app/shellState.ts";
import { modelsBridge, primaryStageBridge, type Result } from "../../../lib/bridge/index.ts";
import { type CatalogModel, type DesktopModelCatalog, type ModelChoice, modelKey } from "./catalog.ts";

type ModelName = Pick<CatalogModel, "vendor" | "modelId">;

export type ModelCatalogState = ReturnType<typeof useModelCatalog>;

/** Private mode may ask a model that the catalogue does not list. */
const unlistedModel = (model: ModelName): CatalogModel => ({
  ...model,
  displayName: model.modelId,
  tier: "mid",
  free: false,
  deprecated: false,
  capabilities: [],
});

const answeringOf = ({ choice, model }: Result<"primaryStage.getProviderChoice">): ModelName | undefined =>
  choice && model ? { vendor: choice.vendor, modelId: model } : undefined;

interface ModelCatalogOptions {
  /** Private mode has a choice of its own, which holds without the daemon too. */
  isPrivate: boolean;
  /** Answers while no model is selected. */
  localModel: string | undefined;
  /** Answers in place of the selected one. */
  keptModel: string | undefined;
  onPick(): void;
  /** Each new value says that the choices may have been changed elsewhere. */
  revision: unknown;
  onSelected(): void;
}

export function useModelCatalog({
  isPrivate,
  localModel,
  keptModel,
  onPick,
  revision,
  onSelected,
}: ModelCatalogOptions) {
  const privateChoice = useLoad(() => primaryStageBridge.getProviderChoice().then(answeringOf), { revision });
  const [catalog, setCatalog] = useState<DesktopModelCatalog | null>(null);
  const [loading, setLoading] = useState(true);
  const [error, setError] = useState("");
  /** Names the running change: "select:…", "favorite:…" or "fallbacks". */
  const [busyKey, setBusyKey] = useState("");
  /** The fallback chain as the user has changed it, until it is saved. */
  const [unsaved, setUnsaved] = useState<{ over: string; chain: readonly ModelChoice[] }>();
  const running = useRef(false);

  const load = useCallback(async () => {
    setLoading(true);
    setError("");
    try {
      setCatalog(await modelsBridge.list());
    } catch (failure) {
      setError(errorText(failure));
    }
    setLoading(false);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each revision reads again
  useEffect(() => void load(), [load, revision]);

  async function change(key: string, request: () => Promise<Partial<DesktopModelCatalog>>): Promise<void> {
    if (running.current) return;
    running.current = true;
    setBusyKey(key);
    setError("");
    try {
      const answered = await request();
      setCatalog((before) => before && { ...before, ...answered });
    } catch (failure) {
      setError(errorText(failure));
    }
    running.current = false;
    setBusyKey("");
  }

  const stored = catalog?.fallbacks ?? [];
  // Changes outlast a new reading of the chain, unless it was changed elsewhere too, or is another account's.
  const over = JSON.stringify([useContext(AccountChanges), stored.map(modelKey)]);
  const chain = (unsaved?.over === over ? unsaved.chain : stored).filter(
    // No model stands in for itself.
    (entry) => !catalog?.selected || modelKey(entry) !== modelKey(catalog.selected),
  );

  const selected = isPrivate ? privateChoice.data : catalog?.selected;
  const staying = keptModel ?? (isPrivate || selected ? undefined : localModel);
  const active = useMemo(() => {
    const answering = staying ? { vendor: "ollama", modelId: staying } : selected;
    if (!answering) return null;
    return (
      catalog?.models.find((model) => modelKey(model) === modelKey(answering)) ?? unlistedModel(answering)
    );
  }, [catalog, selected, staying]);
  /** Who answers while nothing is selected. Private mode always has a choice of its own. */
  const automatic = useMemo(() => {
    const taken = isPrivate ? undefined : catalog?.automatic;
    if (!taken) return null;
    return catalog?.models.find((model) => modelKey(model) === modelKey(taken)) ?? unlistedModel(taken);
  }, [catalog, isPrivate]);
  const isFavorite = (model: CatalogModel) =>
    catalog?.favorites.some((saved) => modelKey(saved) === modelKey(model)) ?? false;

  return {
    catalog,
    loading,
    error,
    busy: busyKey !== "",
    load,
    active,
    automatic,
    isPrivate,
    isFavorite,

    select: (model: CatalogModel) =>
      change(`select:${modelKey(model)}`, async () => {
        if (isPrivate) {
          const choice = { vendor: model.vendor, model: model.modelId };
          privateChoice.setData(answeringOf(await primaryStageBridge.setProviderChoice(choice)));
          onPick();
          onSelected();
          return {};
        }
        const answer = await modelsBridge.select(model);
        onPick();
        onSelected();
        return { selected: answer.selected, source: answer.synced ? "cloud" : "cache" };
      }),

    selectAutomatic: () =>
      change("select:automatic", async () => {
        const { synced } = await modelsBridge.selectAutomatic();
        onSelected();
        return { selected: undefined, source: synced ? "cloud" : "cache" };
      }),

    toggleFavorite: (model: CatalogModel) =>
      change(`favorite:${modelKey(model)}`, async () => ({
        favorites: (await modelsBridge.setFavorite(model, !isFavorite(model))).favorites,
      })),

    chain,
    setChain: (next: readonly ModelChoice[]) => setUnsaved({ over, chain: next }),
    saveChain: () =>
      change("fallbacks", async () => {
        const { fallbacks } = await modelsBridge.setFallbacks(chain);
        setUnsaved(undefined);
        return { fallbacks };
      }),
  };
}

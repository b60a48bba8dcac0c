/** The requests of the rules library. */
import type { Artifact, artifactsApi, ConvertedArtifact } from "#common/api/artifacts.ts";
import type { marketplaceApi } from "#common/api/marketplace.ts";
import type { rulesApi } from "#common/api/rules.ts";
import type { preferencesApi } from "#common/api/settings/preferences.ts";
import { withFreeId } from "#common/dwp/document.ts";
import { parseAIPreference } from "#common/preferences.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { ApiError } from "../../../lib/api/errors.ts";
import { loadLockedPrefs } from "../../../lib/chat/teamLocks.ts";
import { importDocument } from "../../../lib/dwp/api.ts";

const call = clientFor<
  typeof rulesApi & typeof artifactsApi & typeof marketplaceApi & typeof preferencesApi
>();

const COLLECTIONS = {
  policy: "policies",
  guideline: "guidelines",
  playbook: "playbooks",
  strategy: "strategies",
} as const;
export type LibraryKind = keyof typeof COLLECTIONS;
export type LibraryRow = Artifact & { readonly kind: LibraryKind };

export const listRows = async (kind: LibraryKind) =>
  (await call(`GET /${COLLECTIONS[kind]}`)).items as LibraryRow[];
export const deleteRow = ({ kind, id }: LibraryRow) =>
  call(`DELETE /${COLLECTIONS[kind]}/:id`, { params: { id } });
/** Another device may have switched it since this page was loaded. */
export const toggleRow = (kind: Exclude<LibraryKind, "strategy">, id: string, enabled: boolean) =>
  call(`PATCH /v1/${COLLECTIONS[kind]}/:id/toggle`, { params: { id }, body: { enabled } });
export const moveRow = async ({ kind, id }: LibraryRow, direction: "up" | "down") =>
  (await call("PATCH /v1/dwp/order/:kind/:id", { params: { kind, id }, body: { direction } })).moved;
export const rateRow = ({ kind, id }: LibraryRow, stars: number, comment: string) =>
  call("POST /v1/dwp/rate/:kind/:id", { params: { kind, id }, body: { stars, ...(comment && { comment }) } });
export const estimateRow = ({ kind, id }: LibraryRow) =>
  call("POST /v1/dwp/estimate", { body: { refs: [{ kind, id }] } });

/** A new document must not take the place of a stored one with the same id. */
export const giveFreeId = async (kind: LibraryKind, yaml: string) =>
  withFreeId(
    yaml,
    (await listRows(kind)).map(({ artifact_id }) => artifact_id),
  );
export const importNewDocument = async (kind: LibraryKind, yaml: string) =>
  importDocument(await giveFreeId(kind, yaml), { replaces: false });

const MAX_WAITS = 5;
/** Hundreds of files can use up what the service does for one account in a minute. The import goes on in the next. */
async function sendWhenAllowed<T>(send: () => Promise<T>): Promise<T> {
  for (let waits = 0; ; waits++)
    try {
      return await send();
    } catch (failure) {
      const seconds = failure instanceof ApiError && Number(failure.body.retry_after);
      if (!seconds || waits === MAX_WAITS) throw failure;
      await new Promise((resolve) => setTimeout(resolve, seconds * 1_000));
    }
}

export const convertSkill = (content: string) =>
  sendWhenAllowed(() => call("POST /import/claude-skill", { body: { content } }));
export const convertCursorRules = (content: string) =>
  sendWhenAllowed(() => call("POST /import/cursor-rules", { body: { content } }));
export const convertGpt = (exported: unknown) =>
  sendWhenAllowed(() => call("POST /import/chatgpt-gpt", { body: { export: exported } }));
export const convertContinueConfig = (config: unknown) =>
  sendWhenAllowed(() => call("POST /import/continue-config", { body: { config } }));

/** Few enough that one that was broken off is soon sent again. */
const BATCH_SIZE = 50;
/** A request holds four megabytes, and a character can take three bytes or be escaped. */
const BATCH_LENGTH = 1_000_000;

/** As many to a request as it can hold. */
function splitIntoBatches(artifacts: readonly ConvertedArtifact[]): ConvertedArtifact[][] {
  const batches: ConvertedArtifact[][] = [];
  let length = Number.POSITIVE_INFINITY;
  for (const artifact of artifacts) {
    length += artifact.content_yaml.length;
    if (length > BATCH_LENGTH || batches.at(-1)?.length === BATCH_SIZE) {
      batches.push([]);
      length = artifact.content_yaml.length;
    }
    batches.at(-1)?.push(artifact);
  }
  return batches;
}

export interface UnsavedArtifact {
  readonly artifact: ConvertedArtifact;
  readonly reason: string;
}

export async function saveBatch(artifacts: readonly ConvertedArtifact[], enable: boolean) {
  const sum = { saved: 0, total: 0, failed: 0, skipped: 0 };
  const unsaved: UnsavedArtifact[] = [];
  for (const batch of splitIntoBatches(artifacts)) {
    const counts = await sendWhenAllowed(() =>
      call("POST /v1/dwp/save-batch", { body: { artifacts: batch, enable } }),
    );
    for (const key of ["saved", "total", "failed", "skipped"] as const) sum[key] += counts[key];
    for (const { at, reason } of counts.failures) {
      const artifact = batch[at];
      if (artifact) unsaved.push({ artifact, reason });
    }
  }
  return { ...sum, unsaved };
}

export const listPacks = async () => (await call("GET /v1/packs")).packs;
export const installPack = (id: string, acknowledged = false) =>
  call("POST /v1/packs/:id/install", { params: { id }, body: acknowledged ? { acknowledged } : {} });
export const listBehaviors = async () => (await call("GET /v1/behaviors")).behaviors;
export const listSavedPrompts = async () =>
  (await call("GET /v1/marketplace/items/saved", { query: { kind: "prompt" } })).items;
export const loadPreferredVendor = async () =>
  parseAIPreference((await call("GET /v1/account/preferences")).ai_preference).vendor;

/** Whether the account has switched all hard rules off for its chats, and no team holds them on. */
export async function areRulesOff(): Promise<boolean> {
  const [stored, locked] = await Promise.all([call("GET /v1/account/preferences"), loadLockedPrefs()]);
  return stored.prompt_defaults?.applyPolicy === false && !locked.applyPolicy;
}

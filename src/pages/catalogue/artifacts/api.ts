/** The artifact editor's requests. */
import type { ArtifactChange, artifactsApi } from "#common/api/artifacts.ts";
import type { InputOf } from "#common/api/contract.ts";
import type { memoryApi } from "#common/api/memory.ts";
import type { sourcesApi } from "#common/api/sources.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { authStore } from "../../../lib/stores/auth.ts";

const call = clientFor<typeof artifactsApi & typeof memoryApi & typeof sourcesApi>();

/** More than a library can hold. The account's own come without their texts. */
const ALL = 2_000;

export const listArtifacts = async () =>
  (await call("GET /v1/artifacts", { query: { limit: ALL, heads: "true" } })).artifacts;
/** The ids of those whose name or text holds every word. */
export const findArtifacts = async (q: string) =>
  (await call("GET /v1/artifacts", { query: { limit: ALL, heads: "true", q } })).artifacts.map(
    ({ id }) => id,
  );
export const loadArtifact = async (id: string) =>
  (await call("GET /v1/artifacts/:id", { params: { id } })).artifact;
export const changeArtifact = async (id: string, body: ArtifactChange) =>
  (await call("PATCH /v1/artifacts/:id", { params: { id }, body })).artifact;
export const deleteArtifact = (id: string) => call("DELETE /v1/artifacts/:id", { params: { id } });
export const saveArtifact = async (body: InputOf<(typeof artifactsApi)["POST /v1/artifacts"], "body">) =>
  (await call("POST /v1/artifacts", { body })).artifact;

/** Answers "review" for what its user has to decide first. */
export const addMemory = async (content: string) =>
  (
    await call("POST /v1/tesk/memory/assert", {
      body: { content, scope_type: "individual", scope_id: authStore.getState().user?.id ?? "" },
    })
  ).action;
export const addSource = (url: string, title: string) =>
  call("POST /v1/sources", { body: { type: "web", url, title } });

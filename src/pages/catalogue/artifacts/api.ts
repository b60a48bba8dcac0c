/** The artifact editor's requests. */
import type { ArtifactChange, artifactsApi } from "#common/api/artifacts.ts";
import type { InputOf } from "#common/api/contract.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";

const call = clientFor<typeof artifactsApi>();

export const LIST_LIMIT = 100;

export const listArtifacts = async () =>
  (await call("GET /v1/artifacts", { query: { limit: LIST_LIMIT } })).artifacts;
export const loadArtifact = async (id: string) =>
  (await call("GET /v1/artifacts/:id", { params: { id } })).artifact;
export const changeArtifact = async (id: string, body: ArtifactChange) =>
  (await call("PATCH /v1/artifacts/:id", { params: { id }, body })).artifact;
export const deleteArtifact = (id: string) => call("DELETE /v1/artifacts/:id", { params: { id } });
export const saveArtifact = async (body: InputOf<(typeof artifactsApi)["POST /v1/artifacts"], "body">) =>
  (await call("POST /v1/artifacts", { body })).artifact;

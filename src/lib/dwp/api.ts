/** Validating, importing and exporting documents: the requests that the library and the settings share. */
import type { artifactsApi, DwpValidationResult, EditBase } from "#common/api/artifacts.ts";
import { downloadBlob, errorText } from "#ui/index.ts";
import { clientFor } from "../api/clientFor.ts";
import { directRequest } from "../api/directRequest.ts";
import { ApiError } from "../api/errors.ts";

const call = clientFor<typeof artifactsApi>();

export const validateDocument = (yaml: string) => call("POST /v1/dwp/validate", { body: { yaml } });
export const baseOf = ({ id, source_yaml }: EditBase): EditBase => ({ id, source_yaml });
/** With `replaces: false`, the id must be free or that of `base`: a refusal's code is then "id_taken". */
export const importDocument = (
  yaml: string,
  options: { enable?: true; base?: EditBase | undefined; replaces?: boolean } = {},
) => call("POST /v1/dwp/import", { body: { yaml, ...options } });

/** Stands in for the result of a request that failed. */
export const failedResult = (failure: unknown): DwpValidationResult => ({
  ok: false,
  errors: [errorText(failure)],
});

export function readFileName(disposition: string): string | undefined {
  const extended = /filename\*=UTF-8''([^\s;]+)/i.exec(disposition)?.[1];
  if (extended) return decodeURIComponent(extended);
  const [, quoted, bare] = /filename=(?:"([^"]+)"|([^\s;]+))/.exec(disposition) ?? [];
  return quoted ?? bare;
}

/** Without an id it downloads the account's guidelines. Rejects with the sentence to show. */
export async function downloadDocument(kind: string, id: string | null): Promise<void> {
  const path =
    id === null
      ? call.path("GET /rooms/users/me/guidelines/export")
      : call.path("GET /dwp/export/:kind/:id", { params: { kind, id } });
  const describeFailure = ({ status }: Response) =>
    id === null ? "Nothing to export yet — save your guidelines first." : `Export failed: ${status}`;
  const response = await directRequest(path, { describeFailure }).catch((failure) => {
    throw failure instanceof ApiError ? failure : new Error(`Export failed: ${errorText(failure)}`);
  });
  const name = readFileName(response.headers.get("content-disposition") ?? "");
  downloadBlob(name ?? (id === null ? "my-guidelines.dwg.yml" : `${kind}.yml`), await response.blob());
}

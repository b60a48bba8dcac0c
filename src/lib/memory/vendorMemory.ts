/** Entries from other assistants' memory, for the import page and the memory centre. */
import type { vendorMemoryApi } from "#common/api/memory.ts";
import type { VendorMemoryEntry } from "#common/memory.ts";
import { clientFor } from "../api/clientFor.ts";

const call = clientFor<typeof vendorMemoryApi>();

export type MemoryVendor = "openai" | "anthropic" | "google";

export const NO_VENDOR_MEMORY =
  "No assistant offers its memory by API at present. What a ChatGPT export holds of its memory comes along when you import your history.";
/**
 * Counts the text without the ellipsis: 120 characters stay whole, while 121 are cut to 120 plus
 * "…".
 */
export const ENTRY_PREVIEW_LENGTH = 120;

/**
 * Hands on the entries alone, without the rest of the response. Leaving out project_id sends it as
 * undefined in the query.
 */
export const listVendorEntries = async (project_id?: string) =>
  (await call("GET /v1/vendor-memory", { query: { project_id } })).entries;
/**
 * Each field of the body is optional, so a caller names only what it wants to change. `remembered`
 * can be given only as true; this call has no way to say false.
 */
export const changeVendorEntry = (
  id: string,
  body: { content?: string; excluded?: boolean; remembered?: true; base?: Record<string, unknown> },
) => call("PUT /v1/vendor-memory/:id", { params: { id }, body });
export const deleteVendorEntry = (id: string) => call("DELETE /v1/vendor-memory/:id", { params: { id } });
export const getVendorStatus = async () => (await call("GET /v1/vendor-memory/status")).vendors;
/** Resolves with how many of them are new. */
export const saveVendorNotes = async (vendor: MemoryVendor, notes: readonly string[]) =>
  (
    await call("POST /v1/vendor-memory/notes", {
      body: { vendor, notes: notes.slice(0, 2_000).map((note) => note.slice(0, 20_000)) },
    })
  ).added;
/**
 * An entry without content previews as an empty string, since the default steps in for undefined.
 */
export const entryPreview = ({ content = "" }: VendorMemoryEntry): string =>
  content.length > ENTRY_PREVIEW_LENGTH ? `${content.slice(0, ENTRY_PREVIEW_LENGTH)}…` : content;

/**
 * The import date wins over the creation date; the dash appears only when both are missing or
 * empty. The format follows the locale of the browser.
 */
export function entryDate({ imported_at, created_at }: VendorMemoryEntry): string {
  const time = imported_at ?? created_at;
  return time ? new Date(time).toLocaleDateString() : "—";
}

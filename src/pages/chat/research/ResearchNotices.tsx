/** What the user should know before a run: that it has no model yet, or that private mode does not cover it. */
import { Link } from "react-router";
import { type Loaded, Notice } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { readActivePrivacyMode } from "../../../lib/api/privacyMode.ts";
import type { ModelDescriptor } from "../../../lib/preferences/modelFilter.ts";

export function ResearchNotices({ models }: { models: Loaded<ModelDescriptor[]> }) {
  return (
    <>
      <QueryError error={models.error} onRetry={models.reload} what="the models" />
      {models.data?.length === 0 && (
        <Notice action={<Link to="/app/settings/vendors">Add API key</Link>}>
          No model can answer you yet. Add the API key of a vendor first.
        </Notice>
      )}
      {readActivePrivacyMode() === "private" && (
        <Notice kind="warning">
          Private mode covers the chat only. Here contact details are hidden from the vendors, but names and
          all else are not.
        </Notice>
      )}
    </>
  );
}

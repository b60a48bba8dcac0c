/** The evaluation datasets that the user's rated turns have fed, and the way to take them back. */
import { Database } from "lucide-react";
import { asRecord } from "#common/normalise.ts";
import { Badge, CardHeader, InlineConfirm, Notice, SvgIcon, useAction, useLoad } from "#ui/index.ts";
import { formatDate } from "../../../lib/format.ts";
import { loadEvalDatasets, revokeEvalConsent } from "../api.ts";
import { ErrorLine, SettingsRow, WhenLoaded } from "../parts/index.ts";

/** A field under its upper-case name wins over the lower-case one. */
function toDataset(entry: unknown) {
  const fields = asRecord(entry);
  // Null counts as absent, so a null under the upper-case name falls through to the other one, and
  // null under both gives an empty text. The rest becomes a string: { ID: 7, id: "a" } reads as
  // "7".
  const read = (name: string) => String(fields[name.toUpperCase()] ?? fields[name] ?? "");
  // A missing size becomes 0, since Number of an empty text is 0. A missing build date stays an
  // empty text, which the panel shows as a dash instead of passing it to formatDate.
  return {
    id: read("id"),
    name: read("name"),
    size: Number(read("size")),
    source: read("source"),
    builtAt: read("built_at"),
  };
}

/**
 * A reply that is not an array counts as no datasets, so the panel shows its empty text. A
 * rejected request is not caught here and reaches useLoad.
 */
async function loadDatasets() {
  const reply = await loadEvalDatasets();
  return Array.isArray(reply) ? reply.map(toDataset) : [];
}

export function EvalDatasetsPanel() {
  const datasets = useLoad(loadDatasets);
  // The callback takes no argument, so its sentence does not depend on what went wrong. It tells
  // the user that the datasets are still there.
  const { error, run } = useAction(
    () => "Consent could not be revoked. Your datasets were not removed; try again.",
  );
  // The list is emptied only when the revocation succeeded. That also hides the revoke button,
  // which needs at least one loaded dataset, without loading again.
  const revoke = async () => {
    if (await run(revokeEvalConsent)) datasets.setData([]);
  };
  return (
    <div className="settings-card">
      <CardHeader
        title="Eval Datasets"
        actions={
          Boolean(datasets.data?.length) && (
            <InlineConfirm question="Cannot be undone." confirmLabel="Confirm revoke" onConfirm={revoke}>
              Revoke consent
            </InlineConfirm>
          )
        }
      />
      <Notice>This service samples none of your turns and builds no eval datasets.</Notice>
      <ErrorLine text={error} />
      <WhenLoaded query={datasets} what="your datasets">
        {(list) =>
          list.length === 0 ? (
            <p className="note">No eval datasets yet.</p>
          ) : (
            list.map(({ id, name, size, source, builtAt }) => (
              <SettingsRow
                key={id}
                label={
                  <span className="row">
                    <SvgIcon of={Database} small /> {name}
                  </span>
                }
                hint={`${size} items · Built ${builtAt ? formatDate(builtAt) : "—"}`}
              >
                <Badge>{source}</Badge>
              </SettingsRow>
            ))
          )
        }
      </WhenLoaded>
    </div>
  );
}

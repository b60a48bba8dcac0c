/** Who answered a turn and what it cost, in one line that opens to the details. */

import { Info, X } from "lucide-react";
import { useState } from "react";
import type { TurnSnapshot } from "#common/api/history.ts";
import { formatFixedUsd } from "#common/figures.ts";
import { capitalize } from "#common/text.ts";
import { vendorLabel } from "#common/vendors.ts";
import { DescriptionList, IconButton, StatusDot } from "#ui/index.ts";
import { useUserMode } from "../../../lib/preferences/userMode.tsx";
import { personaStore } from "../../../lib/stores/personas.ts";

/**
 * The loose comparison treats undefined and null alike and gives an empty string, which the pill
 * later filters out. A cost of 0 is a known figure and is still shown, behind the tilde that marks
 * an estimate.
 */
const formatSnapshotCost = (cost: number | undefined) => (cost == null ? "" : `~${formatFixedUsd(cost)}`);

/** Nothing for one that was deleted since. */
const usePersonaName = ({ persona_id }: TurnSnapshot) =>
  personaStore((state) => state._personas.find(({ id }) => id === persona_id)?.name);

function SnapshotDetails({ snapshot, onClose }: { snapshot: TurnSnapshot; onClose(): void }) {
  const { vendor, model, privacy_mode, call_mode, tokens_in, tokens_out, cost_usd, latency_ms } = snapshot;
  // Both lists are used without a null check, so a snapshot must carry them even when they are
  // empty.
  const { artifacts_active, fallback_chain } = snapshot;
  const persona = usePersonaName(snapshot);
  const rulesLabel = useUserMode().level === "novice" ? "Rules" : "Artifacts";
  // The position serves as key because the same vendor and model may occur twice in one chain. A
  // latency that is missing or 0 leaves out the brackets.
  const attempts = [...fallback_chain.entries()].map(([at, attempt]) => (
    <p key={at}>
      <StatusDot tone={attempt.reason === "success" ? "ok" : "warning"} /> {vendorLabel(attempt.vendor)} ·{" "}
      {attempt.model} — {attempt.reason}
      {attempt.latency_ms ? ` (${attempt.latency_ms}ms)` : ""}
    </p>
  ));
  // Each row is guarded by its own condition, which leaves a falsy entry when the value is
  // missing. Numbers are compared with null so that 0 still gets a row. One known token count is
  // enough here: 120 in and nothing out reads "120 in · — out", whereas the pill needs both.
  return (
    <div className="viewer-details">
      <div className="viewer-details__head">
        <h2 className="heading">Message details</h2>
        <IconButton label="Close message details" icon={X} onClick={onClose} />
      </div>
      <DescriptionList
        pairs={[
          Boolean(persona) && ["Persona", persona],
          Boolean(vendor) && ["Model", [vendorLabel(vendor), model].filter(Boolean).join(" · ")],
          Boolean(privacy_mode) && ["Privacy", capitalize(privacy_mode ?? "")],
          call_mode && ["Key", call_mode === "byok" ? "Your own API key" : "Managed"],
          (tokens_in ?? tokens_out) != null && [
            "Tokens",
            `${tokens_in ?? "—"} in · ${tokens_out ?? "—"} out`,
          ],
          cost_usd != null && ["Cost", formatSnapshotCost(cost_usd), "cost"],
          latency_ms != null && ["Latency", `${latency_ms} ms`],
          artifacts_active.length > 0 && [rulesLabel, artifacts_active.join(", ")],
          attempts.length > 0 && ["Fallback chain", attempts],
        ]}
      />
      {call_mode === "byok" && (
        <p className="note">
          This call used your own API key. Cost shown is an estimate — see your vendor invoice for actual
          charges.
        </p>
      )}
    </div>
  );
}

/**
 * Owns the open state; the info button toggles it, and the close button inside the details can
 * only set it to false.
 */
export function SnapshotPill({ snapshot }: { snapshot: TurnSnapshot }) {
  const [open, setOpen] = useState(false);
  const { vendor, model, privacy_mode, tokens_in, tokens_out, cost_usd } = snapshot;
  // Falsy parts are filtered out before joining, so gaps leave no doubled dots. For a model such
  // as "acme/large-2" only "large-2" is shown; a name without a slash has no second piece and
  // stays whole.
  const parts = [
    usePersonaName(snapshot),
    vendorLabel(vendor),
    model?.split("/")[1] ?? model,
    capitalize(privacy_mode ?? ""),
    tokens_in != null && tokens_out != null && `${tokens_in}→${tokens_out} tokens`,
    formatSnapshotCost(cost_usd),
  ];
  // The turn index counts from zero, so index 0 is described as "Answer 1". That tells the
  // otherwise identical buttons of several turns apart for a screen reader.
  return (
    <>
      <p className="turn__foot viewer-snapshot">
        {parts.filter(Boolean).join(" · ")}
        <IconButton
          label={open ? "Hide message details" : "Show message details"}
          title="Show message details"
          aria-description={`Answer ${snapshot.turn_index + 1}`}
          icon={Info}
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        />
      </p>
      {open && <SnapshotDetails snapshot={snapshot} onClose={() => setOpen(false)} />}
    </>
  );
}

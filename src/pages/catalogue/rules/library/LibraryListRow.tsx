/** One artifact of a library list, with its switch and its actions. */
import { ChevronDown, ChevronUp, Lock, Star } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import { findBuiltInItem } from "#common/catalogue/builtIn.ts";
import { Badge, Button, cx, IconButton, InlineConfirm, SvgIcon, Switch, useAction } from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { ExportButton } from "../../../../components/dwp/ImportExportButtons.tsx";
import { deleteRow, type LibraryRow, moveRow, toggleRow } from "../api.ts";
import { CostEstimateBadge } from "./CostEstimateBadge.tsx";
import { RateArtifactDialog } from "./RateArtifactDialog.tsx";

/**
 * The row keeps no copy of its artifact. It reports what was done, and the list changes its data
 * and passes the new row down.
 */
export interface LibraryListRowProps {
  row: LibraryRow;
  /**
   * First and last among the rows of the same kind that are not built in, not in the whole list.
   * They disable the arrows.
   */
  isFirst: boolean;
  isLast: boolean;
  preferredVendor: string;
  /** Which playbooks a deletion would leave without it. */
  uses: string;
  /**
   * Called before the server has answered, and a second time with the old value if the switch
   * fails.
   */
  onSwitched(enabled: boolean): void;
  onReordered(): void;
  onDeleted(): void;
  onEdit(): void;
}

/** What other users have published. Nobody rates their own rules, nor the built-in ones. */
function isRatable({ artifact_id }: LibraryRow): boolean {
  const [, slug] = /^@marketplace\/(.+)$/.exec(artifact_id) ?? [];
  return slug !== undefined && !findBuiltInItem(slug);
}

/**
 * Which controls appear depends on the kind and on the built-in and locked flags. Workflows have
 * no switch and no link but an Edit button. Moving, switching and deleting each run on their own
 * and report through a callback.
 */
export function LibraryListRow({
  row,
  isFirst,
  isLast,
  preferredVendor,
  uses,
  onSwitched,
  onReordered,
  onDeleted,
  onEdit,
}: LibraryListRowProps) {
  const { id, kind, name, description, builtin, locked, enabled } = row;
  const [isRating, setIsRating] = useState(false);
  // Three separate actions, so that a running move does not disable the switch, and a failed
  // deletion and a failed move each show under their own prefix.
  const [moving, switching, deleting] = [useAction(), useAction(), useAction()];
  // Moving, editing and deleting all hang on this one condition.
  const isChangeable = !builtin && !locked;
  // The list is refreshed once moveRow has answered with something truthy; if it throws or answers
  // otherwise, the order on screen stays.
  const move = (direction: "up" | "down") =>
    moving.run(async () => (await moveRow(row, direction)) && onReordered());

  // Shows the new state at once and takes it back if the request does not succeed. Switching off
  // an enabled row calls onSwitched(false) and, on failure, onSwitched(true).
  async function toggle(next: boolean) {
    // A second click during a request is ignored. Two overlapping requests could each undo to
    // their own old value and leave the switch in the wrong position.
    if (kind === "strategy" || switching.busy) return;
    onSwitched(next);
    if (!(await switching.run(() => toggleRow(kind, id, next)))) onSwitched(!next);
  }

  return (
    <li className={cx(!enabled && "rules-row--off")} aria-label={name}>
      {locked && (
        <span title="Locked by admin">
          <SvgIcon of={Lock} small />
        </span>
      )}
      {isChangeable && (
        <span className="rules-arrows">
          <IconButton
            icon={ChevronUp}
            label="Move up"
            disabled={isFirst || moving.busy}
            onClick={() => move("up")}
          />
          <IconButton
            icon={ChevronDown}
            label="Move down"
            disabled={isLast || moving.busy}
            onClick={() => move("down")}
          />
        </span>
      )}
      <div className="ruled-list__main">
        <p className="row">
          {builtin || kind === "strategy" ? (
            <strong>{name}</strong>
          ) : (
            <Link className="link" to={`/app/artifacts/${encodeURIComponent(id)}`}>
              <strong>{name}</strong>
            </Link>
          )}
          {kind === "policy" && <Badge tone="warning">Hard rule</Badge>}
          {kind === "guideline" && <Badge>Soft rule</Badge>}
          {builtin && <Badge>built-in</Badge>}
          {locked && (
            <span title="Locked by admin — cannot be removed">
              <Badge>locked</Badge>
            </span>
          )}
        </p>
        {description && <p className="note">{description}</p>}
        <CostEstimateBadge row={row} preferredVendor={preferredVendor} />
      </div>
      <div className="rules-row__actions">
        {!builtin && kind !== "strategy" && (
          <Switch
            checked={enabled}
            aria-label={`${name} is enabled`}
            title={enabled ? "Disable (skipped at runtime)" : "Enable"}
            aria-busy={switching.busy}
            onChange={toggle}
          />
        )}
        {isRatable(row) && (
          <IconButton icon={Star} label="Rate this template" onClick={() => setIsRating(true)} />
        )}
        <ExportButton kind={kind} id={id} variant="quiet" />
        {isChangeable && kind === "strategy" && (
          <Button small variant="quiet" onClick={onEdit}>
            Edit
          </Button>
        )}
        {isChangeable && (
          <InlineConfirm
            variant="quiet"
            question={uses}
            confirmLabel="Delete"
            onConfirm={() => deleting.run(() => deleteRow(row).then(onDeleted))}
          />
        )}
      </div>
      <ActionError prefix="Delete failed: " text={deleting.error} />
      <ActionError prefix="Reorder failed: " text={moving.error} />
      {isRating && <RateArtifactDialog row={row} onClose={() => setIsRating(false)} />}
    </li>
  );
}

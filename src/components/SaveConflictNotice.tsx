/** Shows what was changed here and elsewhere since the page was opened, and lets the user choose. */
import { Button, Notice } from "#ui/index.ts";
import type { SaveConflict } from "../lib/drafts/useRecordForm.ts";
import "./saveConflict.css";

/**
 * Only the last step of the path counts: ["limits", "max_tokens"] gives "Max tokens". An empty
 * path gives an empty name.
 */
const nameField = (path: readonly string[]): string => {
  const name = (path.at(-1) ?? "").replaceAll("_", " ");
  return name.charAt(0).toUpperCase() + name.slice(1);
};

/**
 * The order matters. Null has to go first, because `typeof null` is "object" and it would be
 * printed as JSON. False and 0 are real values and don't count as empty: they show as "Off" and
 * "0".
 */
function describe(value: unknown): string {
  if (value === undefined || value === null || value === "") return "(empty)";
  if (typeof value === "boolean") return value ? "On" : "Off";
  return typeof value === "object" ? JSON.stringify(value, null, 1) : String(value);
}

interface Props {
  conflict: SaveConflict | undefined;
  /** What the page calls a field, where its stored name says less. */
  nameOf?(path: readonly string[]): string | undefined;
}

/**
 * Keeps no state: both buttons call straight into `conflict`, and the notice goes when the parent
 * passes undefined. A name from `nameOf` wins unless it is null or undefined; then `nameField`
 * makes one from the path.
 */
export function SaveConflictNotice({ conflict, nameOf }: Props) {
  if (!conflict) return null;
  return (
    <Notice
      kind="warning"
      role="alert"
      action={
        <span className="row">
          <Button small onClick={conflict.keepMine}>
            Keep mine
          </Button>
          <Button small variant="quiet" onClick={conflict.takeTheirs}>
            Use the other
          </Button>
        </span>
      }
    >
      This was changed elsewhere since you opened it. Nothing of yours is lost; choose what holds.
      <dl className="save-conflict">
        {conflict.conflicts.map(({ path, mine, theirs }) => (
          <div key={path.join(".")}>
            <dt>{nameOf?.(path) ?? nameField(path)}</dt>
            <dd>
              <span className="note">Yours</span> {describe(mine)}
            </dd>
            <dd>
              <span className="note">Elsewhere</span> {describe(theirs)}
            </dd>
          </div>
        ))}
      </dl>
    </Notice>
  );
}

/** The user's drafts and what waits for review: each can be opened again or copied, deleted or taken back. */
import type { SavedSubmission, TemplateSubmission } from "#common/api/marketplace.ts";
import { PROMPT_KIND } from "#common/catalogue/kinds.ts";
import { Badge, Button, CopyButton, InlineConfirm, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { deleteSubmission, listSubmissions } from "./api.ts";

/**
 * Lists the user's saved submissions, either the prompts or everything else, and lets a row be
 * opened, copied or removed where its data allows. The parent loads one list and filters it by
 * kind; a row does its own deleting and then calls back, which makes the parent reload. Opening
 * hands the stored content to the caller through onOpen, so no form is changed here.
 */
export interface OwnSubmissionsProps {
  /** Prompts have a page of their own. */
  of: "prompts" | "items";
  /** Without it, nothing can be opened. */
  onOpen?(given: TemplateSubmission): void;
}

function Submission({
  submission: { id, kind, name, status, given, text },
  onOpen,
  onDeleted,
}: {
  submission: SavedSubmission;
  onOpen: OwnSubmissionsProps["onOpen"];
  onDeleted(): void;
}) {
  // Each row has its own action, so a failed delete shows its error on that row alone.
  const removing = useAction();
  // Any status other than draft is labelled as in review and cannot be opened. Delete and Take
  // back differ in wording only: both call deleteSubmission.
  const isDraft = status === "draft";
  return (
    <li aria-label={name}>
      <div className="ruled-list__main">
        <p className="row">
          <strong>{name}</strong>
          <Badge tone={isDraft ? undefined : "warning"}>{isDraft ? "Draft" : "In review"}</Badge>
          <span className="note">{kind}</span>
        </p>
        <ActionError text={removing.error} />
      </div>
      {onOpen && given && isDraft && (
        <Button small onClick={() => onOpen(given)}>
          Open
        </Button>
      )}
      {text && <CopyButton small text={text} />}
      <InlineConfirm
        variant="quiet"
        confirmLabel={isDraft ? "Delete" : "Take back"}
        onConfirm={() => removing.run(() => deleteSubmission(id).then(onDeleted))}
      >
        {isDraft ? "Delete" : "Take back"}
      </InlineConfirm>
    </li>
  );
}

export function OwnSubmissions({ of, onOpen }: OwnSubmissionsProps) {
  const list = useLoad(listSubmissions);
  // A row stays when both comparisons agree: with of set to items, a prompt gives true === false
  // and drops out.
  const shown = (list.data ?? []).filter(({ kind }) => (kind === PROMPT_KIND) === (of === "prompts"));
  // The error is checked before the empty list, because a failed load without data would otherwise
  // render nothing and offer no retry.
  if (list.error) return <QueryError error={list.error} onRetry={list.reload} />;
  if (shown.length === 0) return null;
  return (
    <section aria-label="Drafts and submissions">
      <p className="field__label">Your drafts and submissions</p>
      <ul className="ruled-list">
        {shown.map((submission) => (
          <Submission
            key={submission.id}
            submission={submission}
            onOpen={onOpen}
            onDeleted={() => void list.reload()}
          />
        ))}
      </ul>
    </section>
  );
}

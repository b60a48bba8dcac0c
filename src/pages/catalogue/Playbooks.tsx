/** The account's playbooks, and the built-in ones. */
import { Link } from "react-router";
import type { Playbook } from "#common/api/rules.ts";
import { pluralize } from "#common/text.ts";
import { Badge, cx, ErrorBanner, InlineConfirm, LoadingState, useAction } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { useEmbeddedPage } from "../../lib/embeddedPage.ts";
import { useCachedQuery } from "../../lib/requestCache.ts";
import { deletePlaybook, listPlaybooks, PLAYBOOKS_KEY } from "./playbooks/api.ts";
import { describeUses } from "./playbooks/uses.ts";

/**
 * The id is encoded so that it stays one path segment: "a/b" becomes "a%2Fb". Passing "new" gives
 * the address of the empty editor, which treats that word as its sign for a new playbook.
 */
const editPath = (id: string) => `/app/playbooks/${encodeURIComponent(id)}/edit`;

function Summary({ playbook: { name, description, builtin, step_count } }: { playbook: Playbook }) {
  // Being built in takes precedence over the step count. With a count of 0 the expression is
  // false, so no badge is drawn.
  const badge = builtin ? "built-in" : step_count > 0 && pluralize(step_count, "step");
  return (
    <div className="ruled-list__main">
      <p className="row">
        <strong>{name}</strong>
        {badge && <Badge>{badge}</Badge>}
      </p>
      {description && <p className="note">{description}</p>}
    </div>
  );
}

/**
 * The cached list feeds the whole page: it is split into own and built-in playbooks, and a
 * deletion edits the cached rows directly, which redraws both parts. Own playbooks can be edited
 * and deleted here, while built-in ones just show the command that starts them.
 */
export default function Playbooks() {
  const list = useCachedQuery(PLAYBOOKS_KEY, listPlaybooks);
  const [deletion, embedded] = [useAction(), useEmbeddedPage()];
  // The order of `[false, true]` has to match the two names on the left. Before the list has
  // loaded both are undefined, not empty, and this keeps the "No playbooks yet" panel away until a
  // loaded list really holds no own playbook.
  const [own, builtIn] = [false, true].map((wanted) =>
    list.data?.filter(({ builtin }) => builtin === wanted),
  );
  // `deletion.run` wraps both steps, so a failure ends up in `deletion.error` and is shown in the
  // banner above the list.
  const remove = (id: string) =>
    deletion.run(async () => {
      // The row is taken out after the service has accepted the deletion. If this call throws, the
      // next line is skipped and the playbook stays visible.
      await deletePlaybook(id);
      // Filtering the cached rows removes the entry without loading the list again. The default of
      // an empty array covers a cache that holds no rows at this moment.
      list.setData((rows = []) => rows.filter((row) => row.id !== id));
    }, "The playbook could not be deleted.");

  // The loading state appears just while there are no rows at all, so a refresh leaves the present
  // list on screen. The delete question gets the whole list, built-in playbooks included, not just
  // the own ones.
  return (
    <div className={cx("flow", !embedded && "page")}>
      <PageIntro
        title="Playbooks"
        action={
          <Link className="button button--primary" to={editPath("new")}>
            + New playbook
          </Link>
        }
      >
        Capability bundles that extend how the AI responds.
      </PageIntro>
      {list.loading && !list.data && <LoadingState />}
      <QueryError error={list.error as Error | undefined} onRetry={list.refetch} what="your playbooks" />
      {deletion.error && (
        <ErrorBanner kind="error" role="alert">
          {deletion.error}
        </ErrorBanner>
      )}
      {own?.length === 0 && (
        <EmptyPanel
          title="No playbooks yet"
          text="Playbooks add specialized behavior to your conversations — a research mode, a writing style, a set of rules."
        >
          <Link className="link" to={editPath("new")}>
            Create your first playbook →
          </Link>
        </EmptyPanel>
      )}
      <ul className="ruled-list">
        {own?.map((playbook) => (
          <li key={playbook.id}>
            <Summary playbook={playbook} />
            <Link className="button button--s" to={editPath(playbook.id)}>
              Edit
            </Link>
            <InlineConfirm
              variant="quiet"
              aria-label={`Delete ${playbook.name}`}
              question={describeUses(playbook, list.data)}
              confirmLabel="Delete"
              onConfirm={() => remove(playbook.id)}
            >
              ✕
            </InlineConfirm>
          </li>
        ))}
      </ul>
      {builtIn && builtIn.length > 0 && (
        <>
          <h2 className="heading">Built-in</h2>
          <ul className="ruled-list">
            {builtIn.map((playbook) => (
              <li key={playbook.id}>
                <Summary playbook={playbook} />
                <code className="note">/capability {playbook.slug}</code>
              </li>
            ))}
          </ul>
        </>
      )}
    </div>
  );
}

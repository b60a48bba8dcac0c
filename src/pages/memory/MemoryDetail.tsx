/** One memory with its evidence and revisions, and every way to change it. */
import { useEffect, useRef } from "react";
import { Link, useParams, useSearchParams } from "react-router";
import {
  AlertLine,
  announce,
  Button,
  Notice,
  Skeleton,
  useAction,
  useConfirmDialog,
  useLoad,
} from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import { useMemoryGate } from "../../lib/memory/gate.ts";
import { useIsReadByTeam } from "../../lib/memory/readers.ts";
import { getMemoryWithRevisions, mutationsOf } from "./api.ts";
import { Section } from "./parts.tsx";
import { ContentEditor } from "./record/ContentEditor.tsx";
import { Evidence, RevisionHistory, WhyRemembered } from "./record/Provenance.tsx";
import { ScopeForm } from "./record/ScopeForm.tsx";

function RecordPage({ id }: { id: string }) {
  const [params] = useSearchParams();
  // Both come from the address and are null when absent. They only describe where the reader came
  // from; the record itself is loaded by id.
  const [revision, source] = [params.get("revision"), params.get("source")];
  const { data, error: loadError, reload } = useLoad(() => getMemoryWithRevisions(id));
  const { busy, error: actionError, clearError, run } = useAction();
  const [confirm, question] = useConfirmDialog();
  // Built anew on each render from the loaded revision number, so after a reload the next change
  // goes out with the current one. Until the first load that number is undefined.
  const mutations = mutationsOf(id, data?.memory.current_revision);
  const [isOpen, open] = useMemoryGate();
  const isReadByTeam = useIsReadByTeam(data?.memory.scope_id, data?.memory.scope_type);
  // An action's message wins over a failed load, and an empty one falls through to the load error.
  const error = actionError || loadError?.message;

  // The controls at the bottom are far from the line that says why they failed.
  const errorPlace = useRef<HTMLDivElement>(null);
  // By the time the effect runs, the error line is in the page and the ref is set. "nearest"
  // leaves the page still when the line is already visible, and the optional call tolerates an
  // environment without scrollIntoView.
  useEffect(() => {
    if (error) errorPlace.current?.scrollIntoView?.({ block: "nearest" });
  }, [error]);

  // Reloading inside the action makes the page show the result of the change; a rejected request
  // skips it. The request is called bare, and callers pass methods such as mutations.pin directly,
  // so those must not depend on "this".
  const change = (request: () => Promise<unknown>) => void run(() => request().then(reload));
  // The question names the whole team when others read this scope, since the deletion reaches them
  // too.
  async function confirmAndDelete() {
    const place = isReadByTeam ? "the memory of your whole team" : "your memory";
    const confirmed = await confirm({
      title: "Delete this memory record?",
      message: `Its words are erased for good from ${place} and all your computers, also from earlier revisions and evidence. When and why it was changed stays listed. Copies in other scopes stay, and so do the chats that say it.`,
      confirmLabel: "Delete record",
    });
    // Cancelling sends nothing, and the announcement comes only after the action reports success.
    if (confirmed && (await run(() => mutations.delete().then(reload)))) announce("The memory is deleted");
  }
  // Clears the action's message first, as it would otherwise keep hiding the outcome of the load.
  // It fetches the record again and does not repeat the failed change.
  function retry() {
    clearError();
    void reload();
  }

  // With an error but no data the page goes on to render, so that the message and its retry can be
  // seen.
  if (!data && !error) return <Skeleton lines={6} label="Loading memory record…" />;
  const memory = data?.memory;
  // Needs both the open gate and the permission of the record. While nothing is loaded the
  // comparison with true gives false.
  const changeable = isOpen && memory?.can_mutate === true;
  // The hidden heading stands in until PageIntro can supply one. A deleted memory loses its
  // content and evidence but keeps its history. The button that opens memory is offered only if
  // the record can be changed at all, because the gate cannot lift a read-only scope. Arriving
  // with "?revision=2" at a record now at 5 shows a notice about 2, while the editor holds 5.
  return (
    <>
      {!memory && <h1 className="unseen">Memory record</h1>}
      {question}
      <nav className="note" aria-label="Breadcrumb">
        <Link to="/app/memory/library">Memory library</Link> / Record
      </nav>
      {error && (
        <div ref={errorPlace}>
          <AlertLine onRetry={retry}>{error}</AlertLine>
        </div>
      )}
      {data && memory && (
        <>
          <div>
            <p className="note">
              {memory.scope_type} · {memory.status} · revision {memory.current_revision}
            </p>
            <PageIntro
              title={memory.deleted ? "Deleted memory" : memory.summary || "Memory record"}
              action={
                changeable && (
                  <Button
                    disabled={busy}
                    onClick={() => change(memory.pinned ? mutations.unpin : mutations.pin)}
                  >
                    {memory.pinned ? "Unpin" : "Pin"}
                  </Button>
                )
              }
            />
            <code className="memory-code">{memory.id}</code>
          </div>
          {memory.deleted ? (
            <Notice>This memory was deleted. Its words are erased; only its audit history is left.</Notice>
          ) : (
            !changeable && (
              <Notice action={memory.can_mutate && <Button onClick={open}>Open memory for changes</Button>}>
                This record is read-only in the current privacy mode or shared scope.
              </Notice>
            )
          )}
          {revision && (
            <Notice>
              Opened from a chat reference to revision {revision}
              {source && ` · source ${source}`}. The current revision is shown below.
            </Notice>
          )}
          {!memory.deleted && (
            <>
              <section className="memory-record">
                <div className="flow">
                  <h2 className="heading">Current content</h2>
                  <ContentEditor memory={memory} changeable={changeable} onSaved={reload} />
                </div>
                <WhyRemembered memory={memory} />
              </section>
              <Evidence memory={memory} />
            </>
          )}
          <RevisionHistory
            revisions={data.revisions}
            current={memory.current_revision}
            referenced={revision}
            busy={busy}
            onRestore={changeable ? (number) => change(() => mutations.restore(number)) : undefined}
          />
          {changeable && <ScopeForm memoryId={id} busy={busy} onChange={change} />}
          {changeable && (
            <Section
              title="Visibility and removal"
              text="Expiring stops future retrieval after now. Withdrawing removes this record from active memory and keeps its words. Deleting erases them."
            >
              <div className="row">
                <Button disabled={busy} onClick={() => change(mutations.expire)}>
                  Expire now
                </Button>
                <Button disabled={busy} onClick={() => change(mutations.withdraw)}>
                  Withdraw
                </Button>
                <Button variant="danger" disabled={busy} onClick={confirmAndDelete}>
                  Delete record
                </Button>
              </div>
            </Section>
          )}
        </>
      )}
    </>
  );
}

export default function MemoryDetail() {
  // The key remounts RecordPage when the id changes, so errors, an open question and data of the
  // former record do not carry over to the next.
  const { id = "" } = useParams();
  return (
    <div className="page flow">
      <RecordPage key={id} id={id} />
    </div>
  );
}

/** People: the search, the user's connections, and the requests that are pending. */
import { type ReactNode, useId, useState } from "react";
import type { SocialConnection } from "#common/api/people/social.ts";
import { AlertLine, LoadingState, Tabs, useLoad } from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import { ActionButton } from "./parts/ActionButton.tsx";
import { Section } from "./parts/Section.tsx";
import { answerConnection, listConnections, removeConnection, requestConnection } from "./social/api.ts";
import { PeopleSearch } from "./social/PeopleSearch.tsx";
import { PersonRow } from "./social/PersonRow.tsx";

export default function Connections() {
  // `reload` is called after each successful request, so the lists below follow the service's
  // answer and are not patched by hand.
  const { data: connections, error: loadError, reload } = useLoad(listConnections);
  const [tab, setTab] = useState<"friends" | "pending">("friends");
  const [error, setError] = useState("");
  const panelId = useId();
  // Both lists are also empty while nothing has loaded. The panel at the end therefore asks
  // `connections` itself before it says that there are none.
  const friends = connections?.filter(({ status }) => status === "accepted") ?? [];
  const pending = connections?.filter(({ status }) => status === "pending") ?? [];
  // The direction decides what can be done: a received request is accepted or rejected, a sent one
  // is cancelled.
  const received = pending.filter(({ direction }) => direction === "received");
  const sent = pending.filter(({ direction }) => direction === "sent");

  // `reload` runs only after the request has succeeded; a failed one leaves the rows as they are.
  // The look hangs on the label's wording: "Accept" is plain and the others are quiet, so a new
  // wording there changes the button as well.
  const renderAction = (label: string, request: () => Promise<unknown>) => (
    <ActionButton
      variant={label === "Accept" ? "plain" : "quiet"}
      action={() => request().then(reload)}
      onError={setError}
    >
      {label}
    </ActionButton>
  );
  // The row's id is both the React key and what the actions send to the service.
  const renderRows = (rows: readonly SocialConnection[], renderActions: (id: string) => ReactNode) => (
    <ul className="ruled-list">
      {rows.map((row) => (
        <PersonRow key={row.id} person={row}>
          {renderActions(row.id)}
        </PersonRow>
      ))}
    </ul>
  );

  // Removing a friend and cancelling a sent request, further down, go through the same
  // `removeConnection`.
  const friendsList =
    friends.length === 0 ? (
      <p className="note people-empty">No connections yet. Search above to find people.</p>
    ) : (
      renderRows(friends, (id) => renderAction("Remove", () => removeConnection(id)))
    );
  // Both sections can stand at once. The note about no requests looks at `pending` as a whole, so
  // it appears only if neither direction has any.
  const pendingRequests = (
    <>
      {pending.length === 0 && <p className="note people-empty">No pending requests.</p>}
      {received.length > 0 && (
        <Section title="Received">
          {renderRows(received, (id) => (
            <>
              {renderAction("Accept", () => answerConnection(id, "accept"))}
              {renderAction("Reject", () => answerConnection(id, "reject"))}
            </>
          ))}
        </Section>
      )}
      {sent.length > 0 && (
        <Section title="Sent — awaiting">
          {renderRows(sent, (id) => renderAction("Cancel", () => removeConnection(id)))}
        </Section>
      )}
    </>
  );

  // The two alerts have separate causes: a failed load offers to try again, while a failed action
  // can be dismissed. Rows that have loaded stay visible beside either of them, and the loading
  // state shows only while there is neither data nor a load error. The tab counts both directions:
  // two received requests and one sent make "Pending (3)".
  return (
    <div className="page flow">
      <PageIntro title="People" />
      {loadError && <AlertLine onRetry={reload}>Failed to load connections.</AlertLine>}
      {error && <AlertLine onDismiss={() => setError("")}>{error}</AlertLine>}
      <PeopleSearch
        placeholder="Search by handle or name..."
        actionLabel="Connect"
        action={({ id }) => requestConnection(id).then(reload)}
        onError={setError}
      />
      <Tabs
        label="Connections"
        value={tab}
        options={[
          { value: "friends", label: "Friends" },
          { value: "pending", label: pending.length > 0 ? `Pending (${pending.length})` : "Pending" },
        ]}
        onPick={(picked) => setTab(picked)}
        panelId={panelId}
      />
      <div id={panelId} className="flow people-tab" role="tabpanel" aria-label={tab}>
        {connections
          ? tab === "friends"
            ? friendsList
            : pendingRequests
          : !loadError && <LoadingState label="Loading..." inline />}
      </div>
    </div>
  );
}

/** People: teams and who is in them, who may open which container, and where they work together. */
import { useContext, useState } from "react";
import { AlertLine, Button, Notice, Skeleton, useLoad } from "#ui/index.ts";
import { LocalOnly } from "../../app/shellState.ts";
import { vaultBridge } from "../../lib/bridge/index.ts";
import { ContainerMembers } from "../../settings/vaults/ContainerMembers.tsx";
import { Collaboration } from "./Collaboration.tsx";
import { RoomWorkbench } from "./rooms/RoomWorkbench.tsx";
import { TeamDetail } from "./TeamDetail.tsx";
import { TeamIndex } from "./TeamIndex.tsx";
import { usePeople } from "./usePeople.ts";
import { DesktopWhiteboard } from "./whiteboard/DesktopWhiteboard.tsx";
import "./people.css";

/**
 * One shared array stands in for a list that is still undefined. A literal `[]` in the JSX would
 * be a new value on each render, and whatever compares that prop by identity would take it for a
 * change.
 */
const NONE: readonly never[] = [];

/**
 * The choice is made between two components because hooks can't be called conditionally inside
 * one. With local only set, `People` is not mounted, so `usePeople` doesn't run at all.
 */
export default function PeopleWorkspace() {
  return useContext(LocalOnly) ? <OutOfReach /> : <People />;
}

/** Teams, rooms and whiteboards lie with the account. They exist, but nothing may ask for them. */
function OutOfReach() {
  // `TeamContainers` stands here as well as in `People`, since its list comes from `vaultBridge`
  // and not from `usePeople`.
  return (
    <section className="people-workspace" aria-label="People">
      <div className="page">
        <Notice>
          This computer is set to local only, which keeps your teams, rooms and whiteboards out of reach.
          Nothing of them is lost: switch to connected under <a href="#/privacy">Privacy</a> to see them.
        </Notice>
        <TeamContainers />
      </div>
    </section>
  );
}

function People() {
  const people = usePeople();
  const { team, error, busy, picked } = people;
  // Carries a value between two siblings: `Collaboration` sets it through `onNewBoard`, and
  // `DesktopWhiteboard` reads it.
  const [newBoard, setNewBoard] = useState("");

  // The `key` on `TeamDetail` mounts it afresh for another team, so nothing held in its state
  // passes from one team to the next. `Collaboration` gets the lists as they are, undefined
  // included; the two workbenches get an empty list instead, with `complete` beside it.
  return (
    <section className="people-workspace" aria-label="People">
      <header className="workspace-head people-hero">
        <Button small disabled={busy !== ""} onClick={people.createTeam}>
          New team
        </Button>
      </header>
      <div className="page">
        {error && <AlertLine onRetry={() => void people.load()}>{error}</AlertLine>}
        <div className="people-grid">
          <TeamIndex teams={people.teams} loading={people.loading} selected={team?.id} onPick={people.pick} />
          <div className="people-detail">
            {team ? (
              <TeamDetail key={team.id} team={team} busy={busy} onAct={people.act} />
            ) : people.loading ? (
              <Skeleton />
            ) : (
              <p className="lead">
                {error ? "Team data is unavailable." : "Select a team to inspect membership and invites."}
              </p>
            )}
          </div>
        </div>
        <TeamContainers />
        <Collaboration
          spaces={people.spaces}
          whiteboards={people.whiteboards}
          loading={people.loading}
          busy={busy !== ""}
          picked={picked}
          onAct={people.act}
          onNewBoard={setNewBoard}
        />
        <RoomWorkbench spaces={people.spaces ?? NONE} complete={people.complete} picked={picked} />
        <DesktopWhiteboard
          whiteboards={people.whiteboards ?? NONE}
          complete={people.complete}
          newBoard={newBoard}
          spaces={people.spaces}
          picked={picked}
          onRenamed={() => void people.load()}
        />
      </div>
    </section>
  );
}

function TeamContainers() {
  const { data } = useLoad(vaultBridge.list);
  // `data` is undefined until a list has arrived, and that counts as no containers here, so the
  // section stays out of the page until at least one of kind `team` is known.
  const containers = data?.filter(({ kind }) => kind === "team") ?? [];
  if (containers.length === 0) return null;
  return (
    <section className="people-containers" aria-label="Team containers">
      <h2 className="named">Who can open each team container, and until when</h2>
      {containers.map(({ vaultId, name }) => (
        <article key={vaultId}>
          <h3 className="heading">{name}</h3>
          <ContainerMembers vaultId={vaultId} name={name} />
        </article>
      ))}
    </section>
  );
}

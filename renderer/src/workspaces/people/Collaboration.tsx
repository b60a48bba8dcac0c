/** The shared spaces and the whiteboards of the account. */
import { isReadingRole } from "#common/people/teams.ts";
import { Button, CardHeader } from "#ui/index.ts";
import { collaborationBridge } from "../../lib/bridge/index.ts";
import { useAccount } from "../../lib/daemonStatus.ts";
import { ListEndNote } from "../../lib/ListEndNote.tsx";
import { askFor, confirmed } from "../../lib/questions.ts";
import type { Act, Space, Whiteboard } from "./usePeople.ts";

/**
 * Undefined and empty lists mean different things here. An undefined list once loading is over
 * shows the text that it could not be loaded, while an empty one shows that there are none.
 */
interface CollaborationInput {
  spaces: readonly Space[] | undefined;
  whiteboards: readonly Whiteboard[] | undefined;
  loading: boolean;
  /**
   * Disables the buttons in this section and its rows while it is true. Unlike the team view,
   * which gets a string, it does not say which action is running.
   */
  busy: boolean;
  /** The team that was pressed or made last. */
  picked: { readonly id: string } | undefined;
  onAct: Act;
  /**
   * Receives the id of a new whiteboard, and only after the bridge has answered its creation.
   */
  onNewBoard(id: string): void;
}

/**
 * The answers that the visibility question accepts. The type checks that each entry is a valid
 * visibility, but not that the list is complete. A further value must be added here and in the
 * wording of the question, which spells the words out itself.
 */
const VISIBILITIES: readonly Space["visibility"][] = ["private", "invite", "listed"];

/**
 * Asks for name, description and visibility in turn and returns just the fields that differ.
 * Undefined means that the user backed out, and an empty object that nothing was changed. A space
 * whose description alone was edited gives an object with description and nothing else.
 */
async function askForSpace(space: Space) {
  const name = await askFor("Space name", space.name);
  // An empty name ends the editing just as a cancelled question does, so a space can't lose its
  // name here.
  if (!name) return undefined;
  const description = await askFor("Space description", space.description);
  // Only null counts as backing out. An empty description passes, which lets the user clear the
  // old one.
  if (description === null) return undefined;
  // Starts as the present visibility and afterwards holds the last thing typed, so that each new
  // round of the question begins from there.
  let answer: string | null = space.visibility;
  // Stays undefined until an answer matches, and that is what keeps the loop going.
  let visibility: Space["visibility"] | undefined;
  // Another word must not take along what was typed before, so it is asked for again.
  while (!visibility) {
    // With “Listed ” the loop ends at once, since trimming and lower case make it “listed”. With
    // “public” nothing matches, and the question comes again with “public” as its starting text.
    answer = await askFor("Visibility: private, invite, or listed", answer);
    // This must come before the match: cancelling is the one way out of the loop without a valid
    // word.
    if (answer === null) return undefined;
    visibility = VISIBILITIES.find((one) => one === answer?.trim().toLowerCase());
  }
  // Somebody else may have changed the others meanwhile.
  return {
    ...(name !== space.name && { name }),
    ...(description !== space.description && { description }),
    ...(visibility !== space.visibility && { visibility }),
  };
}

/**
 * Shows both lists and starts the changes to them. Each handler asks its questions first and gives
 * onAct a key and a job only when the answers are complete, so a cancelled question sends nothing.
 */
export function Collaboration(input: CollaborationInput) {
  const { spaces, whiteboards, loading, busy, picked, onAct, onNewBoard } = input;
  const { account } = useAccount();
  const createSpace = async () => {
    const name = await askFor("Space name");
    // Null and an empty name both end it here, before onAct hears of anything.
    if (name) void onAct("space-create", () => collaborationBridge.createSpace(name));
  };
  const createWhiteboard = async () => {
    // Without a space it is the user's alone.
    const homes = spaces?.filter(({ role }) => !isReadingRole(role));
    // The picked team counts only if its id is also among the spaces left by the role filter.
    // Otherwise the first of those is taken, and with none left, or the spaces not loaded, home is
    // undefined. If spaces A and B remain and B is picked, the board goes to B; if C is picked, it
    // goes to A.
    const home = homes?.find(({ id }) => id === picked?.id) ?? homes?.[0];
    // The title question is the only step before the board is made, so it also has to tell who
    // will see it. Cancelling it is how the user declines.
    const question = home
      ? `Whiteboard title? Everybody in “${home.name}” will see what stands on it, in Corvane Desktop. The web app does not show it.`
      : "Whiteboard title";
    const title = await askFor(question);
    if (!title) return;
    // The board is opened inside the job, after the creation has resolved. If the creation fails,
    // onNewBoard is not called and the error reaches onAct through the rejected promise.
    void onAct("whiteboard-create", async () =>
      onNewBoard((await collaborationBridge.createWhiteboard(title, home?.id)).whiteboard.id),
    );
  };
  const editSpace = async (space: Space) => {
    const changes = await askForSpace(space);
    // Both outcomes without a change stop here: undefined after a cancelled question, and an empty
    // object when every answer equals the old value.
    if (changes && Object.keys(changes).length > 0)
      void onAct("space-update", () => collaborationBridge.updateSpace(space.id, changes));
  };

  return (
    <section className="people-collaboration" aria-label="Spaces and whiteboards">
      <CardHeader
        level={2}
        title={<span className="named">Spaces and whiteboards</span>}
        note="Shared spaces and whiteboards for working on ideas together."
        actions={
          <div className="row">
            <Button small disabled={busy} onClick={createSpace}>
              New space
            </Button>
            <Button small disabled={busy} onClick={createWhiteboard}>
              New whiteboard
            </Button>
          </div>
        }
      />
      {account?.state === "signed-out" && (
        <p className="note">
          Without an account they lie on this computer alone, and do not reach your paired devices.
        </p>
      )}
      <div className="people-collaboration__lists">
        <section aria-label="Shared rooms">
          <h3 className="heading">
            Shared rooms <span className="note">{spaces?.length}</span>
          </h3>
          {!loading && !spaces && <p>The shared spaces could not be loaded.</p>}
          {spaces?.length === 0 && <p>No shared spaces available.</p>}
          <ul className="ruled-list">
            {spaces?.map((space) => (
              <li key={space.id}>
                <div>
                  <strong>{space.name}</strong>
                  <small>{[space.type, space.visibility, space.role].join(" · ")}</small>
                </div>
                <Button
                  variant="quiet"
                  small
                  aria-description={space.name}
                  disabled={busy}
                  onClick={() => editSpace(space)}
                >
                  Edit
                </Button>
              </li>
            ))}
          </ul>
          <ListEndNote count={spaces?.length ?? 0} noun="spaces" />
        </section>
        <section aria-label="Visual workspaces">
          <h3 className="heading">
            Visual workspaces <span className="note">{whiteboards?.length}</span>
          </h3>
          {!loading && !whiteboards && <p>The whiteboards could not be loaded.</p>}
          {whiteboards?.length === 0 && <p>No whiteboards available.</p>}
          <ul className="ruled-list">
            {whiteboards?.map((board) => (
              <WhiteboardRow key={board.id} board={board} busy={busy} onAct={onAct} />
            ))}
          </ul>
          <ListEndNote count={whiteboards?.length ?? 0} noun="whiteboards" />
        </section>
      </div>
    </section>
  );
}

/**
 * One row gets the same busy flag and onAct as the section, so an action on one board disables the
 * buttons of the others too.
 */
interface WhiteboardRowInput {
  board: Whiteboard;
  busy: boolean;
  onAct: Act;
}

function WhiteboardRow({ board: { id, title, status, pauseAi }, busy, onAct }: WhiteboardRowInput) {
  // Shared by renaming, pausing and restoring. Each caller passes the one field it means to
  // change, so a rename does not send along a pause state that may be outdated by then. The key
  // names the action for onAct.
  const update = (key: string, changes: { title: string } | { pauseAi: boolean } | { status: "active" }) =>
    void onAct(key, () => collaborationBridge.updateWhiteboard(id, changes));
  const edit = async () => {
    const next = await askFor("Whiteboard title", title);
    // An empty title is dropped like a cancelled question, and the board keeps its name.
    if (next) update("whiteboard-update", { title: next });
  };
  const archive = async () => {
    // Archiving has a bridge call of its own, while restoring is an ordinary update that sets the
    // status to active. The confirmation is awaited before onAct, so no action is running while
    // the question is open.
    if (await confirmed("Archive this whiteboard?", "Archive"))
      void onAct("whiteboard-archive", () => collaborationBridge.archiveWhiteboard(id));
  };

  return (
    <li>
      <div>
        <strong>{title}</strong>
        <small>
          {status}
          {pauseAi && " · AI paused"}
        </small>
      </div>
      {status === "archived" ? (
        // An archived whiteboard can't be opened, and its notes stand nowhere else.
        <Button
          variant="quiet"
          small
          aria-description={title}
          disabled={busy}
          onClick={() => update("whiteboard-restore", { status: "active" })}
        >
          Restore
        </Button>
      ) : (
        <div className="ruled-list__actions">
          <Button variant="quiet" small aria-description={title} disabled={busy} onClick={edit}>
            Edit
          </Button>
          <Button
            variant="quiet"
            small
            aria-description={title}
            disabled={busy}
            onClick={() => update("whiteboard-pause", { pauseAi: !pauseAi })}
          >
            {pauseAi ? "Resume AI" : "Pause AI"}
          </Button>
          <Button variant="quiet" small aria-description={title} disabled={busy} onClick={archive}>
            Archive
          </Button>
        </div>
      )}
    </li>
  );
}

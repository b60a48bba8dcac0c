/** The facts that go along with questions in the team's projects and rooms. */
import { isReadingRole } from "#common/people/teams.ts";
import { useLoad } from "#ui/index.ts";
import { UnsentText } from "../../../components/UnsentText.tsx";
import { LineForm } from "../parts/LineForm.tsx";
import { LoadedList } from "../parts/LoadedList.tsx";
import { Section } from "../parts/Section.tsx";
import { addMemory, listMemories, removeMemory } from "./api.ts";
import type { TeamTabProps } from "./tabProps.ts";
import { useRemoval } from "./useRemoval.tsx";

/**
 * Shows the facts a team shares and lets roles that may write add or remove them. Both changes
 * wait for the server and then edit the loaded list, so no second load is needed. A reading role
 * sees the list without buttons, and in place of the form gets UnsentText on the same draft key,
 * so the two keys must stay equal.
 */
export function TeamMemoryTab({ team }: TeamTabProps) {
  const memories = useLoad(() => listMemories(team.id), { key: team.id });
  const removal = useRemoval("Remove this team memory?", "The memory could not be removed.");

  // Decides both the form and the remove buttons, so the two cannot disagree about a role.
  const mayWrite = !isReadingRole(team.role);

  // A rejected request passes to the form that called this, and the list stays unchanged.
  async function add(content: string) {
    const memory = await addMemory(team.id, content);
    // Appends the record from the server and not the typed text, because the row needs the id for
    // its key and for a later removal.
    memories.setData((all) => [...all, memory]);
  }
  async function remove(id: string) {
    await removeMemory(team.id, id);
    // Filters the current list by id, so facts added during the request are kept, and two facts
    // with the same text are not confused.
    memories.setData((all) => all.filter((memory) => memory.id !== id));
  }

  return (
    <>
      {removal.notices}
      <Section
        title="Team memory"
        note="Shared facts injected into conversations when using the team context. That is one of the team's projects or rooms."
      >
        {mayWrite ? (
          <LineForm
            label="Fact"
            draft={`team-fact:${team.id}`}
            placeholder="e.g. Our stack is TypeScript and PostgreSQL"
            button="Add"
            submit={add}
          />
        ) : (
          <UnsentText draft={`team-fact:${team.id}`} />
        )}
        <LoadedList list={memories} what="the team memory" empty="No team memories yet">
          {({ id, content }) => (
            <li key={id}>
              <p className="ruled-list__main" dir="auto">
                {content}
              </p>
              {mayWrite &&
                removal.renderButton("It will no longer be shared in team conversations.", () => remove(id))}
            </li>
          )}
        </LoadedList>
      </Section>
    </>
  );
}

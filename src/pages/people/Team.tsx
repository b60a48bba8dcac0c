/** One of the user's teams with its tabs, or the form that creates one. */
import { type ComponentType, useId, useState } from "react";
import { useSearchParams } from "react-router";
import type { TeamRecord } from "#common/api/people/teams.ts";
import { isManagingRole } from "#common/people/teams.ts";
import { capitalize, pluralize } from "#common/text.ts";
import { LoadingState, Select, Tabs } from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { UnsentTexts } from "../../components/UnsentText.tsx";
import { useCachedQuery } from "../../lib/requestCache.ts";
import { projectsStore } from "../../lib/stores/projects.ts";
import { chooseWorkspace, reportTeamChange, workspaceStore } from "../../lib/stores/workspace.ts";
import { listTeams } from "./teams/api.ts";
import { CreateTeamForm } from "./teams/CreateTeamForm.tsx";
import { TeamInvitesTab } from "./teams/TeamInvitesTab.tsx";
import { TeamKeysTab } from "./teams/TeamKeysTab.tsx";
import { TeamMembersTab, TeamRoleBadge } from "./teams/TeamMembersTab.tsx";
import { TeamMemoryTab } from "./teams/TeamMemoryTab.tsx";
import { TeamPoliciesTab } from "./teams/TeamPoliciesTab.tsx";
import { TeamProjectsTab } from "./teams/TeamProjectsTab.tsx";
import { TeamSettingsTab } from "./teams/TeamSettingsTab.tsx";
import type { TeamTabProps } from "./teams/tabProps.ts";
import "./teams/teams.css";

/**
 * The key is the tab's value and, capitalised, its label. The order of the keys is the order on
 * the screen.
 */
type TabTable = Record<string, ComponentType<TeamTabProps>>;
const COMMON_TABS: TabTable = {
  members: TeamMembersTab,
  projects: TeamProjectsTab,
  memory: TeamMemoryTab,
  settings: TeamSettingsTab,
};
/**
 * The common tabs are spread in first, so they keep their places and the administrators' own
 * follow after them.
 */
const ALL_TABS: TabTable = {
  ...COMMON_TABS,
  invites: TeamInvitesTab,
  keys: TeamKeysTab,
  policies: TeamPoliciesTab,
};

export default function Team() {
  // The empty default lets the lines below search the list before it has arrived. Whether it is
  // truly empty is only asked after the returns for loading and error.
  const { data: teams = [], loading, error, refetch, setData } = useCachedQuery("teams", listTeams);
  const [search, setSearch] = useSearchParams();
  const chosenId = workspaceStore((state) => state.chosenId);
  // The chosen workspace wins, then a team that the user administers, then the first. A choice
  // that is no team's id, such as "personal", matches nothing and falls through. Without teams the
  // result is undefined, which leads to the form.
  const team =
    teams.find(({ id }) => id === chosenId) ?? teams.find(({ role }) => role === "team_admin") ?? teams[0];
  const [tab, setTab] = useState("members");
  const panelId = useId();
  if (loading) return <LoadingState label="Loading..." />;
  if (error)
    return (
      <div className="page flow">
        <PageIntro title="Team" />
        <QueryError error={error} what="your team" onRetry={refetch} />
      </div>
    );
  // Puts the changed record in the place of the old one, so the order of the teams stays, and then
  // reports the change beyond this page.
  function replaceTeam(changed: TeamRecord) {
    setData((all = []) => all.map((one) => (one.id === changed.id ? changed : one)));
    reportTeamChange();
  }
  // The team enters the list before it is chosen, so that the choice finds it. Clearing the search
  // drops `new`, which would otherwise keep the form open, and `replace` keeps the back button
  // from returning to it.
  function openNew(created: TeamRecord) {
    setData((all = []) => [created, ...all]);
    chooseWorkspace(created.id);
    reportTeamChange();
    setSearch({}, { replace: true });
  }
  // The list is fetched again rather than cut by hand. When the team is missing from it, the old
  // choice matches nothing and another team or the form takes over.
  function forgetLeft() {
    void refetch();
    reportTeamChange();
    // Its projects stood in the sidebar.
    void projectsStore.getState().load();
  }
  // A draft is lost when its name starts with "team-" and ends in the id of no listed team:
  // "team-fact:7" is lost if only team 8 is left. This has to stand after the returns for loading
  // and error, because an empty list would make every such draft look lost.
  const unsent = (
    <UnsentTexts isLost={(name) => /^team-/.test(name) && !teams.some(({ id }) => name.endsWith(`:${id}`))} />
  );
  if (!team || search.has("new"))
    return (
      <CreateTeamForm title={team ? "New team" : "No team yet"} onCreated={openNew}>
        {unsent}
      </CreateTeamForm>
    );

  // The role in the shown team decides, so switching teams can change the set of tabs.
  const tabs = isManagingRole(team.role) ? ALL_TABS : COMMON_TABS;
  // The tab may be one that only the administrators of the team shown before have.
  const openTab = tab in tabs ? tab : "members";
  // The type allows a missing entry, hence the check before it is drawn. The team's id as key
  // mounts the tab anew for another team, so that nothing typed for one shows up in the next.
  const OpenTab = tabs[openTab];
  return (
    <div className="page flow">
      <PageIntro
        title={team.name}
        action={
          teams.length > 1 && (
            <Select
              aria-label="Team shown"
              value={team.id}
              options={teams.map(({ id, name }) => [id, name] as const)}
              onPick={chooseWorkspace}
            />
          )
        }
      >
        {pluralize(team.memberCount, "member")} <TeamRoleBadge role={team.role} />
      </PageIntro>
      {unsent}
      <Tabs
        label="Team"
        value={openTab}
        options={Object.keys(tabs).map((value) => ({ value, label: capitalize(value) }))}
        onPick={setTab}
        panelId={panelId}
      />
      <div id={panelId} className="flow people-tab" role="tabpanel" aria-label={capitalize(openTab)}>
        {OpenTab && <OpenTab key={team.id} team={team} onChange={replaceTeam} onLeft={forgetLeft} />}
      </div>
    </div>
  );
}

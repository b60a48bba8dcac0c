/** What every tab of the team page gets. */
import type { TeamRecord } from "#common/api/people/teams.ts";

export interface TeamTabProps {
  team: TeamRecord;
  onChange(team: TeamRecord): void;
  /** After the user has left the team. */
  onLeft(): void;
}

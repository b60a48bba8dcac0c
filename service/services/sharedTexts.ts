/**
 * What one account writes for others within a day. Rooms show their newest notes and boards their first tasks, and others'
 * notes are taken away one by one: a script could bury in a minute what everybody else has written.
 */
import type { Project } from "#common/api/projects.ts";
import { RIGHT_OF_ROLE } from "#node/people/members.ts";
import type { ServiceContext } from "../context.ts";
import { isPublicOrigin } from "../deployment.ts";
import { refuse } from "../errors.ts";
import { createAccounts } from "./accounts.ts";
import { createAccountPeople } from "./people.ts";
import { createRareLog } from "./rareLog.ts";
import { createRateLimits } from "./rateLimits.ts";

/** Each begun thousand characters counts as one. Nobody types so much. */
const TEXTS_A_DAY = 2_000;
/** Of one text, such as a model's answer that has been paid for. So some twenty places a day are left. */
const MOST_AT_ONCE = 100;
/** In characters: it stands on everybody's board until somebody has dealt with it. */
const WEIGHT_OF_TASK = 5_000;
const DAY_MINUTES = 24 * 60;

export function createSharedTexts({ config, use }: ServiceContext) {
  const [accounts, limits, logRarely] = [use(createAccounts), use(createRateLimits), use(createRareLog)];
  const { members } = use(createAccountPeople);
  const isShared = isPublicOrigin(config.webOrigin);

  /** Answers whether the day had room for it. */
  function count(accountId: string, characters: number): boolean {
    const texts = Math.min(1 + Math.floor(characters / 1_000), MOST_AT_ONCE);
    const name = `texts for others by ${accountId}`;
    return !isShared || limits.count(name, TEXTS_A_DAY, DAY_MINUTES, texts) === undefined;
  }

  /** Counts a text, or refuses it with 429. */
  function take(accountId: string, characters = 0): void {
    if (count(accountId, characters)) return;
    // Tasks, projects and rooms don't say who has made them.
    logRarely(`${accounts.get(accountId).email} has added more for others today than anybody types.`);
    throw refuse(429, "written_often", "You have added very much for others today. Go on tomorrow.");
  }

  /** Whoever manages a team sets up its work, for sixty flats in one evening. */
  function takeInTeam(accountId: string, teamId: string | null, characters: number): void {
    const { role } = (teamId && members.find(accountId, teamId)) || {};
    if (role && RIGHT_OF_ROLE[role] !== "manage") take(accountId, characters);
  }

  return {
    count,
    take,
    /** For a room, project or whiteboard: everybody's list names it until an administrator removes it, if that is possible. */
    takePlace: (accountId: string, teamId: string | null): void =>
      takeInTeam(accountId, teamId, MOST_AT_ONCE * 1_000),
    takeTasks: (accountId: string, { team_id }: Pick<Project, "team_id">, tasks = 1): void =>
      takeInTeam(accountId, team_id, tasks * WEIGHT_OF_TASK),
  };
}

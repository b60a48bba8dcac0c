/** Lets the fields that the account's teams have locked win over a turn, and names the teams whose memory it gets. */
import { TEAM_MEMORY_ID } from "#common/memory.ts";
import { oneOf } from "#common/normalise.ts";
import type { TeamLockedFields } from "#common/people/teams.ts";
import { pluralize } from "#common/text.ts";
import { REASONING_EFFORTS } from "#node/vendors/capabilities.ts";
import type { ServiceContext } from "../../context.ts";
import { refuse } from "../../errors.ts";
import { type Account, createAccounts } from "../accounts.ts";
import { createTeamSettings } from "../teams/teamSettings.ts";
import type { Turn } from "./types.ts";

type OwnTurn = Omit<Turn, "memoryTeamIds" | "mustBeSaved" | "lengthLimit">;

/** The chat's settings exist in these turns alone. Policies and the cap on tokens hold for every turn. */
const CHAT_PURPOSES = ["chat", "estimate"];
/** What a user talks with, in the chat, in another program or in Telegram. */
const CONVERSATIONS = ["chat", "gateway", "telegram"];

/** For a turn that would not be saved: what its user can do about that. */
function adviseOnSaving(
  { privacyMode, isUnsaved, program }: OwnTurn,
  { encryption_mode }: Account,
): string | undefined {
  if (privacyMode === "incognito") return "Leave incognito to go on.";
  if (program !== undefined) {
    // The service saves it in the program's place, and may hold no word of such an account.
    if (encryption_mode === "private")
      return "Your account is end-to-end encrypted, so only the web app can save them. Ask there.";
    return privacyMode === "private" ? "Leave private mode to go on." : undefined;
  }
  if (privacyMode === "private" && encryption_mode !== "private")
    return "Leave private mode, or switch on end-to-end encryption.";
  return isUnsaved ? "Reload the page to go on." : undefined;
}

function lockChatSettings(turn: OwnTurn, locks: TeamLockedFields): OwnTurn {
  // No lock takes memory or a web search into a private turn.
  const isSmart = turn.privacyMode === "smart";
  const reasoning = oneOf(locks.reasoning, REASONING_EFFORTS, undefined);
  return {
    ...turn,
    ...(locks.reasoning && { settings: { ...turn.settings, reasoning } }),
    ...(locks.web_search && isSmart && { routing: { ...turn.routing, webSearch: true } }),
    ...(locks.apply_memory && isSmart && { layers: [...new Set([...turn.layers, "memory" as const])] }),
  };
}

function applyLocks(turn: OwnTurn, locks: TeamLockedFields): OwnTurn {
  const locked = CHAT_PURPOSES.includes(turn.purpose) ? lockChatSettings(turn, locks) : turn;
  const { max_tokens: cap } = locks;
  return {
    ...locked,
    ...(locks.apply_policy && { appliesPolicies: true }),
    ...(cap && {
      settings: { ...locked.settings, maxTokens: Math.min(cap, turn.settings?.maxTokens ?? cap) },
    }),
  };
}

type TeamLocks = ReturnType<ReturnType<typeof createTeamSettings>["listBindingLocks"]>[number];

/** For an answer that is cut. Undefined where no team has lowered the user's own limit. */
function describeLengthLimit(teams: readonly TeamLocks[], own: number | undefined, cap = own) {
  const team = cap !== own && teams.find(({ locks }) => locks.max_tokens === cap);
  return team ? `Your team ${team.title} allows ${pluralize(cap ?? 0, "token")} for an answer.` : undefined;
}

/** The teams whose memory a question gets. */
export const listMemoryTeams = (
  teams: readonly TeamLocks[],
  { teamId, layers, isSmartChat }: Pick<Turn, "teamId" | "layers"> & { isSmartChat: boolean },
): string[] =>
  teams
    .filter(
      (team) =>
        (team.teamId === teamId && layers.includes("team")) || (team.locks.inject_context && isSmartChat),
    )
    .map((team) => team.teamId);

export function createTeamRules({ use }: ServiceContext) {
  const [teamSettings, accounts] = [use(createTeamSettings), use(createAccounts)];

  return function applyTeamRules(turn: OwnTurn): Turn {
    const teams = teamSettings.listBindingLocks(turn.accountId);
    const saving = CONVERSATIONS.includes(turn.purpose) && teams.find(({ locks }) => locks.save_history);
    const advice = saving && adviseOnSaving(turn, accounts.get(turn.accountId));
    if (advice)
      throw refuse(
        403,
        "history_locked",
        `Your team ${saving.title} requires conversations to be saved. ${advice}`,
      );
    const isSmartChat = turn.privacyMode === "smart" && CHAT_PURPOSES.includes(turn.purpose);
    // The user may leave out what no team has locked in.
    const isLeftOut = turn.retrieval?.excludedSourceIds?.includes(TEAM_MEMORY_ID);
    const layers = isLeftOut ? turn.layers.filter((layer) => layer !== "team") : turn.layers;
    // The team of longest standing comes last, so that making a team of one's own lifts no lock.
    const locked = teams.reduce((turn, { locks }) => applyLocks(turn, locks), turn);
    return {
      ...locked,
      lengthLimit: describeLengthLimit(teams, turn.settings?.maxTokens, locked.settings?.maxTokens),
      mustBeSaved: Boolean(saving),
      memoryTeamIds: listMemoryTeams(teams, { ...turn, layers, isSmartChat }),
    };
  };
}

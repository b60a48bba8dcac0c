/** The endpoints of the account's service that the daemon asks. A field that is renamed there fails to compile here. */
import type { accountApi } from "#common/api/account.ts";
import type { artifactsApi } from "#common/api/artifacts.ts";
import type { spendLimitsApi } from "#common/api/budgets.ts";
import type { commandsApi } from "#common/api/commands.ts";
import type { ReplyOf } from "#common/api/contract.ts";
import type { historyApi } from "#common/api/history.ts";
import type { marketplaceApi } from "#common/api/marketplace.ts";
import type { memoryApi } from "#common/api/memory.ts";
import type { teamsApi } from "#common/api/people/teams.ts";
import type { privacyPacksApi } from "#common/api/privacyPacks.ts";
import type { projectsApi } from "#common/api/projects.ts";
import type { backupApi } from "#common/api/settings/backup.ts";
import type { choicesApi } from "#common/api/settings/choices.ts";
import type { preferencesApi } from "#common/api/settings/preferences.ts";
import type { sourcesApi } from "#common/api/sources.ts";
import type { desktopUsageApi } from "#common/api/usage/desktop.ts";
import type { routinesApi } from "#common/api/work/routines.ts";
import type { tasksApi } from "#common/api/work/tasks.ts";
import type { CallOf, OptionalInput } from "#common/apiCalls.ts";

export type AccountApi = typeof accountApi &
  typeof artifactsApi &
  typeof commandsApi &
  typeof historyApi &
  typeof marketplaceApi &
  typeof memoryApi &
  typeof teamsApi &
  typeof privacyPacksApi &
  typeof projectsApi &
  typeof backupApi &
  typeof choicesApi &
  typeof preferencesApi &
  typeof desktopUsageApi &
  typeof spendLimitsApi &
  typeof sourcesApi &
  typeof routinesApi &
  typeof tasksApi;

export interface AskOptions {
  readonly signal?: AbortSignal;
  /** Called with each piece of the reply: a long one takes minutes over a slow line. */
  readonly onPiece?: () => void;
  /** For the account as a whole: passes "Local only", and its reply counts also after a sign-out. */
  readonly aboutAccount?: boolean;
  /** Names a POST when it is sent once more, since its answer was lost. */
  readonly repeatKey?: string | undefined;
}

/** The service may be older or newer than this computer's programs, so what it sends is still made to fit. */
export type Ask = <Key extends keyof AccountApi & string>(
  key: Key,
  ...[input]: OptionalInput<CallOf<AccountApi, Key> & AskOptions>
) => Promise<ReplyOf<AccountApi[Key]>>;

/** What the command groups share. Each service stands in a module of its own under services/. */
import { join } from "node:path";
import type { VendorId } from "#common/vendors.ts";
import { type Database, emptyLog } from "#node/database.ts";
import { createHistory, type History } from "#node/history/history.ts";
import { createHistoryRecall, type HistoryRecall } from "#node/history/historyRecall.ts";
import type { Keystore } from "#node/keystore.ts";
import { createSentenceModel, type SentenceModel } from "#node/recall/sentenceModel.ts";
import { originsFromEnvironment } from "#node/vendors/vendors.ts";
import { createAccountBackup } from "./services/accountBackup.ts";
import { createAccountChoicesCopy } from "./services/accountChoices.ts";
import { type AccountHistory, createAccountHistory } from "./services/accountHistory/accountHistory.ts";
import { type AccountMemories, createAccountMemories } from "./services/accountMemories.ts";
import { createAccountModels } from "./services/accountModels.ts";
import { type AccountService, createAccountService } from "./services/accountService.ts";
import { type AccountSync, createAccountSync } from "./services/accountSync.ts";
import { type Actions, createActions } from "./services/actions.ts";
import { type Agents, createAgents } from "./services/agents.ts";
import { createAgentTools } from "./services/agentTools.ts";
import { type Assistant, createAssistant } from "./services/assistant.ts";
import { createCaptureReport } from "./services/captureReport.ts";
import { type Choices, createChoices } from "./services/choices.ts";
import { type ChoicesSync, createChoicesSync } from "./services/choicesSync.ts";
import { createVendorConnections, type VendorConnections } from "./services/connections.ts";
import { createDocuments, type Documents } from "./services/documents.ts";
import { createLostData, type LostData } from "./services/lostData.ts";
import { createOutgoing, type Outgoing } from "./services/outgoing.ts";
import { createPrivacy, type Privacy } from "./services/privacy.ts";
import { createProjects, type Projects } from "./services/projects.ts";
import { createRepositories, type Repositories } from "./services/repositories.ts";
import { createRetiredFacts, type RetiredFacts } from "./services/retiredFacts.ts";
import { createSystemKeystore } from "./services/secrets.ts";
import { createSession, type Session } from "./services/session.ts";
import { createDaemonSharedSettings, type SharedSettings } from "./services/sharedSettings.ts";
import { createTaskAgents } from "./services/taskAgents.ts";
import { createTaskResults } from "./services/taskResults.ts";
import { createToolHost, type ToolHost } from "./services/toolHost.ts";
import { createUsage, type Usage } from "./services/usage.ts";

export interface Services {
  /** For a group's own tables. */
  readonly db: Database;
  /** For a group's small settings, one JSON value under each name. */
  readonly documents: Documents;
  /** The operating system's credential store. */
  readonly secrets: Keystore;
  /** The model vendors whose keys the user has stored. */
  readonly connections: VendorConnections;
  readonly choices: Choices;
  /** Takes changes of the models and privacy modes to the account. */
  readonly choicesSync: ChoicesSync;
  readonly sharedSettings: SharedSettings;
  readonly privacy: Privacy;
  readonly lostData: LostData;
  readonly history: History;
  /** Finds what the history says about a question. */
  readonly recall: HistoryRecall;
  /** What the user has corrected or withdrawn in the account. */
  readonly retiredFacts: RetiredFacts;
  readonly accountMemories: AccountMemories;
  readonly projects: Projects;
  /** The user's account at the cloud service. */
  readonly session: Session;
  readonly accountService: AccountService;
  /** Whatever follows the account adds its step here. */
  readonly accountSync: AccountSync;
  readonly accountHistory: AccountHistory;
  readonly outgoing: Outgoing;
  /** What the calls to models have cost, here and in the account. */
  readonly usage: Usage;
  /** `ask` puts a question to the connected models, in any chat mode. */
  readonly assistant: Assistant;
  /** What the daemon can do by itself, for the window and for agents. */
  readonly actions: Actions;
  /** The folders that work on this computer may touch. */
  readonly repositories: Repositories;
  /** The agent browser, while it is connected. */
  readonly toolHost: ToolHost;
  readonly agents: Agents;
  readonly now: () => number;
  readonly log: (message: string) => void;
}

export interface ServiceOptions {
  readonly db: Database;
  /** Where the daemon keeps what is no row of the database. */
  readonly folder: string;
  readonly log: (message: string) => void;
  readonly now?: () => number;
  readonly secrets?: Keystore;
  /** Of the account's service. Without it, any that was signed in at. */
  readonly accountOrigin?: string;
  /** In place of the real one, which takes a second to start, for tests. */
  readonly sentenceModel?: Pick<SentenceModel, "embed" | "close">;
  /** Other addresses for the model vendors. */
  readonly origins?: Partial<Record<VendorId, string>>;
}

export function createServices(options: ServiceOptions): Services {
  const { db, folder, log, now = Date.now, secrets = createSystemKeystore() } = options;
  const { origins = originsFromEnvironment(process.env) } = options;
  const documents = createDocuments(db);
  const accountChoices = createAccountChoicesCopy(documents);
  const privacy = createPrivacy({ documents, account: accountChoices, now });
  const lostData = createLostData({ documents, folder, privacy });
  const outgoing = createOutgoing({ privacy, now });
  const connections = createVendorConnections({
    documents,
    secrets,
    now,
    origins,
    fetch: outgoing.toVendors,
    wasDataLost: lostData.wasDataLost,
  });
  const choices = createChoices({ documents, account: accountChoices, connections, privacy, now });
  const history = createHistory(db);
  const { sentenceModel: model = createSentenceModel({ log }) } = options;
  const recall = createHistoryRecall({
    db,
    history,
    model,
    log,
    isRetired: (turn) => retiredFacts.isStatedIn(turn),
    isSensitive: (id) => retiredFacts.isSensitive(id),
    isNever: (text) => retiredFacts.isNever(text),
  });
  const session = createSession({
    secrets,
    log,
    origin: options.accountOrigin,
    fetch: outgoing.toService,
    accountFetch: outgoing.toAccount,
  });
  const followAccount = async () => {
    const { user } = await session.status();
    if (db.open) history.followAccount(user?.id);
    // An earlier release has signed in, or the service was out of reach then.
    if (user && !user.id) await session.readUserAgain();
  };
  session.onStatusChange(() => {
    followAccount().catch((failure) => log(`The history does not know who is signed in: ${failure}`));
  });
  const accountService = createAccountService(session, privacy);
  const accountSync = createAccountSync({ session, privacy, accountService, log });
  // Its step comes first: the account's privacy modes decide what later steps may upload.
  const choicesSync = createChoicesSync({
    copy: accountChoices,
    session,
    privacy,
    choices,
    accountService,
    accountSync,
  });
  const retiredFacts = createRetiredFacts({
    documents,
    session,
    accountService,
    accountSync,
    isFollowed: async () => !privacy.isLocalOnly() && (await session.status()).authenticated,
    emptyLog: () => emptyLog(db),
  });
  const accountMemories = createAccountMemories(accountService, session);
  const projects = createProjects({ db, documents, session, accountService, privacy, now });
  const sharedSettings = createDaemonSharedSettings({
    documents,
    session,
    accountService,
    choices,
    choicesSync,
    now,
  });
  const usage = createUsage({ db, documents, session, privacy, accountService, accountSync, now });
  const assistant = createAssistant({
    connections,
    choices,
    privacy,
    usage,
    accountModels: createAccountModels(documents, session, privacy),
    origins,
    fetch: outgoing.toVendors,
  });
  const accountHistory = createAccountHistory({
    db,
    documents,
    history,
    privacy,
    projects,
    choicesSync,
    accountSync,
  });
  createAccountBackup({ documents, accountSync });
  createCaptureReport({ documents, history, privacy, accountSync, now });
  const actions = createActions({
    ...{ assistant, choices, history, recall, projects, now },
    notesFolder: join(folder, "notes"),
  });
  const repositories = createRepositories();
  const toolHost = createToolHost();
  const tools = createAgentTools({ actions, repositories, toolHost, privacy });
  const agents = createAgents({
    ...{ db, assistant, choices, history, projects, tools, now, log },
    giveResult: createTaskResults(accountService),
  });
  createTaskAgents(agents, accountService);
  // What an agent has read in an account is not for who signs in next, and neither are their chats for the agent.
  session.onChange(agents.stopAll);
  // The log would keep the words of an account that was left. This runs after all listeners have dropped their copies.
  session.onChange(() => queueMicrotask(() => emptyLog(db)));
  agents.listen(({ name, run }) => {
    if (name === "run.finished") toolHost.runFinished(run.runId, run.status === "stopped");
  });
  return {
    db,
    documents,
    secrets,
    connections,
    choices,
    choicesSync,
    sharedSettings,
    privacy,
    lostData,
    history,
    recall,
    retiredFacts,
    accountMemories,
    projects,
    session,
    accountService,
    accountSync,
    accountHistory,
    outgoing,
    usage,
    assistant,
    actions,
    repositories,
    toolHost,
    agents,
    now,
    log,
  };
}

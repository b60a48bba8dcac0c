/**
 * Every command and subscription that this application sends to the daemon, with what goes along and what comes back.
 * Both sides take their types from here, so a renamed field fails to compile wherever it is written or read. There are
 * only types in this file: the daemon imports nothing else of `core`.
 */
import type { RetiredFact } from "#common/memory.ts";
import type { VendorId } from "#common/vendors.ts";
import type { PrivacySettings } from "#node/privacySettings.ts";
import type { TraceLedger } from "#node/traceRequests.ts";
import type { Channel, EventPayload, Payload, Result } from "../bridge/contract.ts";

interface Command<Args, Reply> {
  args: Args;
  reply: Reply;
}
type Nothing = Record<never, never>;
/** A command that does what a method of the bridge says takes the method's payload and gives its result. */
type As<C extends Channel> = Command<Payload<C> extends undefined ? Nothing : Payload<C>, Result<C>>;

/** What lies on this computer alone is then read by a model here, of that name if it has one. */
interface AnsweredHere {
  answeredHere?: { model?: string };
}

interface Passage {
  id: string;
  title: string;
  text: string;
}

type ChatResult = Result<"chat.send">;
type Conversations = Command<
  Payload<"history.list">,
  Pick<Result<"history.list">, "conversations" | "tools"> & { stats: { total: number; others?: number } }
>;
/**
 * Private and incognito chats never reach the daemon, so it can't count them. The application renews its own copy of the settings
 * from this, so all of them are in it.
 */
type PrivacyState = Omit<Result<"privacy.getState">, "earlier" | "counts"> &
  Pick<PrivacySettings, "keepsHistoryOut"> & { counts: { smart: number } };
type RunnerStatus = Pick<Result<"work.getRunnerStatus">, "state" | "activeRuns" | "message">;

interface AccountCommands {
  AUTH_STATUS: Command<
    Nothing,
    {
      authenticated: boolean;
      flowActive: boolean;
      /** The credential store has not answered yet whether somebody is signed in. */
      isRestoring?: boolean;
      persistence: "secure-store" | "ephemeral";
      user?: { id?: string; name?: string; email?: string };
    }
  >;
  ACCOUNT_ACCESS: Command<Nothing, { accessToken?: string }>;
  START_AUTH_FLOW: Command<{ origin: string }, { port: number; nonce: string }>;
  CANCEL_AUTH_FLOW: As<"account.cancelSignIn">;
  LIMIT_SPENDING: As<"account.limitSpending">;
  LOGOUT: As<"account.signOut">;
}

interface ActionCommands {
  LIST_BREL_ACTIONS: Command<
    Payload<"tesk.listActions">,
    { actions: Partial<Result<"tesk.listActions">["actions"][number]>[] }
  >;
  EXECUTE_BREL_ACTION: Command<
    { actionName: string; vendor?: string; input: unknown; confirmed?: boolean },
    {
      vendor: string;
      status: "completed" | "failed";
      output: unknown;
      toolChain?: Result<"tesk.executeAction">["toolChain"];
    }
  >;
}

interface AgentCommands {
  AGENT_DEVICE_STATUS: As<"agents.deviceStatus">;
  AGENT_DEVICE_APPROVALS: As<"agents.deviceApprovals">;
  AGENT_DEVICE_DECIDE: As<"agents.deviceDecide">;
  AGENT_DEVICE_GIVE_RESULT: As<"agents.deviceGiveResult">;
  AGENT_DEVICE_RUNS: As<"agents.deviceRuns">;
}

interface ArtifactCommands {
  LIST_ARTIFACTS: As<"artifacts.list">;
  GET_ARTIFACT: As<"artifacts.get">;
  CREATE_ARTIFACT: As<"artifacts.create">;
  UPDATE_ARTIFACT: As<"artifacts.update">;
  DELETE_ARTIFACT: As<"artifacts.remove">;
  REVOKE_ARTIFACT: As<"artifacts.revoke">;
  LIST_MARKETPLACE: As<"artifacts.browseMarketplace">;
  INSTALL_MARKETPLACE_ARTIFACT: As<"artifacts.install">;
  /** From the command-line tool. */
  PUBLISH_ARTIFACT: Command<{ yaml: string }, { slug: string; signed: boolean }>;
}

interface ChatCommands {
  ORCHESTRATE_CHAT: Command<
    {
      turn_id?: string;
      /** Under which every history has the question. */
      question_id?: string;
      prompt: string;
      messages?: Payload<"chat.send">["messages"];
      mode?: Payload<"chat.send">["mode"];
      allow_context?: boolean;
      save_history?: boolean;
      session_id?: string;
      verify_level?: Payload<"chat.send">["verifyLevel"];
      confirm_over_limit?: boolean;
      context_text?: string;
      answered_here?: string;
      by_service?: boolean;
      continued_from?: string;
      model?: Payload<"chat.send">["model"];
    },
    {
      /** The daemon keeps the turn for the account, so the application records it nowhere. */
      kept_for_account: boolean;
      /** In which it was asked. Empty without one. */
      project_id: string;
      result: {
        content: string;
        model: string;
        vendor: string;
        /** The model that was to answer, and that its vendor no longer has. */
        retired?: string;
        /** The persona of the account in which it was to answer. */
        persona?: string;
        /** The account's service has asked the model. */
        by_service?: boolean;
        /** Several were to answer, and this is one model's answer that no other has added to. */
        lone_answer?: boolean;
        mode: string;
        usage: {
          input_tokens: number;
          output_tokens: number;
          cost_usd: number;
          cost_unknown: boolean;
          latency_ms: number;
        };
        destinations: { vendor: string; modelId: string }[];
        context_meta: {
          enabled: boolean;
          chunk_count: number;
          tokens_used: number;
          sources: ChatResult["context"]["sources"];
        };
        trace_stages: ChatResult["trace"];
        verification?: {
          verify_level: string;
          verdict: string;
          score: number;
          auto_upgraded?: boolean;
          flags: NonNullable<ChatResult["verification"]>["flags"];
          evidence_summary: {
            agreement_pct?: number;
            citations_validated: number;
            web_corroborated?: number;
            numerical_verified?: number;
          };
        };
      };
    }
  >;
  CAPTURE: Command<
    {
      raw_vendor?: string;
      vendor_session_id: string;
      client: string;
      client_version?: string;
      mode?: "smart";
      model?: string;
      payload_kind: "prompt" | "response";
      payload: string;
      /** Under which every history has the message. */
      message_id?: string | undefined;
      /** Of a turn that another device recorded. */
      captured_at?: string;
      /** In which it was asked. Empty means none, and a missing one the active project. */
      project_id?: string | undefined;
      /** The account that was signed in on that device. */
      owner?: string | undefined;
    },
    { captured: boolean; captured_at?: string; project_id?: string | undefined }
  >;
}

interface CodeCommands {
  CODE_INDEX: Command<{ file_path: string; source: string }, { symbols: number }>;
  CODE_UNINDEX: Command<{ file_path: string }, { removed: boolean }>;
  GET_CODE_STATS: Command<Nothing, { symbols: number; lastIndexedAt?: string }>;
}

interface ConnectionCommands {
  LIST_VENDOR_CONNECTIONS: Command<
    Nothing,
    {
      vendors: (Omit<Result<"connections.list">["connections"][number], "configured" | "vendor"> & {
        vendor: VendorId;
      })[];
    }
  >;
  SET_VENDOR_CONNECTION: Command<
    Payload<"connections.set">,
    Pick<Result<"connections.set">, "stored" | "validated" | "reason">
  >;
  REMOVE_VENDOR_CONNECTION: Command<
    Payload<"connections.remove">,
    Pick<Result<"connections.remove">, "removed">
  >;
  LIST_CAPTURES: Command<
    Nothing,
    { tools: { toolId: string; enabled: boolean; lastEventAt: string; eventsPerMin: number }[] }
  >;
}

interface HistoryCommands {
  LIST_CONVERSATIONS: Conversations;
  SEARCH_CONVERSATIONS: Command<Payload<"history.search">, Conversations["reply"]>;
  GET_CONVERSATION: As<"history.get">;
  RECALL_CHATS: Command<
    { question: string; stays_here?: boolean; goes_on_about_food?: boolean },
    { excerpts: (Passage & { saidOn: string })[] }
  >;
  LIST_RETIRED_FACTS: Command<
    { from: number; known: string },
    { facts: readonly RetiredFact[]; total: number; mark: string }
  >;
  RETRACT_CONVERSATION: As<"history.retract">;
  RETRACT_ALL_CONVERSATIONS: As<"history.retractAll">;
  UPLOAD_CONVERSATIONS: As<"history.upload">;
  RESCAN_CONVERSATIONS: Command<Nothing, { indexed: number }>;
}

interface ModelCommands {
  LIST_MODELS: As<"models.list">;
  SELECT_MODEL: As<"models.select">;
  SELECT_AUTOMATIC_MODEL: As<"models.selectAutomatic">;
  SET_MODEL_FAVORITE: As<"models.setFavorite">;
  SET_MODEL_FALLBACKS: As<"models.setFallbacks">;
}

interface PeopleCommands {
  LIST_TEAMS: As<"teams.list">;
  GET_TEAM: As<"teams.get">;
  CREATE_TEAM: As<"teams.create">;
  UPDATE_TEAM: As<"teams.update">;
  INVITE_TEAM_MEMBER: As<"teams.invite">;
  REVOKE_TEAM_INVITE: As<"teams.revokeInvite">;
  REMOVE_TEAM_MEMBER: As<"teams.removeMember">;
  LIST_SPACES: As<"collaboration.listSpaces">;
  GET_SPACE: As<"collaboration.getSpace">;
  /** A command's own name is its `type`. */
  CREATE_SPACE: Command<
    Omit<Payload<"collaboration.createSpace">, "type"> & {
      spaceType: Payload<"collaboration.createSpace">["type"];
    },
    Result<"collaboration.createSpace">
  >;
  UPDATE_SPACE: As<"collaboration.updateSpace">;
  LIST_WHITEBOARDS: As<"collaboration.listWhiteboards">;
  GET_WHITEBOARD: As<"collaboration.getWhiteboard">;
  CREATE_WHITEBOARD: As<"collaboration.createWhiteboard">;
  UPDATE_WHITEBOARD: As<"collaboration.updateWhiteboard">;
  ARCHIVE_WHITEBOARD: As<"collaboration.archiveWhiteboard">;
  LIST_ROOMS: As<"collaboration.listRooms">;
  /** With `toChange` it is refused to who may only read. */
  LIST_ROOM_ENTRIES: Command<
    Payload<"collaboration.listRoomEntries"> & { toChange?: boolean },
    Result<"collaboration.listRoomEntries">
  >;
  POST_ROOM_ENTRY: As<"collaboration.postRoomEntry">;
  UPDATE_CANVAS_POSITIONS: As<"collaboration.updateCanvasPositions">;
  SYNTHESIZE_ROOM: Command<
    Payload<"collaboration.synthesizeRoom"> & AnsweredHere,
    Result<"collaboration.synthesizeRoom">
  >;
  SEND_WHITEBOARD_UPDATE: As<"collaboration.sendWhiteboardUpdate">;
  SEND_WHITEBOARD_PRESENCE: As<"collaboration.sendWhiteboardPresence">;
}

interface PrivacyCommands {
  GET_PRIVACY_STATE: Command<Nothing, PrivacyState>;
  GET_PRIVACY_SETTINGS: Command<Nothing, PrivacySettings & Pick<PrivacyState, "dataSetAside">>;
  SET_CAPTURE_MODE: Command<Payload<"capture.setMode">, { mode: unknown }>;
  SET_PRIVACY_SETTINGS: Command<Payload<"privacy.update"> & { confirmRedactionOff?: boolean }, PrivacyState>;
  PREVIEW_REDACTION: As<"privacy.preview">;
  EXPORT_ACCOUNT_DATA: Command<
    { outputPath: string },
    Pick<Result<"privacy.exportAccount">, "exported" | "bytes">
  >;
  /** The service tells the counts that it knows. */
  DELETE_ACCOUNT: Command<{ confirm: "DELETE" }, Partial<Result<"privacy.deleteAccount">>>;
}

interface ProjectCommands {
  LIST_PROJECTS: As<"projects.list">;
  CREATE_PROJECT: As<"projects.create">;
  UPDATE_PROJECT: As<"projects.update">;
  ACTIVATE_PROJECT: As<"projects.activate">;
  DEACTIVATE_PROJECT: As<"projects.deactivate">;
  DELETE_PROJECT: As<"projects.remove">;
  PREVIEW_PROJECT_CONTEXT: As<"projects.preview">;
  GET_PROJECT_CONTEXT: Command<
    { id: string; stays_here?: boolean },
    { brief: string; pinned: (Passage & { saidOn: string })[] }
  >;
}

interface RoutineCommands {
  LIST_ROUTINES: As<"routines.list">;
  GET_ROUTINE: As<"routines.get">;
  SET_ROUTINE_ENABLED: Command<Payload<"routines.setEnabled"> & AnsweredHere, Result<"routines.setEnabled">>;
  RUN_ROUTINE_NOW: Command<Payload<"routines.runNow"> & AnsweredHere, Result<"routines.runNow">>;
  STOP_ROUTINE: As<"routines.stop">;
  GET_ROUTINE_HISTORY: As<"routines.history">;
  IMPORT_ROUTINE: As<"routines.import">;
  EXPORT_ROUTINE: As<"routines.export">;
  DELETE_ROUTINE: As<"routines.delete">;
}

interface SharedSettingsCommands {
  RESOLVE_COMMAND: Command<
    Payload<"commands.resolve">,
    {
      result: Pick<Result<"commands.resolve">, "status" | "confidence" | "processing"> & {
        /** One of the three, by the status. */
        question?: string;
        answer?: string;
        message?: string;
        request?: Required<Pick<Result<"commands.resolve">, "commandId" | "args">>;
      };
    }
  >;
  GET_COMMAND_STATE: As<"commands.state">;
  EXECUTE_SHARED_COMMAND: Command<Payload<"commands.execute">, { result: Result<"commands.execute"> }>;
}

interface StatusCommands {
  GET_DAEMON_STATUS: Command<
    Nothing,
    Pick<
      Result<"system.getRuntimeStatus">,
      "engineReachable" | "accountReachable" | "syncEnabled" | "isFetching" | "pendingCount" | "lastSyncAt"
    >
  >;
  CHECK_FOR_UPDATE: As<"system.checkForUpdate">;
  GET_USAGE_DASHBOARD: As<"system.getUsageDashboard">;
  BOOK_MODEL_CALL: Command<
    {
      vendor: VendorId;
      modelId: string;
      inputTokens?: number;
      outputTokens?: number;
      costUsd: number;
      latencyMs?: number;
      /** Milliseconds since 1970; now, when it is missing. */
      at?: number;
    },
    { booked: boolean }
  >;
}

interface WorkCommands {
  WORK_RUNNER_STATUS: Command<Nothing, RunnerStatus>;
  /** The folders that may be used, by the ids of their grants. */
  WORK_RUNNER_CONFIGURE: Command<{ repos: Record<string, string>; enabled: boolean }, RunnerStatus>;
  WORK_RUN_STOP: Command<Payload<"work.stopRun">, Pick<Result<"work.stopRun">, "stopped">>;
}

export interface DaemonCommands
  extends AccountCommands,
    ActionCommands,
    AgentCommands,
    ArtifactCommands,
    ChatCommands,
    CodeCommands,
    ConnectionCommands,
    HistoryCommands,
    ModelCommands,
    PeopleCommands,
    PrivacyCommands,
    ProjectCommands,
    RoutineCommands,
    SharedSettingsCommands,
    StatusCommands,
    WorkCommands {}

interface Subscription<Args, Event, Opening = Nothing> {
  args: Args;
  /** Stands beside `ok` in the line that opens the subscription. */
  opening: Opening;
  event: Event;
}

type FollowedRoom = EventPayload<"collaboration.roomEntriesUpdated">;
type WhiteboardPresence = EventPayload<"collaboration.whiteboardPresenceUpdated">;

export interface DaemonSubscriptions {
  /** Closing it stops the run. */
  AGENT_DEVICE_RUN: Subscription<
    Payload<"agents.deviceRun">,
    EventPayload<"agents.deviceEvent">,
    Result<"agents.deviceRun">
  >;
  /** The results go back on the same connection, as `AGENT_TOOL_HOST_RESULT`. */
  AGENT_TOOL_HOST_REGISTER: Subscription<
    { hostId: string; tools: string[] },
    {
      event: "agent.tool.call" | "agent.run.stopped";
      runId: string;
      callId?: string;
      agentId?: string;
      command?: unknown;
      flagged?: boolean;
      confirmAddress?: boolean;
      deadlineMs?: number;
    }
  >;
  /** Closing it stops the answer. */
  FOLLOW_ANSWER: Subscription<{ turn_id: string }, { event: "ANSWER_TEXT"; text: string }>;
  FOLLOW_PRIVACY_SETTINGS: Subscription<
    Nothing,
    { event: "PRIVACY_SETTINGS" } & PrivacyCommands["GET_PRIVACY_SETTINGS"]["reply"]
  >;
  HISTORY_CHANGES: Subscription<Nothing, { event: "HISTORY_CHANGED" }>;
  OUTGOING_REQUESTS: Subscription<
    Nothing,
    { event: "REQUEST_SENT"; request: Parameters<TraceLedger["record"]>[0] }
  >;
  STATUS_CHANGES: Subscription<Nothing, { event: "STATUS_CHANGED" }>;
  SUBSCRIBE_ROOM_ENTRIES: Subscription<
    { roomId: string },
    {
      event: "ROOM_ENTRIES_UPDATE" | "ROOM_ENTRIES_ERROR";
      roomId: string;
      entries?: FollowedRoom["entries"];
      message?: string;
    }
  >;
  SUBSCRIBE_WHITEBOARD: Subscription<
    { boardId: string },
    {
      event: "WHITEBOARD_UPDATE" | "WHITEBOARD_PRESENCE" | "WHITEBOARD_ERROR";
      boardId: string;
      updateBase64?: string;
      message?: string;
    } & Partial<Omit<WhiteboardPresence, "boardId">>
  >;
  WORK_RUNNER_EVENTS: Subscription<
    Nothing,
    {
      event: "WORK_RUNNER_CHANGED" | "WORK_RUNNER_EVENT";
      type?: string;
      eventId?: string;
      /** Rises with each event of a run. */
      sequence?: number;
      workRef?: { projectId: string; workItemId: string; runId: string };
    }
  >;
}

export type DaemonCommand = keyof DaemonCommands;
export type ArgsOf<C extends DaemonCommand> = DaemonCommands[C]["args"];
export type ReplyOf<C extends DaemonCommand> = DaemonCommands[C]["reply"];

export type DaemonSubscriptionName = keyof DaemonSubscriptions;
export type SubscriptionArgs<S extends DaemonSubscriptionName> = DaemonSubscriptions[S]["args"];
export type OpeningOf<S extends DaemonSubscriptionName> = DaemonSubscriptions[S]["opening"];
export type EventOf<S extends DaemonSubscriptionName> = DaemonSubscriptions[S]["event"];

/** What has come over the socket: the names of its fields are known, and no value has been checked yet. */
export type Unread<T> = T extends readonly unknown[]
  ? unknown
  : T extends object
    ? { readonly [Field in keyof T]?: Unread<Exclude<T[Field], null | undefined>> }
    : unknown;

/** An entry of a list that has come so, read by hand. */
export type UnreadItem<List> = List extends readonly (infer Item)[] ? Unread<Item> : never;

/** What is sent may be held as unchangeable by its sender. */
export type Sent<T> = T extends object ? { readonly [Field in keyof T]: Sent<T[Field]> } : T;

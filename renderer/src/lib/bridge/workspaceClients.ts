/** The clients of the workspaces: what is asked, kept, shared and worked on together. */
import { bridgeClient, type Listener, type Payload, type Result, subscribe } from "./call.ts";

/**
 * Shared by the file, share and history clients, so that their pickers and imports take the same
 * two values.
 */
type SourceType = "file" | "folder";

/**
 * With separate sentences, the user can tell a build that lacks local files from a request that
 * failed.
 */
const localFiles = bridgeClient({
  missing: "Local files are unavailable in this build.",
  failure: "Local files request failed.",
});
export const filesBridge = {
  choosePath: (sourceType: SourceType) => localFiles("files.choosePath", { sourceType }),
  addToIndex: (path: string) => localFiles("files.addToIndex", { path }),
  removeFromIndex: (path: string) => localFiles("files.removeFromIndex", { path }),
  // Answers with the whole result, unlike listShares below, which takes the array out of it.
  listIndexed: () => localFiles("files.listIndexed"),
};

/**
 * Sharing lives in the same files namespace as the client above, but fails with its own sentences.
 * That is why choosePath, addToIndex and removeFromIndex exist in both: a screen takes the one
 * whose wording fits.
 */
const shares = bridgeClient({
  missing: "Sharing is unavailable in this build.",
  failure: "Sharing is unavailable.",
});
export const sharesBridge = {
  listShares: async () => (await shares("files.listShares")).shares,
  getShare: (shareId: string) => shares("files.getShare", { shareId }),
  getShareStatus: (shareId: string) => shares("files.getShareStatus", { shareId }),
  createShare: (share: Payload<"files.createShare">) => shares("files.createShare", share),
  choosePath: (sourceType: SourceType) => shares("files.choosePath", { sourceType }),
  // The change is passed on whole and must already name the share and the member as the contract
  // demands.
  updateShareMember: (change: Payload<"files.updateShareMember">) =>
    shares("files.updateShareMember", change),
  removeShareMember: (shareId: string, memberId: string) =>
    shares("files.removeShareMember", { shareId, memberId }),
  removeShare: (shareId: string) => shares("files.removeShare", { shareId }),
  // Both answers are sent. A false for remove is a value and reaches the core, since only
  // undefined fields are dropped.
  answerMissing: (shareId: string, remove: boolean) => shares("files.answerMissing", { shareId, remove }),
  listTransfers: async () => (await shares("files.listTransfers")).transfers,
  addToIndex: (path: string) => shares("files.addToIndex", { path }),
  removeFromIndex: (path: string) => shares("files.removeFromIndex", { path }),
  onTransferProgress: (listener: Listener<"files.transferProgress">) =>
    subscribe("files.transferProgress", listener),
};

/**
 * A path travels in the field shareId. When it is undefined the field is removed, and the question
 * alone is sent, with nothing to narrow it to one path.
 */
export const retrievalBridge = {
  getIndexStatus: () =>
    bridgeClient({ failure: "Local index status is unavailable." })("retrieval.getIndexStatus"),
  /** Asks about one indexed path, or about everything on this device. */
  ask: (path: string | undefined, question: string) =>
    bridgeClient({ failure: "Local retrieval is unavailable." })("retrieval.ask", {
      question,
      shareId: path,
    }),
  onIndexProgress: (listener: Listener<"retrieval.indexProgress">) =>
    subscribe("retrieval.indexProgress", listener),
};

/**
 * Makes a client for a single call, because each team action has its own failure sentence. The
 * same sentence is used when the bridge lacks the method.
 */
const teams = (failure: string) => bridgeClient({ failure });
type Team = Result<"teams.list">["teams"][number];
export const teamsBridge = {
  list: () => teams("Teams are unavailable.")("teams.list"),
  get: (id: string) => teams("Team is unavailable.")("teams.get", { id }),
  // Without a type the request still names one, "team".
  create: (name: string, teamType: Team["teamType"] = "team") =>
    teams("Team could not be created.")("teams.create", { name, teamType }),
  update: (id: string, name: string) => teams("Team could not be updated.")("teams.update", { id, name }),
  // The role is always sent; left out, it is "member", so a higher role has to be asked for by
  // name.
  invite: (id: string, email: string, role: Team["role"] = "member") =>
    teams("Member could not be invited.")("teams.invite", { id, email, role }),
  revokeInvite: (id: string, inviteId: string) =>
    teams("Invite could not be revoked.")("teams.revokeInvite", { id, inviteId }),
  removeMember: (id: string, memberId: string) =>
    teams("Member could not be removed.")("teams.removeMember", { id, memberId }),
};

/**
 * The tests match this sentence from start to end, without a full stop, so a change to it must be
 * made there too.
 */
const collaboration = bridgeClient({ failure: "Collaboration request failed" });
/**
 * The id is taken out of the changes because the update methods have it as their first argument.
 * They spread the changes after the id, so an id among them would win; this type keeps it out.
 */
type Changes<C extends "collaboration.updateSpace" | "collaboration.updateWhiteboard"> = Omit<
  Payload<C>,
  "id"
>;
export const collaborationBridge = {
  listSpaces: () => collaboration("collaboration.listSpaces"),
  // The caller chooses only the name. A new space starts private and with an empty description,
  // which is sent, since an empty string is not undefined.
  createSpace: (name: string) =>
    collaboration("collaboration.createSpace", {
      name,
      type: "team",
      description: "",
      visibility: "private",
    }),
  updateSpace: (id: string, changes: Changes<"collaboration.updateSpace">) =>
    collaboration("collaboration.updateSpace", { id, ...changes }),
  listWhiteboards: () => collaboration("collaboration.listWhiteboards"),
  getWhiteboard: (id: string) => collaboration("collaboration.getWhiteboard", { id }),
  // Without a space the field is left out of the payload altogether.
  createWhiteboard: (title: string, spaceId?: string) =>
    collaboration("collaboration.createWhiteboard", { title, spaceId }),
  updateWhiteboard: (id: string, changes: Changes<"collaboration.updateWhiteboard">) =>
    collaboration("collaboration.updateWhiteboard", { id, ...changes }),
  archiveWhiteboard: (id: string) => collaboration("collaboration.archiveWhiteboard", { id }),
  listRooms: (spaceId: string) => collaboration("collaboration.listRooms", { spaceId }),
  /** By default as many as a live update brings. */
  listRoomEntries: (roomId: string, limit = 100) =>
    collaboration("collaboration.listRoomEntries", { roomId, limit }),
  // An entry is a "message" unless the caller names another kind.
  postRoomEntry: (
    roomId: string,
    content: string,
    kind: Payload<"collaboration.postRoomEntry">["kind"] = "message",
  ) => collaboration("collaboration.postRoomEntry", { roomId, content, kind }),
  // Takes many positions in one call, so moving a group needs no call per entry.
  updateCanvasPositions: (
    roomId: string,
    positions: Payload<"collaboration.updateCanvasPositions">["positions"],
  ) => collaboration("collaboration.updateCanvasPositions", { roomId, positions }),
  // The default operation is "cluster"; any other has to be named.
  synthesizeRoom: (
    roomId: string,
    operation: Payload<"collaboration.synthesizeRoom">["operation"] = "cluster",
  ) => collaboration("collaboration.synthesizeRoom", { roomId, operation }),
  // This asks the core to follow a room, while onRoomEntriesUpdated below adds a listener in the
  // window. Neither does the other's part, so a screen that wants live entries needs both, and has
  // to undo both.
  subscribeRoomEntries: (roomId: string) => collaboration("collaboration.subscribeRoomEntries", { roomId }),
  unsubscribeRoomEntries: (roomId: string) =>
    collaboration("collaboration.unsubscribeRoomEntries", { roomId }),
  // Whiteboards follow the same pattern: a call to start, a call to stop and separate listeners.
  subscribeWhiteboard: (boardId: string) => collaboration("collaboration.subscribeWhiteboard", { boardId }),
  unsubscribeWhiteboard: (boardId: string) =>
    collaboration("collaboration.unsubscribeWhiteboard", { boardId }),
  // Expects text that is already encoded; the bytes are not converted here. toBase64 in the lib
  // folder makes such text.
  sendWhiteboardUpdate: (boardId: string, updateBase64: string) =>
    collaboration("collaboration.sendWhiteboardUpdate", { boardId, updateBase64 }),
  sendWhiteboardPresence: (boardId: string, x: number, y: number) =>
    collaboration("collaboration.sendWhiteboardPresence", { boardId, x, y }),
  // The listener is not bound to a room, for no room id is passed. It hears whatever comes over
  // this channel.
  onRoomEntriesUpdated: (listener: Listener<"collaboration.roomEntriesUpdated">) =>
    subscribe("collaboration.roomEntriesUpdated", listener),
  // Troubles reported through this event don't reject any call, so a catch around
  // subscribeRoomEntries won't see them.
  onRoomEntriesError: (listener: Listener<"collaboration.roomEntriesError">) =>
    subscribe("collaboration.roomEntriesError", listener),
  onWhiteboardUpdated: (listener: Listener<"collaboration.whiteboardUpdated">) =>
    subscribe("collaboration.whiteboardUpdated", listener),
  onWhiteboardPresenceUpdated: (listener: Listener<"collaboration.whiteboardPresenceUpdated">) =>
    subscribe("collaboration.whiteboardPresenceUpdated", listener),
  onWhiteboardError: (listener: Listener<"collaboration.whiteboardError">) =>
    subscribe("collaboration.whiteboardError", listener),
};

const history = bridgeClient({
  missing: "Conversation history is unavailable in this build.",
  failure: "Conversation history request failed.",
  keeps: ["code"],
});
/**
 * The list payload gains an optional query here, so that one method can serve both listing and
 * searching.
 */
export type HistoryQuery = Payload<"history.list"> & { query?: string };
export const historyBridge = {
  // Trimming decides the channel. " tax " goes to history.search with the query "tax" and the
  // limit 50, while blanks alone go to history.list with no query at all. The query is taken out
  // of the filter first, so it can't slip into the list payload.
  findConversations({ query = "", limit = 50, ...filter }: HistoryQuery = {}) {
    const words = query.trim();
    return words
      ? history("history.search", { limit, ...filter, query: words })
      : history("history.list", { limit, ...filter });
  },
  // Takes the conversation out of its wrapper; a failed call throws and does not answer with an
  // empty value.
  get: async (id: string) => (await history("history.get", { id })).conversation,
  /** The same, but of a very long one the newest messages. If `fresh`, the account is asked for them first. */
  getNewest: async (id: string, fresh = false) =>
    (await history("history.get", { id, newest: true, ...(fresh && { fresh }) })).conversation,
  retract: (id: string) => history("history.retract", { id }),
  upload: () => history("history.upload"),
  onChanged: (listener: () => void) => subscribe("history.changed", listener),
  // The phrase is optional; when it is not given, the payload holds the source type alone.
  importHistory: (sourceType: SourceType, candidateRecoveryPhrase?: string) =>
    history("history.importHistory", { sourceType, candidateRecoveryPhrase }),
  exportHistory: (format: Payload<"history.exportHistory">["format"]) =>
    history("history.exportHistory", { format }),
  // Without a tool, {} is sent and nothing narrows the request to one tool, so an undefined tool
  // passed by mistake reaches further than a named one.
  retractAll: (tool?: string) => history("history.retractAll", { tool }),
};

/**
 * Keeps details besides the code, so a screen can use what the bridge tells about the failure.
 * Most clients drop both.
 */
const chat = bridgeClient({ failure: "Chat is unavailable in this build.", keeps: ["code", "details"] });
export const chatBridge = {
  send: (turn: Payload<"chat.send">) => chat("chat.send", turn),
  stop: (turnId: string) => chat("chat.stop", { turnId }),
  onAnswerWritten: (listener: Listener<"chat.answerWritten">) => subscribe("chat.answerWritten", listener),
};

/**
 * Only resolve uses this client. The other two calls of the commands namespace use the one below,
 * because to the user they are about shared settings.
 */
const commands = bridgeClient({
  failure: "Natural commands are unavailable in this build.",
  keeps: ["code"],
});
const sharedSettings = bridgeClient({
  missing: "Shared settings are unavailable in this build.",
  failure: "Shared settings are unavailable.",
  keeps: ["code"],
});
export const commandsBridge = {
  resolve: (request: Payload<"commands.resolve">) => commands("commands.resolve", request),
  state: () => sharedSettings("commands.state"),
  // The type leaves out confirmed, and it is always sent as true, so the caller must have settled
  // the matter with the user. A revision that is not whole, such as 2.5, is dropped, while 0 is
  // kept. An empty key and a false isForPrivateMode are dropped as well.
  execute: ({
    args,
    expectedRevision,
    idempotencyKey,
    isForPrivateMode,
  }: Omit<Payload<"commands.execute">, "confirmed">) =>
    sharedSettings("commands.execute", {
      args,
      confirmed: true,
      expectedRevision: Number.isInteger(expectedRevision) ? expectedRevision : undefined,
      idempotencyKey: idempotencyKey || undefined,
      isForPrivateMode: isForPrivateMode || undefined,
    }),
};

const artifacts = bridgeClient({ failure: "Artifact library is unavailable." });
type ArtifactReference = Payload<"artifacts.get">;
/**
 * Copies just the two fields, so a caller may pass a larger object, such as a listed artifact,
 * without its other fields reaching the bridge.
 */
const reference = ({ slug, version }: ArtifactReference) => ({ slug, version });
export const artifactsBridge = {
  // Called with nothing, it sends the kind "all", an empty query and the limit 100. ListEndNote
  // starts to show at the same number, so the two should change together.
  list: ({ kind = "all", query = "", limit = 100 }: Partial<Payload<"artifacts.list">> = {}) =>
    artifacts("artifacts.list", { kind, query, limit }),
  get: (artifact: ArtifactReference) => artifacts("artifacts.get", reference(artifact)),
  create: (fields: Payload<"artifacts.create">) => artifacts("artifacts.create", fields),
  update: (fields: Payload<"artifacts.update">) => artifacts("artifacts.update", fields),
  remove: (artifact: ArtifactReference) => artifacts("artifacts.remove", reference(artifact)),
  revoke: (artifact: ArtifactReference) => artifacts("artifacts.revoke", reference(artifact)),
  // Works by page instead of by limit, and pages count from 1.
  browseMarketplace: ({
    kind = "all",
    query = "",
    page = 1,
  }: Partial<Payload<"artifacts.browseMarketplace">> = {}) =>
    artifacts("artifacts.browseMarketplace", { kind, query, page }),
  install: (item: ArtifactReference) => artifacts("artifacts.install", reference(item)),
};

const models = bridgeClient({
  missing: "Model controls are unavailable in this build.",
  failure: "Model controls are unavailable.",
});
type ModelReference = Payload<"models.select">;
/**
 * Does for models what reference does for artifacts: it strips a larger object down to the fields
 * that identify it.
 */
const named = ({ vendor, modelId }: ModelReference) => ({ vendor, modelId });
export const modelsBridge = {
  list: () => models("models.list"),
  select: (model: ModelReference) => models("models.select", named(model)),
  selectAutomatic: () => models("models.selectAutomatic"),
  // Taking a model off the favorites uses this call too, with false, which is sent like any other
  // value.
  setFavorite: (model: ModelReference, favorite: boolean) =>
    models("models.setFavorite", { ...named(model), favorite }),
  // Sends the whole list in the order given, each model cut down to its two identifying fields.
  setFallbacks: (chosen: readonly ModelReference[]) =>
    models("models.setFallbacks", { models: chosen.map(named) }),
};

const privateMode = bridgeClient({ failure: "Private mode is unavailable.", keeps: ["code"] });
export const primaryStageBridge = {
  listProviders: () => privateMode("primaryStage.listProviders"),
  // Without a context the field is dropped and {} is sent.
  getProviderChoice: (contextId?: string) => privateMode("primaryStage.getProviderChoice", { contextId }),
  setProviderChoice: (choice: Payload<"primaryStage.setProviderChoice">) =>
    privateMode("primaryStage.setProviderChoice", choice),
  listRules: async () => (await privateMode("primaryStage.listRules")).rules,
  shapePrompt: (asked: Payload<"primaryStage.shapePrompt">) => privateMode("primaryStage.shapePrompt", asked),
  // The reply stays whole and gains a second name for its text: content "Yes" comes back as both
  // content and answer, so callers can read either.
  async dispatch(turn: Payload<"primaryStage.dispatch">) {
    const reply = await privateMode("primaryStage.dispatch", turn);
    return { ...reply, answer: reply.content };
  },
};

/**
 * The one sentence covers all routine calls, whether the method is missing or fails without a
 * message.
 */
const routines = bridgeClient({ failure: "Routine controls are unavailable." });
export const routinesBridge = {
  list: () => routines("routines.list"),
  get: (id: string) => routines("routines.get", { id }),
  // Sets the state outright and does not toggle it, so repeating the call asks for the same state
  // again.
  setEnabled: (id: string, enabled: boolean) => routines("routines.setEnabled", { id, enabled }),
  runNow: (id: string) => routines("routines.runNow", { id }),
  stop: (id: string) => routines("routines.stop", { id }),
  // Asks for ten entries unless the caller says otherwise.
  history: (id: string, limit = 10) => routines("routines.history", { id, limit }),
  // The text is passed on unparsed, so faults in it come back as a failed call. Reserved words
  // such as import, export and delete are allowed as property names.
  import: (yaml: string) => routines("routines.import", { yaml }),
  export: (id: string) => routines("routines.export", { id }),
  delete: (id: string) => routines("routines.delete", { id }),
};

const tesk = bridgeClient({ failure: "Tesk protocol controls are unavailable.", keeps: ["code", "details"] });
export const teskBridge = {
  listActions: (vendor?: string) => tesk("tesk.listActions", { vendor }),
  // The input is JSON text and not an object, hence the default "{}". A call that says nothing
  // about confirmation sends an explicit false, so confirming takes a deliberate true from the
  // caller.
  executeAction: ({
    actionName,
    vendor,
    inputJson = "{}",
    confirmed = false,
  }: Payload<"tesk.executeAction">) =>
    tesk("tesk.executeAction", { actionName, vendor, inputJson, confirmed }),
};

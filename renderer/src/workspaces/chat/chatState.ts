/** What the chat workbench knows, and what follows from it. */
import { writeCutLine } from "#common/chat/cutNotes.ts";
import { answersHere } from "#common/residency.ts";
import type { AccountStatus, Payload, Project, Result } from "../../lib/bridge/index.ts";
import type { DataPlane } from "../../planes/planes.ts";
import type { AnswerTrace } from "../../trace/answerTrace.ts";
import type { Typed } from "./draft.ts";
import type { CatalogModel } from "./models/catalog.ts";
import { type ChatStrategy, chatModeDefaults, isPrivatePlane, loadChatPrefs } from "./preferences.ts";
import { parseAiSlashCommand, type SettingsChange, type SharedSettings } from "./sharedSettings.ts";
import type { SpendLimits } from "./spending/api.ts";
import { type EstimateState, NO_ESTIMATE } from "./spending/estimate.ts";
import type { SpendGate } from "./spending/limits.ts";

export interface ThreadEntry {
  /** Of a question or an answer: the one that the history has too. */
  id: string;
  role: "user" | "assistant" | "divider";
  content: string;
  /** When it was written, in ISO 8601. */
  at?: string;
  /** The conversation of the history that it came from, and with which it leaves. */
  copiedFrom?: string;
  /** Where the turn took place that it belongs to. */
  plane?: DataPlane;
  /** The project that its conversation belonged to by then. Empty for none. */
  projectId?: string;
  /** The model on this computer with which its conversation of the history goes on, or that was asked here. */
  localModel?: string;
  /** Says why the answer is not whole. */
  brokenOff?: string;
  /** The question to an answer that broke off before any history had it. */
  unkeptQuestion?: string;
  /** The turn was not to be saved, and is gone with the thread. */
  isUnsaved?: boolean;
  /** Only an answer of a model has it. */
  meta?: AnswerTrace & {
    expectedHigh?: number | null;
    unsaved?: Result<"chat.send">["unsaved"] | undefined;
    /** The model that was to answer, and that its vendor no longer has. */
    retired?: string | undefined;
    /** The account's active persona, in which the model was to answer. */
    persona?: string | undefined;
    /** Several models were to answer so, and the account's service asked one. */
    wanted?: ChatStrategy | undefined;
    /** Several models were to answer, and no other one has added to this answer. */
    isLone?: boolean | undefined;
    /** It was to be reviewed, and nobody has done so. */
    isUnreviewed?: boolean;
  };
}

export type EntryDetails = Partial<Omit<ThreadEntry, "role" | "content">>;

export type VerifyLevel = NonNullable<Payload<"chat.send">["verifyLevel"]>;

export interface ChatState {
  sessionId: string;
  thread: readonly ThreadEntry[];
  strategy: ChatStrategy;
  contextPlane: DataPlane;
  contextEnabled: boolean;
  saveHistory: boolean;
  verifyLevel: VerifyLevel;
  activeModel: CatalogModel | null;
  estimateState: EstimateState;
  limits: SpendLimits | null;
  blockNotice: Extract<SpendGate, { action: "block" }> | null;
  /** A turn that waits for "Send anyway". */
  overLimit: { text: string; exceeded: string; reason?: string | undefined } | null;
  busy: boolean;
  /** The question that waits for its answer. */
  turn: { id: string; question: ThreadEntry } | null;
  /** What has been written of its answer. */
  written: string;
  /** Sent before that answer was complete and saved: it goes out then, if it still stands in the composer. */
  next: { text: string; plane: DataPlane } | null;
  error: string;
  /** What the turn that failed lacked; null when trying again may help, and "turn" when none was to be sent. */
  missing: "account" | "provider" | "connection" | "turn" | null;
  openingSignIn: boolean;
  account: AccountStatus | null;
  shared: SharedSettings | null;
  pendingChange: SettingsChange | null;
  preview: Result<"primaryStage.shapePrompt"> | null;
}

export const newSessionId = (): string =>
  typeof crypto.randomUUID === "function"
    ? crypto.randomUUID()
    : `desktop-${Date.now()}-${Math.random().toString(16).slice(2)}`;

export function initialChatState(): ChatState {
  const { mode, strategy } = loadChatPrefs();
  return {
    sessionId: newSessionId(),
    thread: [],
    strategy,
    ...chatModeDefaults(mode),
    verifyLevel: "basic",
    activeModel: null,
    estimateState: NO_ESTIMATE,
    limits: null,
    blockNotice: null,
    overLimit: null,
    busy: false,
    turn: null,
    written: "",
    next: null,
    error: "",
    missing: null,
    openingSignIn: false,
    account: null,
    shared: null,
    pendingChange: null,
    preview: null,
  };
}

/** Another mode would take the question to another place than it was sent to. */
export const isNext = ({ next, contextPlane }: ChatState, text: string): boolean =>
  next?.text === text.trim() && next.plane === contextPlane;

/** In private mode one model answers, whatever was chosen for the other modes. */
export const strategyInForce = ({ contextPlane, strategy }: ChatState): ChatStrategy =>
  isPrivatePlane(contextPlane) ? "single" : strategy;

/** What decides a private prompt besides its words, for the turn and for its previews alike. */
export const privateContext = (
  { contextEnabled }: ChatState,
  { keptModel }: Typed,
  project: Project | null | undefined,
) => ({
  contextEnabled,
  ...(keptModel && { localModel: keptModel }),
  ...(project !== undefined && { projectId: project?.id ?? "" }),
});

/** Before the first answer of the account, nobody is known. */
export const isAnonymous = ({ account }: Pick<ChatState, "account">): boolean =>
  account?.state !== "signed-in";

/** The entries up to the last question or answer: what follows them says only how the next question is asked. */
export const countAnswered = (thread: readonly ThreadEntry[]): number =>
  thread.findLastIndex(({ role }) => role !== "divider") + 1;

/** The answers that stand in this thread alone. */
export const countUnsaved = ({ thread, turn, written }: ChatState): number =>
  thread.filter(
    ({ role, isUnsaved, unkeptQuestion, meta }) =>
      role === "assistant" && (isUnsaved || unkeptQuestion || (meta?.unsaved && meta.unsaved !== "devices")),
  ).length + (turn?.question.isUnsaved && written.trim() ? 1 : 0);

/** The model on this computer that gave Smart's latest answer: it goes on until another is picked. */
export function findLocalModel(thread: readonly ThreadEntry[]): string | undefined {
  const answer = thread.findLast(
    ({ role, meta, copiedFrom, localModel, plane = "cloud" }) =>
      role === "assistant" && (localModel || ((meta || copiedFrom) && !isPrivatePlane(plane))),
  );
  return answer?.meta && answersHere(answer.meta.vendor) ? answer.meta.model : answer?.localModel;
}

/**
 * The model on this computer that goes on with the chat. Undefined once a vendor's was picked. Private mode's own one reads
 * what is typed there from the first question on.
 */
export function findReader(
  { thread, activeModel, contextPlane }: Pick<ChatState, "thread" | "activeModel" | "contextPlane">,
  { keptModel }: Typed,
): string | undefined {
  const answered = findLocalModel(thread);
  const isReadHere = answered || isPrivatePlane(contextPlane);
  if (keptModel || !isReadHere || !activeModel) return keptModel ?? answered;
  return answersHere(activeModel.vendor) ? activeModel.modelId : undefined;
}

/** The project of the open chat, as its last saved turn has left it. */
export const findHome = ({ thread }: Pick<ChatState, "thread">): string | undefined =>
  thread.findLast(({ projectId, isUnsaved }) => projectId !== undefined && !isUnsaved)?.projectId;

const MOST_MESSAGES = 100;

/**
 * As much of the thread as one turn can carry: the newest messages, each of them whole. Ahead of them stands the first
 * question with its answer, as "You are the game master" holds to the end. What was said in
 * private or for the session only goes nowhere else, and a command and what became of it are no conversation. A vendor
 * that has stopped an answer stops every later one too, as long as the question goes along. Who goes on in private has
 * picked that mode's vendor, but not for what a model on this computer was told.
 */
export function earlierMessages({
  thread,
  contextPlane: towards,
  activeModel,
}: Pick<ChatState, "thread" | "contextPlane" | "activeModel">): Payload<"chat.send">["messages"] {
  const isForVendor = isPrivatePlane(towards) && !(activeModel && answersHere(activeModel.vendor));
  const staysHere = isForVendor && findLocalModel(thread) !== undefined;
  const isCommand = (entry: ThreadEntry | undefined) =>
    entry?.role === "user" && parseAiSlashCommand(entry.content) !== null;
  const wasFiltered = (entry: ThreadEntry | undefined) =>
    entry?.role === "assistant" && entry.content.includes(writeCutLine("filtered"));
  const messages = thread.flatMap((entry, at) => {
    const { role, content, at: writtenAt, plane = "cloud", localModel } = entry;
    const wasAsked =
      role !== "divider" &&
      !isCommand(role === "user" ? entry : thread[at - 1]) &&
      !wasFiltered(role === "user" ? thread[at + 1] : entry);
    const mayGo = plane === towards ? !(staysHere && localModel) : plane === "cloud" && !staysHere;
    const said = { content, ...(writtenAt && { at: writtenAt }) };
    return !wasAsked || !content || !mayGo ? [] : { role, ...said };
  });
  return messages.length > MOST_MESSAGES
    ? [...messages.slice(0, 2), ...messages.slice(2 - MOST_MESSAGES)]
    : messages;
}

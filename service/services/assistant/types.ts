/** What a caller asks of the assistant, and what the steps of a turn hand to each other. */
import type { Persona } from "#common/api/personas.ts";
import type { Project } from "#common/api/projects.ts";
import type { CutReason } from "#common/chat/cutNotes.ts";
import type { OrchestrateResult, TraceStage } from "#common/chat/wire.ts";
import type { HeldPassage } from "#common/knownTricks.ts";
import type { AccountPreferences } from "#common/preferences.ts";
import type { ChatMode, VerifyLevel } from "#common/vocabulary.ts";
import type { AnsweredCall } from "#node/vendors/call.ts";
import type { AnswerSettings } from "#node/vendors/capabilities.ts";
import type { MediaFile, Message } from "#node/vendors/messages.ts";
import type { VendorConnection } from "#node/vendors/vendors.ts";
import type { NewCall } from "../ledger/calls.ts";

export interface Instruction {
  /** The line of the composer's token meter that counts it. */
  readonly kind: "persona" | "goals" | "family" | "primitives" | "other";
  readonly text: string;
  /** The guideline or playbook that it comes from. */
  readonly artifactName?: string;
  /** The finished answer is rewritten to follow it. */
  readonly rewrites?: boolean;
}

/** Every field may be left out or undefined. */
type Optional<Fields> = { readonly [Name in keyof Fields]?: Fields[Name] | undefined };

export type PrivacyMode = "smart" | "private" | "incognito";

/** The kinds of saved context that a turn can be given. Private and incognito turns read no memory. */
const IS_MEMORY = {
  profile: false,
  project: false,
  guidelines: false,
  goals: false,
  memory: true,
  history: true,
  team: true,
} as const;
export type ContextLayer = keyof typeof IS_MEMORY;
export const CONTEXT_LAYERS = Object.keys(IS_MEMORY) as ContextLayer[];
export const MEMORY_LAYERS = CONTEXT_LAYERS.filter((layer) => IS_MEMORY[layer]);

/** The purpose of a turn that this service only prepares: another program hands it to a model. */
export const ASKED_ELSEWHERE = "program";

export interface TextFile {
  readonly name: string;
  readonly text: string;
  /** Sent along again with a later question: what may be kept of it has been. */
  readonly isEarlier?: boolean | undefined;
  /** Of a PDF, which says more than its text. Without a text, only the name is kept of any file: see `isLost`. */
  readonly isExtract?: boolean;
}

export type RetrievalOptions = Optional<{
  /** "smart" when left out; also "recent", "manual", "minimal", "aggressive" and "full". */
  strategy: string;
  pinnedSourceIds: readonly string[];
  excludedSourceIds: readonly string[];
  /** The memories that this conversation was given before. They go along as they are now. */
  usedMemoryIds: readonly string[];
  /** All earlier messages are sent, however many they are. */
  keepsAllMessages: boolean;
}>;

export type RoutingOptions = Optional<{
  /** Pins or vendors to try first, in this order. */
  preferred: readonly string[];
  blockedVendors: readonly string[];
  /** Bare model ids. */
  blockedModels: readonly string[];
  /** "cheap" takes the cheapest model whatever the account prefers; "careful" the strongest, where it prefers none. */
  quality: "cheap" | "careful";
  webSearch: boolean;
}>;

export type StyleOptions = Optional<{
  tone: string;
  length: string;
  /** The ids of the quick toggles that are on. */
  toggles: readonly string[];
}>;

export interface BookedCall extends AnsweredCall {
  readonly role: string;
  readonly keySource: NewCall["keySource"];
  /** Of a team's key. */
  readonly keyTeamId?: string | undefined;
  /** Of a call that failed; "ABORTED" for one that was stopped. */
  readonly errorCode?: string;
}

export interface TurnRequest
  extends Optional<{
    /** The caller's own instructions to the model. */
    instructions: string;
    /** What the model should know. It is marked as material, so that it is not taken for instructions. */
    material: string;
    messages: readonly Message[];
    /** When the questions among them were asked, as far as the caller knows; else not a number. */
    askedAt: readonly number[];
    /** What the caller has already held back of texts from outside, for the trace and the books. */
    heldBack: readonly HeldPassage[];
    textFiles: readonly TextFile[];
    mediaFiles: readonly MediaFile[];
    /** How many the questions before this one had. Those that `mediaFiles` lacks are gone. */
    earlierPictures: number;
    /** Of a program's request as a whole, whose files stand in `mediaFiles` without their contents. */
    requestLength: number;
    /** None when left out: the model then knows nothing about the account. */
    layers: readonly ContextLayer[];
    /** Stands in for the account's saved profile. */
    profile: string;
    /** Stand in for the saved instructions, by the ids of `listForDevice`. */
    redactedInstructions: Readonly<Record<string, string>>;
    retrieval: RetrievalOptions;
    style: StyleOptions;

    /** "single" when left out. */
    mode: ChatMode;
    /** "vendor:model", a vendor alone, or a model's name. A picked model gets no fallbacks. */
    pin: string;
    /** Nobody has picked the pinned model, so another one answers what it cannot read, or while its vendor is down. */
    isDefaultPin: boolean;
    /** The pinned model is the one of the user's settings, and was not picked for this conversation. */
    isStandingPin: boolean;
    routing: RoutingOptions;
    /** Bare ids of models that their vendor has refused for this very request because of their names. */
    refusedModels: readonly string[];
    /** Who could not answer this very request. Unlike a blocked vendor, that is no matter of rules. */
    refusedVendors: readonly string[];
    /** The vendor shall answer with vectors, which only the pinned model can make. */
    wantsVectors: boolean;
    /** Only the question's length is asked for, which costs nothing. */
    isOnlyCounted: boolean;
    /** How many answers a program wants at once; one if left out. */
    answerCount: number;
    settings: AnswerSettings;
    verifyLevel: VerifyLevel;
    /** The keys that came with the request; left out, the remembered ones count. */
    keys: readonly VendorConnection[];
    /** Only such a key may pay. Work that began on the user's own neither goes on at a team's cost nor in its sight. */
    paidBy: NewCall["keySource"];

    privacyMode: PrivacyMode;
    /** "as-written" spares the prompt and its own files, outside private mode; "always" redacts even when that is off. */
    redaction: "as-written" | "always";
    /** What the device has replaced in the prompt and a rule may block. No model is told it. */
    hiddenWords: readonly string[];
    /**
     * The contact details behind the device's own placeholders. What is added to the question is found by them, and names
     * them alike: no model could tell that "[EMAIL_001]" is the customer of a table.
     */
    standIns: Readonly<Record<string, string>>;
    /** False skips the account's own policies. */
    appliesPolicies: boolean;
    /** The prompt is the service's own wording: nothing in it is hidden, and no rule looks at it. */
    hasFixedPrompt: boolean;
    /** Only its model and cost are asked for. What its user may never send is no match that a rule reports. */
    isOnlyPlanned: boolean;

    /** A turn that is expected to cost more is refused. */
    maxCostUsd: number;
    /** Those of an earlier run of this very request, whose answer never reached its page. They count with this one. */
    lostCalls: readonly BookedCall[];
    /** The user has agreed to go over the limit for one message. */
    isCostConfirmed: boolean;

    /** The caller has checked that the account may act in this team. A team's project brings its team. */
    teamId: string;
    projectId: string;
    /** The client knows that a model on this computer has answered the conversation last. */
    isAnsweredHere: boolean;
    /** How many messages of the conversation stand before this turn. */
    turnIndex: number;
    /** Of whoever reads the answer. Left out, the one of the account's profile, which most leave empty. */
    timeZone: string;
    /** Groups the calls of several turns in the ledger, such as those of one agent run. */
    runId: string;
    workItemId: string;
    /** Left out, the active persona answers a turn that has the layer "profile". */
    personaId: string;
    remembersFiles: boolean;
    /** The user wants the files themselves kept for a while. */
    keepsOriginals: boolean;
    /** The name of another program that asks. It uploads no conversation. */
    program: string;
    /** Kept out of the history, so the activity log gets no preview of it. */
    isUnsaved: boolean;
    /** Aborting it ends the vendor's request. */
    signal: AbortSignal;
    timeoutMs: number;
  }> {
  /** Whose settings hold and whose budget pays. */
  readonly accountId: string;
  /** What asks, for the ledger: "chat", "research", "agent", "routine", "room", "help" and the like. */
  readonly purpose: string;
  readonly prompt: string;
  /**
   * The conversation from which any of the request's text comes: it decides who may get it, see `audience.ts`. Undefined
   * where nothing does.
   */
  readonly conversationId: string | undefined;
}

/** Who may get a turn, see `audience.ts`. */
export interface Audience {
  /** No vendor gets it. */
  readonly staysHere: boolean;
  /** The user has not said so for this turn, and may be asked whether it may leave. */
  readonly mayBeAsked?: true;
}

/** A request with its defaults filled in and the account's settings loaded. */
export interface Turn extends TurnRequest, Audience {
  readonly id: string;
  readonly mode: ChatMode;
  readonly privacyMode: PrivacyMode;
  readonly layers: readonly ContextLayer[];
  readonly preferences: Partial<AccountPreferences>;
  readonly project: Project | undefined;
  /** The history had the conversation when the turn began. */
  readonly isStored: boolean;
  /** A team requires this turn to be saved. */
  readonly mustBeSaved: boolean;
  /** Why answers can't be longer, where a team has decided that. */
  readonly lengthLimit: string | undefined;
  /** The teams whose memory the model gets. */
  readonly memoryTeamIds: readonly string[];
  /** Undefined for the built-in one, which adds nothing. */
  readonly persona: Persona | undefined;
}

/** What a step says about itself in the trace. Its status is "done" unless it names another. */
export interface StepResult {
  readonly trace: Omit<TraceStage, "stage">;
}

export interface TurnListener {
  /** Gets the answer piece by piece. The finished text can differ from the pieces, and holds over them. */
  readonly onText?: (piece: string) => void;
}

export interface TurnResult {
  /** Show `withCutNote(result)` where nothing else says that an answer is cut. */
  readonly text: string;
  readonly cut: CutReason | undefined;
  readonly vendor: string;
  readonly modelId: string;
  /** Of all calls together, failed ones included. */
  readonly usage: Pick<AnsweredCall, "inputTokens" | "outputTokens" | "costUsd" | "latencyMs">;
  /** Everything that the chat shows of an answer. */
  readonly reply: OrchestrateResult;
}

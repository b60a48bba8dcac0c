/** What is stored of a memory with each revision, and what a deletion leaves of it. */
import type { FactTrace, MemoryEvidence, MemoryKind, MemoryStatus, NamedThing } from "#common/memory.ts";
import type { Scope } from "./scopes.ts";

/** All that a memory says, and all that tells of it. A field that can hold a word of the user belongs here. */
export interface MemoryWords {
  readonly summary: string;
  readonly body: unknown;
  readonly topics: readonly string[];
  readonly names: readonly NamedThing[];
  readonly sources: readonly MemoryEvidence[];
  readonly profileField: string | null;
}

/** Everything about a memory that a revision can change. */
export interface MemoryState {
  readonly scope: Pick<Scope, "type" | "id" | "projectId">;
  readonly words: MemoryWords;
  /** When the user said what it says now; of an imported chat, that is long before it was learned. */
  readonly saidAt: number;
  readonly sensitive: boolean;
  readonly sourceTool: string;
  readonly authority: string;
  readonly trust: number;
  readonly status: MemoryStatus;
  readonly pinned: boolean;
  readonly deleted: boolean;
  readonly expiresAt: number | null;
  /** Of what was drawn from a conversation. What the user typed as a memory is certain, and of no known kind. */
  readonly confidence?: number;
  readonly kind?: MemoryKind;
  /** Of a deleted memory: by this, no earlier conversation brings it back. */
  readonly remains?: Remains;
}

export interface Remains {
  /** Keyed hashes of each wording that it had, with the scope where it had that, unless that is its last one. */
  readonly traces: readonly (FactTrace & { readonly scopeId?: string })[];
  /** The conversations that it was learned from. */
  readonly saidIn: readonly string[];
}

export const NO_WORDS: MemoryWords = {
  summary: "",
  body: "",
  topics: [],
  names: [],
  sources: [],
  profileField: null,
};

const withoutQuotes = (state: MemoryState, isLeftOut: (source: MemoryEvidence) => boolean): MemoryState => ({
  ...state,
  words: {
    ...state.words,
    sources: state.words.sources.map((source) => {
      const { evidence_json, ...rest } = source;
      return evidence_json === undefined || isLeftOut(source) ? rest : source;
    }),
  },
});

/** Without the words of a conversation that was deleted. That it was a source stays known. */
export const forgetQuotes = (state: MemoryState, conversationId: string): MemoryState =>
  withoutQuotes(state, ({ source_id }) => source_id === conversationId);

/** For a memory that a team reads: its members' conversations are their own. */
export const keepChatsPrivate = (state: MemoryState): MemoryState =>
  withoutQuotes(state, ({ source_type }) => source_type === "conversation");

/** Names every field that outlasts a deletion; a new one is lost with it until it is named here. */
export const eraseWords = (
  { scope, saidAt, sensitive, sourceTool, authority, trust, expiresAt }: MemoryState,
  remains: Remains,
): MemoryState => ({
  ...{ scope, saidAt, sensitive, sourceTool, authority, trust, expiresAt, remains },
  words: NO_WORDS,
  status: "tombstoned",
  pinned: false,
  deleted: true,
});

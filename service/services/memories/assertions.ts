/** The one way into memory: what the user asserts, captures or shares, and what `learning/` finds in conversations. */
import type { AssertionOutcome } from "#common/api/memory.ts";
import {
  editableText,
  type MemoryEvidence,
  type MemoryKind,
  memoryBodyText,
  type NamedThing,
} from "#common/memory.ts";
import { isSaidOfOneself } from "#node/recall/answerWishes.ts";
import { ANSWER_STYLE } from "#node/recall/topics.ts";
import type { ServiceContext } from "../../context.ts";
import { refuse } from "../../errors.ts";
import { callingProgram } from "../auth/callingProgram.ts";
import { mergeSaved } from "../mergeSaved.ts";
import { createMemories } from "./memories.ts";
import { type MemoryState, NO_WORDS } from "./memoryState.ts";
import { mayBeOrder } from "./orders.ts";
import { isValueOf } from "./profileSchemas.ts";
import { createMemoryReviews, MAY_BE_QUOTED, reword } from "./reviews.ts";
import { createMemoryScopes, givenToTeam } from "./scopes.ts";
import { createMemorySearch } from "./search.ts";
import { createMemoryStore } from "./store.ts";
import { createWording } from "./wording.ts";

/** What the user states counts for more than what was only clipped from somewhere. */
const ORIGINS = {
  assertion: { authority: "user_assertion", trust: 1 },
  program: { authority: "program", trust: 0.6 },
  capture: { authority: "user_capture", trust: 0.8 },
  share: { authority: "shared_content", trust: 0.6 },
  conversation: { authority: "user_statement", trust: 0.9 },
};

/** What a model has found in the user's own words. */
export interface Finding {
  /** The words themselves. */
  readonly quote: string;
  readonly confidence: number;
  readonly kind: MemoryKind;
  readonly names: readonly NamedThing[];
  readonly topics: readonly string[];
  /** Why the user has to decide, beyond sensitive and guarded topics. */
  readonly doubt?: string | undefined;
}

export interface Assertion {
  readonly content: unknown;
  readonly origin?: keyof typeof ORIGINS;
  readonly tool?: string;
  /** From an export, which somebody else can have written: it states facts, and orders wait for the user. */
  readonly isFromFile?: boolean;
  /** Of the memory, where it must be known again. */
  readonly newId?: string;
  /** What it was taken from. Words that the user typed have no such source. */
  readonly sourceId?: string;
  readonly title?: string;
  /** The account's own, unless another is named. */
  readonly scope?: { readonly type: string; readonly id: string };
  /** The memory that this corrects. */
  readonly targetId?: string | undefined;
  /** What stood there when the user began to write; another correction since then is not written over. */
  readonly base?: Record<string, unknown> | undefined;
  readonly profileField?: string | undefined;
  readonly declaredSensitive?: boolean;
  readonly consent?: boolean | undefined;
  /** Now, unless it was said earlier, as in an imported chat. */
  readonly saidAt?: number | undefined;
  /** When a newer statement took its place. It is kept as past, and refused where the user would have to decide on it. */
  readonly heldUntil?: number | undefined;
  /** Why the user has to decide, beyond sensitive and guarded topics. */
  readonly doubt?: string | undefined;
  readonly finding?: Finding;
}

const QUOTE_LENGTH = 500;

export function createAssertions({ db, now, use }: ServiceContext) {
  const [store, search, scopes] = [use(createMemoryStore), use(createMemorySearch), use(createMemoryScopes)];
  const [memories, reviews, prepareWording] = [
    use(createMemories),
    use(createMemoryReviews),
    use(createWording),
  ];

  function remember(accountId: string, assertion: Assertion): AssertionOutcome {
    const { scope: named = { type: "individual", id: accountId }, saidAt = now(), finding } = assertion;
    const caller = callingProgram();
    // What an API key sends was not typed by the user, whichever endpoint takes it.
    const origin = caller !== undefined && !finding ? "program" : (assertion.origin ?? "assertion");
    const scope = scopes.admit(accountId, named.type, named.id, "write");
    // A profile field has one value, so setting it again corrects it.
    const targetId =
      assertion.targetId ??
      (assertion.profileField && search.findProfileFields(scope).get(assertion.profileField)?.id);
    const target = targetId ? memories.requireChangeable(accountId, targetId) : undefined;
    if (target && assertion.base)
      mergeSaved(
        { content: editableText(store.stateOf(target).words.body) },
        { content: editableText(assertion.content), base: assertion.base },
      );
    const present = target && store.stateOf(target);
    const field = present?.words.profileField ?? null;
    // "Our budget is 300 now" takes the place of the field's 250 as a plain memory.
    const isPlain = present && field && finding && !isValueOf(present.scope.type, field, assertion.content);
    const before: MemoryState = present
      ? { ...present, words: { ...present.words, profileField: isPlain ? null : field } }
      : {
          ...ORIGINS[origin],
          scope,
          words: { ...NO_WORDS, profileField: assertion.profileField ?? null },
          saidAt,
          sensitive: false,
          sourceTool: assertion.tool ?? caller ?? "web",
          status: "active",
          pinned: false,
          deleted: false,
          expiresAt: null,
        };

    const { wording, reviewReason = finding?.doubt ?? assertion.doubt } = prepareWording(accountId, {
      ...assertion,
      topics: finding?.topics,
      scopeType: before.scope.type,
      profileField: before.words.profileField,
    });
    // A wish about answers steers every one of them. What led to it may have been a page or a file: a program reads them,
    // an order in a chat can be pasted, and a page chooses the text that its button shares.
    const isWish = wording.topics.includes(ANSWER_STYLE);
    const isOrder =
      origin === "share" || (origin === "conversation" && !isSaidOfOneself(memoryBodyText(wording.body)));
    const isForeign = origin === "program" || assertion.isFromFile;
    const isForeignOrder = isForeign && (isWish || mayBeOrder(memoryBodyText(wording.body)));
    const foreignReason = assertion.isFromFile ? "wish_from_file" : "wish_from_program";
    const reason =
      reviewReason ?? (isForeignOrder ? foreignReason : isWish && isOrder ? MAY_BE_QUOTED : undefined);
    const evidence: MemoryEvidence = {
      source_type: origin,
      ...(assertion.sourceId && { source_id: assertion.sourceId }),
      authority: ORIGINS[origin].authority,
      relation: target ? "refinement" : "new",
      evidence_json: (finding?.quote ?? memoryBodyText(wording.body)).slice(0, QUOTE_LENGTH).toWellFormed(),
    };
    const reworded = reword(before, wording, [evidence], saidAt);
    const proposed = {
      ...reworded,
      ...(finding && {
        words: { ...reworded.words, names: finding.names },
        authority: ORIGINS[origin].authority,
        trust: ORIGINS[origin].trust,
        sourceTool: assertion.tool ?? before.sourceTool,
        confidence: finding.confidence,
        kind: finding.kind,
      }),
    };
    const { newId } = assertion;
    const change = { accountId, newId, action: target ? "correction" : origin, rationale: "" };

    if (assertion.heldUntil !== undefined) {
      if (reason) throw refuse(409, "not_current", "What no longer holds is not worth a decision.");
      const past = { status: "expired", expiresAt: assertion.heldUntil } as const;
      const expiry = { accountId, action: "expire", rationale: "A newer statement took its place" };
      return { action: "created", memory_id: store.revise(store.insert(proposed, change), past, expiry).id };
    }
    if (reason) {
      const memoryId = target?.id ?? store.insert({ ...proposed, status: "pending_review" }, change).id;
      reviews.queue(accountId, reason, {
        memoryId,
        isCorrection: target !== undefined,
        proposed,
        evidence,
      });
      return { action: "review", memory_id: memoryId };
    }
    if (!target) return { action: "created", memory_id: store.insert(proposed, change).id };
    // Whoever corrects it names where they know it: on a page that was opened before the move, or from a file.
    if (target.scope_id !== scope.id && scopes.isShared(before.scope)) throw givenToTeam();
    store.revise(target, proposed, change);
    reviews.settleOlder(target.id, saidAt);
    return { action: "corrected", memory_id: target.id };
  }

  return {
    remember: (accountId: string, assertion: Assertion): AssertionOutcome =>
      db.transaction(remember)(accountId, assertion),
  };
}

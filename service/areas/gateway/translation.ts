/** A vendor's answer on its way into another form: read in pieces, with what was hidden put back, and checked by rules. */
import type { createStreamRevealer } from "#common/redaction/pseudonyms.ts";
import { refuse } from "../../errors.ts";
import { type TurnPolicies, WITHHELD } from "../../services/assistant/rules/policies.ts";
import type { Screen } from "../../services/assistant/steps/policyPre.ts";
import { collect, type Piece } from "./dialects/dialect.ts";
import { createAnswerRevealer, type Expected, PLAIN_TEXT } from "./texts.ts";
import { createArgumentsRevealer } from "./toolCalls.ts";

type Pieces = AsyncIterable<Piece> | Iterable<Piece>;

/** What vendors are not asked for, or can't keep to: an answer ends before a stop word, and at its longest length. */
export async function* endInTime(
  pieces: Pieces,
  { stop, mostCharacters }: { readonly stop: readonly string[]; readonly mostCharacters: number },
): AsyncGenerator<Piece> {
  // The end of a text may be the beginning of a stop word.
  const heldLength = Math.max(...stop.map((word) => word.length), 1) - 1;
  let [held, room] = ["", mostCharacters];
  const release = (text: string): Piece[] => (text ? [{ kind: "text", text }] : []);
  for await (const piece of pieces) {
    if (piece.kind !== "text") {
      yield* release(held);
      held = "";
      yield piece;
      continue;
    }
    held += piece.text;
    const found = stop.map((word) => held.indexOf(word)).filter((place) => place !== -1);
    const end = Math.min(room, ...found);
    if (end < held.length) {
      yield* release(held.slice(0, end));
      return yield { kind: "stop", reason: found.length > 0 && end < room ? "complete" : "length" };
    }
    const ready = Math.max(held.length - heldLength, 0);
    yield* release(held.slice(0, ready));
    room -= ready;
    held = held.slice(ready);
  }
  yield* release(held);
}

/** Follows a JSON object that comes in pieces. To parse it anew after each would take long for a large one. */
function createObjectWatch() {
  let [depth, isInText, isEscaped, last] = [0, false, false, ""];
  return {
    push(piece: string): void {
      for (const sign of piece) {
        if (isEscaped) isEscaped = false;
        else if (sign === "\\") isEscaped = true;
        else if (sign === '"') isInText = !isInText;
        else if (!isInText && sign === "{") depth++;
        else if (!isInText && sign === "}") depth--;
        last = sign;
      }
    },
    isWhole: () => depth === 0 && last === "}",
  };
}

type CallPiece = Extract<Piece, { kind: "call" }>;

interface OpenCall {
  readonly piece: CallPiece;
  readonly input: ReturnType<typeof createStreamRevealer>;
  readonly object: ReturnType<typeof createObjectWatch>;
  received: string;
}

/**
 * Some vendors write several calls at a time, and count them in different ways. Programs read one after the other, with the
 * numbers 0, 1, 2 …, so a call waits until the arguments of the one before it are whole.
 */
function createCallOrder(reveal: Screen["reveal"], { schemas }: Expected, release: (piece: Piece) => void) {
  const byIndex = new Map<number, OpenCall>();
  /** The first one is being read. */
  const open: OpenCall[] = [];
  let count = 0;

  function start({ piece, input, received }: OpenCall): void {
    release(piece);
    input.push(received);
  }
  /** For a tool without arguments some vendors write none, and programs read an empty text as broken JSON. */
  function finish({ input, received }: OpenCall): void {
    if (received === "") input.push("{}");
    input.flush();
  }
  function proceed(isEnd = false): void {
    while (open[0] && (isEnd || (open.length > 1 && open[0].object.isWhole()))) {
      finish(open[0]);
      open.shift();
      if (open[0]) start(open[0]);
    }
  }

  return {
    begin(piece: CallPiece): void {
      // Some repeat its name with each of its pieces, and not all of them its id.
      const last = byIndex.get(piece.index);
      if (last?.piece.id === piece.id || (last?.piece.name === piece.name && !last.object.isWhole())) return;
      const index = count++;
      const input = createArgumentsRevealer(reveal, schemas.get(piece.name), (text) =>
        release({ kind: "input", index, text }),
      );
      const call = { piece: { ...piece, index }, input, object: createObjectWatch(), received: "" };
      byIndex.set(piece.index, call);
      open.push(call);
      if (open[0] === call) start(call);
      proceed();
    },
    add({ index, text }: Extract<Piece, { kind: "input" }>): void {
      const call = byIndex.get(index);
      if (!call) return;
      call.received += text;
      call.object.push(text);
      if (open[0] === call) call.input.push(text);
      proceed();
    },
    end: () => proceed(true),
  };
}

export async function* revealPieces(
  pieces: Pieces,
  reveal: Screen["reveal"],
  expected = PLAIN_TEXT,
): AsyncGenerator<Piece> {
  let released: Piece[] = [];
  const release = (piece: Piece) => void released.push(piece);
  const words = createAnswerRevealer(reveal, expected, (text) => release({ kind: "text", text }));
  const calls = createCallOrder(reveal, expected, release);
  for await (const piece of pieces) {
    if (piece.kind === "text") calls.end();
    else words.flush();
    if (piece.kind === "text") words.push(piece.text);
    else if (piece.kind === "call") calls.begin(piece);
    else if (piece.kind === "input") calls.add(piece);
    else {
      calls.end();
      release(piece);
    }
    yield* released;
    released = [];
  }
  words.flush();
  calls.end();
  yield* released;
}

/** A whole answer with the account's rules applied; undefined where they change nothing. A blocked one is refused. */
export async function checkAnswer(
  pieces: readonly Piece[],
  policies: TurnPolicies,
): Promise<Piece[] | undefined> {
  const { text: written, calls, reason } = collect(pieces);
  const { text, isBlocked, redirects } = await policies.runSearches(() => policies.checkAnswer(written));
  if (isBlocked) throw refuse(403, "policy_blocked", text);
  if (text === written && redirects.length === 0) return undefined;
  return [
    { kind: "text", text: redirects.length > 0 ? WITHHELD : text },
    ...calls.flatMap(({ id, name, input }, index): Piece[] => [
      { kind: "call", index, id, name },
      { kind: "input", index, text: input },
    ]),
    { kind: "stop", reason },
  ];
}

/** What a rule may still change is not sent before that is decided. A match that blocks ends the answer with a refusal. */
export async function* checkPieces(
  pieces: Pieces,
  policies: TurnPolicies,
  isStream: boolean,
): AsyncGenerator<Piece> {
  if (!policies.mayChangeAnswer) return yield* pieces;
  if (!isStream || policies.mayReplaceAnswer) {
    const all = await collectPieces(pieces);
    return yield* (await checkAnswer(all, policies)) ?? all;
  }
  const all: Piece[] = [];
  let released: Piece[] = [];
  let isBlocked = false;
  const held = policies.holdStream(
    (text) => released.push({ kind: "text", text }),
    () => {
      isBlocked = true;
    },
  );
  for await (const piece of pieces) {
    all.push(piece);
    if (piece.kind === "text") await held.push(piece.text);
    else await held.flush();
    if (piece.kind !== "text" && !isBlocked) released.push(piece);
    yield* released;
    released = [];
    if (isBlocked) break;
  }
  await held.flush();
  yield* released;
  await checkAnswer(all, policies);
}

export async function collectPieces(pieces: Pieces): Promise<Piece[]> {
  const all: Piece[] = [];
  for await (const piece of pieces) all.push(piece);
  return all;
}

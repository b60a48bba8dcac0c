/** A vendor's answer on its way into another form: read in pieces, with what was hidden put back, and checked by rules. */
import type { createStreamRevealer } from "#common/redaction/pseudonyms.ts";
import { refuse } from "../../errors.ts";
import type { TurnPolicies } from "../../services/assistant/rules/policies.ts";
import type { Screen } from "../../services/assistant/steps/policyPre.ts";
import { collect, type Piece } from "./dialects/dialect.ts";
import { createAnswerRevealer, PLAIN_TEXT } from "./texts.ts";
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

/** Calls get the numbers 0, 1, 2 …: vendors count them in different ways. */
export async function* revealPieces(
  pieces: Pieces,
  reveal: Screen["reveal"],
  expected = PLAIN_TEXT,
): AsyncGenerator<Piece> {
  const numbers = new Map<number, number>();
  const numberOf = (index: number) => {
    const number = numbers.get(index) ?? numbers.size;
    numbers.set(index, number);
    return number;
  };
  let released: Piece[] = [];
  const text = createAnswerRevealer(reveal, expected, (piece) =>
    released.push({ kind: "text", text: piece }),
  );
  /** Some vendors write several calls at a time. */
  const inputs = new Map<number, ReturnType<typeof createStreamRevealer>>();
  const openInput = (index: number, tool: string) =>
    createArgumentsRevealer(reveal, expected.schemas.get(tool), (piece) =>
      released.push({ kind: "input", index, text: piece }),
    );
  for await (const piece of pieces) {
    if (piece.kind !== "text") text.flush();
    if (piece.kind === "text") text.push(piece.text);
    else if (piece.kind === "stop") {
      for (const input of inputs.values()) input.flush();
      released.push(piece);
    } else {
      const index = numberOf(piece.index);
      for (const [other, input] of inputs) if (other !== index) input.flush();
      if (piece.kind === "input") inputs.get(index)?.push(piece.text);
      else {
        inputs.set(index, openInput(index, piece.name));
        released.push({ ...piece, index });
      }
    }
    yield* released;
    released = [];
  }
  text.flush();
  for (const input of inputs.values()) input.flush();
  yield* released;
}

export const WITHHELD = "One of your rules keeps this answer back.";

/** A whole answer with the account's rules applied; undefined where they change nothing. A blocked one is refused. */
export function checkAnswer(pieces: readonly Piece[], policies: TurnPolicies): Piece[] | undefined {
  const { text: written, calls, reason } = collect(pieces);
  const { text, isBlocked, redirects } = policies.checkAnswer(written);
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
    return yield* checkAnswer(all, policies) ?? all;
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
    if (piece.kind === "text") held.push(piece.text);
    else held.flush();
    if (piece.kind !== "text" && !isBlocked) released.push(piece);
    yield* released;
    released = [];
    if (isBlocked) break;
  }
  held.flush();
  yield* released;
  checkAnswer(all, policies);
}

export async function collectPieces(pieces: Pieces): Promise<Piece[]> {
  const all: Piece[] = [];
  for await (const piece of pieces) all.push(piece);
  return all;
}

/** A vendor's answer on its way into another form: read in pieces, with what was hidden put back, and checked by rules. */
import { createStreamRevealer } from "#common/redaction/pseudonyms.ts";
import { refuse } from "../../errors.ts";
import type { TurnPolicies } from "../../services/assistant/rules/policies.ts";
import type { Screen } from "../../services/assistant/steps/policyPre.ts";
import { collect, type Piece } from "./dialects/dialect.ts";
import { revealInJson } from "./texts.ts";

type Pieces = AsyncIterable<Piece> | Iterable<Piece>;

/** Calls get the numbers 0, 1, 2 …: vendors count them in different ways. */
export async function* revealPieces(pieces: Pieces, reveal: Screen["reveal"]): AsyncGenerator<Piece> {
  const numbers = new Map<number, number>();
  const numberOf = (index: number) => {
    const number = numbers.get(index) ?? numbers.size;
    numbers.set(index, number);
    return number;
  };
  let released: Piece[] = [];
  const [text, input] = [
    createStreamRevealer(reveal, (piece) => released.push({ kind: "text", text: piece })),
    createStreamRevealer(
      (piece) => revealInJson(piece, reveal),
      (piece) => released.push({ kind: "input", index: current, text: piece }),
    ),
  ];
  let current = 0;
  for await (const piece of pieces) {
    if (piece.kind !== "text") text.flush();
    if (piece.kind !== "input" || numberOf(piece.index) !== current) input.flush();
    if (piece.kind === "text") text.push(piece.text);
    else if (piece.kind === "stop") released.push(piece);
    else {
      current = numberOf(piece.index);
      if (piece.kind === "input") input.push(piece.text);
      else released.push({ ...piece, index: current });
    }
    yield* released;
    released = [];
  }
  text.flush();
  input.flush();
  yield* released;
}

const WITHHELD = "One of your rules keeps this answer back.";

/** What a rule may still change is not sent piece by piece. */
export async function* checkPieces(pieces: Pieces, policies: TurnPolicies): AsyncGenerator<Piece> {
  if (!policies.mayChangeAnswer) return yield* pieces;
  const all: Piece[] = [];
  for await (const piece of pieces) all.push(piece);
  const { text: written, calls, reason } = collect(all);
  const { text, isBlocked, redirects } = policies.checkAnswer(written);
  if (isBlocked) throw refuse(403, "policy_blocked", text);
  if (redirects.length > 0) yield { kind: "text", text: WITHHELD };
  else if (text) yield { kind: "text", text };
  for (const [index, { id, name, input }] of calls.entries()) {
    yield { kind: "call", index, id, name };
    yield { kind: "input", index, text: input };
  }
  yield { kind: "stop", reason };
}

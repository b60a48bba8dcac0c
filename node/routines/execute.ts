/** One run of a routine: reads its inputs and asks the model. The host hands in the model and the actions. */

import type { HeldPassage } from "#common/knownTricks.ts";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { pluralize } from "#common/text.ts";
import { isCodedError, messageOf } from "../errors.ts";
import { fitAnswer } from "../vendors/stopReasons.ts";
import type { RoutineDocument } from "./document.ts";
import { type InputReader, readInput } from "./inputs.ts";
import type { AnsweredHere } from "./store.ts";

const OUTPUT_MAX = 40_000;
const INPUT_MAX = 20_000;
/** A model that is not told takes the cheapest offer of a list's beginning for the cheapest of all. */
const CUT_MARK = "\n[This text is longer. Only its beginning stands here.]";

export interface RoutineHost<Answer extends { readonly content: string }>
  extends Pick<InputReader, "findAction" | "admitPage"> {
  askModel(question: {
    prompt: string;
    context: string;
    /** Known tricks in the inputs, which the context leaves out. */
    heldBack: readonly HeldPassage[];
    /** Only a model on this computer may answer. */
    answeredHere?: AnsweredHere | undefined;
    signal: AbortSignal;
  }): Promise<Answer>;
  log(message: string): void;
}

export type RoutineOutcome<Answer> =
  | { readonly status: "success"; readonly output: string; readonly answer: Answer }
  | { readonly status: "error"; readonly errorMessage: string };

type Patience = <T>(ask: () => Promise<T>, signal: AbortSignal) => Promise<T>;

/** Throws only when the signal has ended the run. `patiently` may ask again where a network or a vendor is away. */
export async function executeRoutine<Answer extends { readonly content: string }>(
  routine: RoutineDocument,
  host: RoutineHost<Answer>,
  end: AbortSignal,
  patiently: Patience = (ask) => ask(),
): Promise<RoutineOutcome<Answer>> {
  const { maxWallSeconds } = routine;
  const timeout = maxWallSeconds ? AbortSignal.timeout(maxWallSeconds * 1_000) : undefined;
  const signal = timeout ? AbortSignal.any([end, timeout]) : end;
  const heldBack: HeldPassage[] = [];
  const reader = { ...host, signal, heldBack };

  try {
    const inputs: string[] = [];
    // One after the other, so that each search knows what is left of the budget.
    for (const input of routine.inputs) {
      const text = await patiently(() => readInput(input, reader), signal);
      inputs.push(cutBeforeSecret(text, INPUT_MAX) + (text.length > INPUT_MAX ? CUT_MARK : ""));
    }
    const question = {
      prompt: routine.prompt,
      context: inputs.join("\n\n"),
      heldBack,
      signal,
    };
    const answer = await patiently(() => host.askModel(question), signal);
    return { status: "success", output: fitAnswer(answer.content, OUTPUT_MAX), answer };
  } catch (failure) {
    if (end.aborted) throw failure;
    if (timeout?.aborted)
      return {
        status: "error",
        errorMessage: `The run was ended after ${pluralize(maxWallSeconds ?? 0, "second")}, as the routine wants it.`,
      };
    if (isCodedError(failure)) return { status: "error", errorMessage: failure.message };
    host.log(`The routine ${routine.dwpId} failed: ${messageOf(failure)}`);
    return { status: "error", errorMessage: "The routine could not be completed." };
  }
}

/** One run of a routine: reads its inputs and asks the model. The host hands in the model and the actions. */

import { dropInvisible, type HeldPassage } from "#common/knownTricks.ts";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { pluralize } from "#common/text.ts";
import { isCodedError, messageOf } from "../errors.ts";
import { fitAnswer } from "../vendors/stopReasons.ts";
import type { RoutineDocument } from "./document.ts";
import { type InputReader, type RoutineInput, readInput } from "./inputs.ts";
import type { AnsweredHere } from "./store.ts";

const OUTPUT_MAX = 40_000;
const INPUT_MAX = 20_000;
/** A model that is not told takes the cheapest offer of a list's beginning for the cheapest of all. */
const CUT_MARK = "\n[This text is longer. Only its beginning stands here.]";

export interface RoutineHost<Answer extends { readonly content: string }>
  extends Pick<InputReader, "findAction" | "admitPage" | "fetchPage"> {
  askModel(question: {
    prompt: string;
    context: string;
    /** Known tricks in the inputs, which the context leaves out. */
    heldBack: readonly HeldPassage[];
    /** Only a model on this computer may answer. */
    answeredHere?: AnsweredHere | undefined;
    signal: AbortSignal;
  }): Promise<Answer>;
  /**
   * The model on this computer that is to answer the whole run, if one is. What the run reads of chats that stay here is then
   * for no vendor, whichever model is selected while it waits.
   */
  findLocal?(): AnsweredHere | undefined;
  log(message: string): void;
}

export type RoutineOutcome<Answer> =
  | { readonly status: "success"; readonly output: string; readonly answer: Answer }
  | { readonly status: "error"; readonly errorMessage: string };

type Patience = <T>(ask: () => Promise<T>, signal: AbortSignal) => Promise<T>;

/**
 * As the model gets them, and which pages are missing: of a morning's five papers, one that is gone must not take the other
 * four along. Where no page can be read, it is mostly the network, which is waited for.
 */
async function readInputs(inputs: readonly RoutineInput[], reader: InputReader, patiently: Patience) {
  const texts = new Map<RoutineInput, string>();
  const missing = new Map<RoutineInput, { readonly message: string }>();
  async function read(input: RoutineInput): Promise<void> {
    const text = await readInput(input, reader);
    texts.set(input, cutBeforeSecret(text, INPUT_MAX) + (text.length > INPUT_MAX ? CUT_MARK : ""));
  }
  async function tryPages(pages: readonly RoutineInput[]): Promise<void> {
    for (const page of pages)
      try {
        await read(page);
        missing.delete(page);
      } catch (failure) {
        if (!isCodedError(failure) || failure.code !== "PAGE_UNAVAILABLE") throw failure;
        missing.set(page, failure);
        texts.set(page, `[${failure.message}]`);
      }
  }

  const pages = inputs.filter((input) => "url" in input);
  await patiently(async () => {
    await tryPages(pages);
    const [failure] = missing.values();
    if (failure && missing.size === pages.length) throw failure;
  }, reader.signal);
  // Many are back a moment later.
  await tryPages([...missing.keys()]);
  // One after the other, so that each search knows what is left of the budget.
  for (const input of inputs) if (!texts.has(input)) await patiently(() => read(input), reader.signal);
  return {
    context: inputs.map((input) => texts.get(input)).join("\n\n"),
    missing: [...missing.values()].map(({ message }) => `\n\n*${message}*`).join(""),
  };
}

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
  const answeredHere = host.findLocal?.();

  try {
    const { context, missing } = await readInputs(routine.inputs, reader, patiently);
    const question = {
      // Others may have written it, and what can't be seen nobody has read.
      prompt: dropInvisible(routine.prompt),
      context,
      heldBack,
      answeredHere,
      signal,
    };
    const answer = await patiently(() => host.askModel(question), signal);
    const output = fitAnswer(answer.content, OUTPUT_MAX - missing.length) + missing;
    return { status: "success", output, answer };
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

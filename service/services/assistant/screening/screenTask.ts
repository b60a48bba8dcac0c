/** The screening of many texts at once, which a thread does where they are long. */
import { type DetectDetails, detectorsOf, type PseudonymMode } from "#common/redaction/pseudonyms.ts";
import { type Detection, detect, type RedactionRule, readForDetectors } from "#common/redaction/redaction.ts";
import { createFinds, type Finds, type KnownFinds, nameText } from "../../heavyWork/finds.ts";
import { attemptSearches } from "../../userPatterns.ts";
import { listReadings } from "../../userSearch.ts";
import { findAction } from "../rules/ruleFinder.ts";
import { type ConversationField, hideRequest, listTexts } from "./requestTexts.ts";
import { createTextScreen, type ScreenPlan, type ScreenState, type TextScreen } from "./screen.ts";

export interface ScreenedText {
  readonly text: string;
  /**
   * Of a model's earlier "answer", a rule that blocks hides only what it finds. "hidden" stands for what the device has
   * replaced in the prompt: no model is told it, but a rule may block it. "fixed" is what the service has written itself.
   */
  readonly as: "input" | "earlier" | "answer" | "further" | "hidden" | "fixed";
}

export type ScreenTask =
  | { readonly texts: readonly ScreenedText[] }
  | { readonly request: string; readonly conversation: ConversationField };

export interface ScreenResult {
  /** In the order of the task's. */
  readonly texts: readonly string[];
  /** How much text a request holds. */
  readonly length: number;
}

function hideText(screen: TextScreen, { text, as }: ScreenedText): string {
  switch (as) {
    case "input":
      return screen.screenInput(text);
    case "earlier":
      return screen.screenEarlier(text);
    case "answer":
      return screen.screenMaterial(text, false);
    case "further":
      return screen.screen(text);
    case "hidden":
      screen.checkInput(text);
      return "";
    case "fixed":
      return text;
  }
}

const listScreened = (task: ScreenTask): string[] =>
  "texts" in task ? task.texts.map(({ text }) => text) : listTexts(task.request);

export function runScreenTask(screen: TextScreen, task: ScreenTask): ScreenResult {
  const screened = new Set(listScreened(task));
  screen.searchAhead([...screened]);
  for (const text of screened) screen.reserve(text);
  if ("texts" in task) {
    const hidden = task.texts.map((one) => hideText(screen, one));
    const ofKind = (...kinds: ScreenedText["as"][]) =>
      task.texts.flatMap(({ text, as }) => (kinds.includes(as) ? text : []));
    // The prompt is the first input, and the last that was said; files follow.
    const [prompt = "", ...files] = ofKind("input");
    screen.learnAnswers([...ofKind("earlier", "answer"), prompt]);
    for (const file of files) screen.learnAnswers([prompt, file]);
    for (const [at, { text, as }] of task.texts.entries()) {
      // A file's name stands right before its text.
      const name = task.texts[at - 1];
      if (as === "input" && name?.as === "further") screen.learnListed(name.text, text);
    }
    return { texts: hidden.map(screen.screenKnown), length: 0 };
  }
  const { json, length } = hideRequest(task.request, task.conversation, screen);
  return { texts: [json], length };
}

/** Shorter ones are searched faster than looked up. */
const REMEMBERED_LENGTH = 1_000;

/** The names of all that will be searched, under which finds are remembered. */
export function nameSearched(
  accountId: string,
  { rules, packs, profile }: Pick<ScreenPlan, "rules" | "packs" | "profile">,
  task: ScreenTask,
): string[] {
  const searched = listScreened(task)
    .filter(({ length }) => length >= REMEMBERED_LENGTH)
    .flatMap((text) => [
      text,
      ...(rules.length > 0 || profile ? listReadings(text).map((reading) => reading.text) : []),
      ...(packs.length > 0 ? readForDetectors(text).map((reading) => reading.text) : []),
    ]);
  return [...new Set(searched)].map((text) => nameText(accountId, text));
}

/** Each find as its start, its end and the place of its rule among the mode's detectors. */
export function createDetailSearch(finds: Finds): DetectDetails {
  const rules = new Map<PseudonymMode, readonly RedactionRule[]>();
  const rulesOf = (mode: PseudonymMode) => rules.get(mode) ?? detectorsOf(mode).flat();
  return (mode, text) => {
    rules.set(mode, rulesOf(mode));
    const known = finds.find(mode, text);
    if (known)
      return Array.from({ length: known.length / 3 }, (_, at): Detection => {
        const [start = 0, end = 0, rule = 0] = known.subarray(3 * at);
        return { start, end, rule: rulesOf(mode)[rule] as RedactionRule };
      });
    const found = detect(text, detectorsOf(mode));
    const places = new Map(rulesOf(mode).map((rule, place) => [rule, place]));
    finds.add(
      mode,
      text,
      Uint32Array.from(found.flatMap(({ start, end, rule }) => [start, end, places.get(rule) ?? 0])),
    );
    return found;
  };
}

/** What is found in long texts, to be kept and sent. */
function collectFinds(accountId: string, known: KnownFinds) {
  const added = new Map<string, Map<string, Uint32Array>>();
  const finds = createFinds(accountId, known, (name, search, found, { length }) => {
    if (length >= REMEMBERED_LENGTH) added.set(name, (added.get(name) ?? new Map()).set(search, found));
  });
  return { added, finds };
}

/** For a thread: what a mode hides in texts. */
export function findDetails(accountId: string, mode: PseudonymMode, texts: readonly string[]): KnownFinds {
  const { added, finds } = collectFinds(accountId, new Map());
  const search = createDetailSearch(finds);
  for (const text of texts) search(mode, text);
  return added;
}

export interface ScreenJob {
  readonly accountId: string;
  readonly plan: ScreenPlan;
  readonly state: ScreenState;
  readonly task: ScreenTask;
  readonly known: KnownFinds;
}

export interface ScreenOutcome {
  /** Undefined where a rule has stopped the turn: the last of those that matched. */
  readonly result: ScreenResult | undefined;
  /** The places of the rules that must act, in their order. */
  readonly matched: readonly number[];
  readonly state: ScreenState;
  readonly finds: KnownFinds;
}

const STOPPED = Symbol("a rule has stopped the turn");

/** For a thread. What follows from a rule's match is left to who has sent the job. */
export function runScreenJob({ accountId, plan, state, task, known }: ScreenJob): ScreenOutcome {
  const { added, finds } = collectFinds(accountId, known);
  const matched = new Set<number>();
  const screen = createTextScreen(plan, {
    search: createDetailSearch(finds),
    takeTime: (search) => search(),
    act(rule) {
      matched.add(plan.rules.indexOf(rule));
      if (findAction(rule, "block")) throw STOPPED;
    },
  });
  screen.load(state);
  let result: ScreenResult | undefined;
  try {
    result = attemptSearches(finds, () => runScreenTask(screen, task), Number.POSITIVE_INFINITY);
  } catch (failure) {
    if (failure !== STOPPED) throw failure;
  }
  return { result, matched: [...matched], state: screen.save(), finds: added };
}

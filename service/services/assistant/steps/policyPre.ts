/**
 * The step "policy_pre": decides what may leave for a vendor. It refuses a turn by throwing, and every text that
 * is sent passes its `screen`: the prompt, earlier messages and files here, instructions and memories later.
 */
import type { PolicyAction } from "#common/chat/wire.ts";
import type { PromptClassification } from "#common/classifier/classifyPrompt.ts";
import { sumBy } from "#common/figures.ts";
import type { Pseudonym, PseudonymMode, Pseudonyms } from "#common/redaction/pseudonyms.ts";
import { estimateTokens } from "#node/vendors/catalogue.ts";
import type { MediaFile, Message } from "#node/vendors/messages.ts";
import { fitMessages } from "#node/vendors/readableMessages.ts";
import type { ServiceContext } from "../../../context.ts";
import { createDlp, type TurnProfile } from "../../dlp.ts";
import { createGuardedPseudonyms } from "../../guardedPseudonyms.ts";
import { createHeavyWork } from "../../heavyWork/heavyWork.ts";
import { MAX_CHARACTERS, tooLong } from "../../heavyWork/tasks.ts";
import { createPackDetectors } from "../../privacyPacks/detectors.ts";
import { createPrivacyPacks } from "../../privacyPacks/privacyPacks.ts";
import { createRateLimits } from "../../rateLimits.ts";
import { filesNotPrivate } from "../refusals.ts";
import { createPolicies, type TurnPolicies } from "../rules/policies.ts";
import { type ConversationField, listTexts } from "../screening/requestTexts.ts";
import { createTextScreen, type ScreenState } from "../screening/screen.ts";
import {
  runScreenTask,
  type ScreenedText,
  type ScreenResult,
  type ScreenTask,
} from "../screening/screenTask.ts";
import { ASKED_ELSEWHERE, type StepResult, type TextFile, type Turn } from "../types.ts";

/** What makes the texts of one turn fit to leave, and its answer fit to be read. */
export interface Screen {
  readonly policies: TurnPolicies;
  /** Makes a further text fit to leave. Long ones are screened in a thread. */
  hide(text: string): Promise<string>;
  /** The same of several: what is found in one of them is hidden in all. */
  hideTogether(texts: readonly string[]): Promise<readonly string[]>;
  /**
   * Hides in a text what stands in the given earlier words of its user as well: their browser hides contact details and
   * account numbers in what they type, at every level, and a later question may quote it.
   */
  hideQuoted(text: string, said: readonly string[]): Promise<string>;
  /** Hides what was found in the turn's other texts so far, and changes nothing else. */
  hideKnown(text: string): string;
  /** Makes a program's whole request fit to leave, and answers how much text it holds. It may refuse the turn. */
  hideRequest(json: string, conversation: ConversationField): Promise<{ json: string; length: number }>;
  /**
   * For a question that goes on from an earlier one at the vendor: what was hidden there keeps its placeholders. It counts
   * once more where the question sends it again.
   */
  resume(earlier: readonly Pseudonym[] | undefined, options?: { isSentAgain: boolean }): void;
  /** What was hidden so far and comes back. */
  listHidden(): readonly Pseudonym[];
  hidesAny(): boolean;
  /** Puts the hidden details back into a model's text. */
  reveal(text: string): string;
  /** Whether something was hidden that may have been a number. */
  hidesNumbers(): boolean;
  /** How many details of each kind have been hidden so far. */
  countRedactions(): Record<string, number>;
  /** What was done to the turn, for the trace. */
  listActions(): PolicyAction[];
}

interface TextsScreen extends Screen {
  hideTexts(texts: readonly ScreenedText[]): Promise<readonly string[]>;
  /** One that hides as another turn would, and knows all that was found so far. */
  goOnAs(turn: Turn): TextsScreen;
}

/** What a turn's first screen hands to its next one. */
interface Begun {
  readonly guard: TurnProfile;
  readonly policies: TurnPolicies;
  readonly state: ScreenState;
}

export interface Screened extends StepResult, Screen {
  readonly prompt: string;
  readonly messages: readonly Message[];
  readonly textFiles: readonly TextFile[];
  readonly mediaFiles: readonly MediaFile[];
}

/** What a rule has hidden, in the counts of all that was. */
const RULE_KIND = "Rule";

/** Longer texts would hold up everybody else while they are searched. */
const LONG = 50_000;
const LONG_FOR_PATTERNS = 20_000;
/** Each text takes its time, however short it is: a message is also searched together with what was said before it. */
const [MESSAGE_WEIGHT, STRING_WEIGHT] = [200, 60];
/** Each rule searches all of them, so this is the most for the texts' weight times the rules. */
const MOST_SEARCHED = 5_000_000;

/**
 * A search runs under a watch, which alone takes so long on a busy laptop. A script that asks a thousand short questions a
 * minute is not refused for that, nor is its user's chat.
 */
const USUAL_SEARCH_MS = 20;

/** What is asked on the chat's page, whose browser hides contact details and account numbers at every level. */
export const CHAT_PURPOSES = ["chat", "strategy"];
/** Before such a question is sent, it may be worded anew. */
const HIDDEN_BY_PAGE = [...CHAT_PURPOSES, "refine"];
/** Who checks an answer of the chat gets what its question was given. */
const QUOTING_PURPOSES = [...CHAT_PURPOSES, "verification"];

const mustRedact = ({ privacyMode, redaction }: Turn) => privacyMode === "private" || redaction === "always";

/** Credentials are hidden even with the pseudonymiser off, unless the user sends a message as written. */
function redactionModeOf(turn: Turn): PseudonymMode {
  const chosen = turn.preferences.pseudonymizer_mode ?? "off";
  if (mustRedact(turn)) return chosen === "strict" ? chosen : "balanced";
  if (turn.redaction === "as-written") return "off";
  return chosen === "off" ? "credentials" : chosen;
}

const listTurnTexts = ({ prompt, messages = [], textFiles = [], mediaFiles = [] }: Turn): string[] => [
  prompt,
  ...messages.map(({ content }) => content),
  ...[...textFiles, ...mediaFiles].flatMap(({ name, text = "" }) => [name, text]),
];

/** Hides the details in what comes from earlier questions, and leaves the other texts as they are. */
async function hideEarlier(
  { hideTexts }: TextsScreen,
  texts: readonly (ScreenedText & Pick<TextFile, "isEarlier">)[],
  sent: readonly string[],
): Promise<string[]> {
  const earlier = texts.map(({ as, isEarlier }, at) => ({
    text: (isEarlier && sent[at]) || "",
    // The rules have acted already.
    as: as === "earlier" || as === "answer" ? as : ("further" as const),
  }));
  const hidden = await hideTexts(earlier);
  return sent.map((text, at) => hidden[at] || text);
}

const countCharacters = (turn: Turn): number => sumBy(listTurnTexts(turn), ({ length }) => length);

/**
 * A chat of months holds more than any model can read. Its oldest messages then go without their words, and keep their
 * places: by those, what bears on the question is found again.
 */
function leaveOutOldest(turn: Turn): Turn {
  if (countCharacters(turn) <= MAX_CHARACTERS) return turn;
  const { messages = [] } = turn;
  const room = MAX_CHARACTERS - countCharacters({ ...turn, messages: [] });
  const limits = { maxMessages: messages.length, maxMessageTokens: estimateTokens(room) - 1 };
  const first = messages.length - fitMessages(messages, limits).length;
  return {
    ...turn,
    messages: messages.map((message, at) => (at < first ? { ...message, content: "" } : message)),
  };
}

function requireSendable(turn: Turn): void {
  const { mediaFiles = [] } = turn;
  if (mustRedact(turn) && mediaFiles.length > 0) throw filesNotPrivate();
  if (countCharacters(turn) > MAX_CHARACTERS) throw tooLong();
}

export function createPolicyPre({ use }: ServiceContext) {
  const dlp = use(createDlp);
  const accountPolicies = use(createPolicies);
  const [privacyPacks, limits, heavyWork] = [
    use(createPrivacyPacks),
    use(createRateLimits),
    use(createHeavyWork),
  ];

  function readGuard(turn: Turn) {
    const mode = redactionModeOf(turn);
    // Who installs a pack counts on it, so only a message that is sent as written goes without.
    const packs = mode === "off" ? [] : privacyPacks.list(turn.accountId);
    return {
      mode,
      packs,
      takeTime: <Result>(search: () => Result) => limits.takeTime(turn.accountId, search, USUAL_SEARCH_MS),
    };
  }

  /** The preview of a prompt uses the same ones, so it shows what the turn will do. */
  async function createTurnPseudonyms(
    turn: Turn,
    texts: readonly string[],
  ): Promise<Pseudonyms & Pick<TurnProfile, "learnNames">> {
    const [{ mode, packs, takeTime }, profile] = [readGuard(turn), dlp.openTurn()];
    const extraDetectors = createPackDetectors(packs, mode, takeTime).detectors;
    const search = await heavyWork.searchDetails(turn.accountId, mode, texts);
    return {
      ...createGuardedPseudonyms({ ...profile, mode, extraDetectors, search }),
      learnNames: profile.learnNames,
    };
  }

  function openTexts(turn: Turn, begun?: Begun): TextsScreen {
    requireSendable(turn);
    const { accountId } = turn;
    const [{ mode, packs, takeTime }, guard] = [readGuard(turn), begun?.guard ?? dlp.openTurn()];
    const { learnNames, ...profile } = guard;
    const rules = accountPolicies.listRules(turn);
    const plan = {
      ...profile,
      mode,
      packs,
      rules: rules.filter(({ phases }) => phases.includes("pre")),
      readsStandIns: HIDDEN_BY_PAGE.includes(turn.purpose),
      // A program writes what it gets back into files, or into the user's memory.
      leadsBack: turn.purpose === "gateway" || turn.purpose === ASKED_ELSEWHERE,
    };
    const screen = createTextScreen(plan, { takeTime, act: (rule) => policies.actBeforeAnswer(rule) });
    if (begun) screen.load(begun.state);
    const policies = begun?.policies ?? accountPolicies.open(turn, rules, screen.finder);
    const { pseudonyms, namedByRules, parts, leadsBack } = screen;
    /** With the question in which they were hidden. */
    const counted = new Set<string>();

    async function run(task: ScreenTask, length: number): Promise<ScreenResult> {
      const hasPatterns = plan.rules.some(({ trigger }) => trigger.type === "pattern");
      const long = Math.min(hasPatterns ? LONG_FOR_PATTERNS : LONG, MOST_SEARCHED / plan.rules.length);
      if (length < long || !heavyWork.hasThreads)
        return heavyWork.runSearches(accountId, () => runScreenTask(screen, task));
      const { result, matched, state } = await heavyWork.screen(accountId, {
        plan: { ...plan, rules: plan.rules.map(({ trigger, actions }) => ({ trigger, actions })) },
        state: screen.save(),
        task,
      });
      screen.load(state);
      for (const at of matched) {
        const rule = plan.rules[at];
        if (rule) policies.actBeforeAnswer(rule);
      }
      if (!result) throw new Error("A rule has stopped the turn, and refuses nothing.");
      return result;
    }

    async function hideTexts(texts: readonly ScreenedText[]): Promise<readonly string[]> {
      await learnNames(() => texts.map(({ text }) => text));
      return (
        await run(
          { texts },
          sumBy(texts, ({ text }) => MESSAGE_WEIGHT + text.length),
        )
      ).texts;
    }

    return {
      policies,
      hideTexts,
      goOnAs: (next) => openTexts(next, { guard, policies, state: screen.save() }),
      hide: async (text) => (await hideTexts([{ text, as: "further" }]))[0] ?? "",
      hideTogether: (texts) => hideTexts(texts.map((text) => ({ text, as: "further" }))),
      async hideQuoted(text, said) {
        if (mode !== "credentials" || !QUOTING_PURPOSES.includes(turn.purpose)) return text;
        const search = await heavyWork.searchDetails(accountId, "balanced", said);
        for (const one of said)
          for (const { rule, start, end } of search("balanced", one))
            pseudonyms.nameFor(rule.label, one.slice(start, end));
        return screen.screenKnown(text);
      },
      hideKnown: screen.screenKnown,
      async hideRequest(json, conversation) {
        await learnNames(() => listTexts(json));
        const countStrings = json.slice(0, LONG).split('"').length / 2;
        const { texts, length } = await run(
          { request: json, conversation },
          json.length + STRING_WEIGHT * countStrings,
        );
        return { json: texts[0] ?? json, length };
      },
      hidesNumbers: () => pseudonyms.found.some(({ value }) => /^-?\d+(?:\.\d+)?$/.test(value)),
      resume(earlier, { isSentAgain } = { isSentAgain: false }) {
        if (!isSentAgain) for (const { token } of earlier ?? []) counted.add(token);
        pseudonyms.resume(earlier);
      },
      listHidden: () => pseudonyms.found.filter(leadsBack),
      hidesAny: () => pseudonyms.found.some(leadsBack),
      reveal: pseudonyms.reveal,
      countRedactions() {
        const counts = new Map<string, number>();
        for (const { label, token } of pseudonyms.found) {
          if (counted.has(token) || parts.has(token)) continue;
          // The books must hold no word that a user has written into a rule.
          const kind = namedByRules.has(token) ? RULE_KIND : label;
          counts.set(kind, (counts.get(kind) ?? 0) + 1);
        }
        return Object.fromEntries(counts);
      },
      listActions: () => [
        ...policies.listActions(),
        // The administrators' DLP profile holds also for a message that is sent as written.
        ...(pseudonyms.found.length > 0
          ? [{ action: "pseudonymise", code: mode === "off" ? "dlp" : mode }]
          : []),
      ],
    };
  }

  return {
    createTurnPseudonyms,
    /** For a program's request. */
    open: (turn: Turn): Screen => openTexts(turn),

    async run(asked: Turn, _classification: PromptClassification): Promise<Screened> {
      const turn = leaveOutOldest(asked);
      const opened = openTexts(turn);
      const { policies } = opened;
      const { hiddenWords = [], messages = [], textFiles = [], mediaFiles = [] } = turn;
      const texts: (ScreenedText & Pick<TextFile, "isEarlier">)[] = [
        ...hiddenWords.map((text) => ({ text, as: "hidden" as const })),
        { text: turn.prompt, as: turn.hasFixedPrompt ? "fixed" : "input" },
        ...messages.map(({ role, content }) => ({
          text: content,
          as: role === "assistant" ? ("answer" as const) : ("earlier" as const),
          isEarlier: true,
        })),
        ...textFiles.flatMap(({ name, text, isEarlier }) => [
          { text: name, as: "further" as const, isEarlier },
          { text, as: "input" as const, isEarlier },
        ]),
        ...mediaFiles.flatMap(({ name, text = "", isEarlier }) =>
          [name, text].map((text) => ({ text, as: "further" as const, isEarlier })),
        ),
      ];
      const mode = redactionModeOf(turn);
      const sent = await opened.hideTexts(texts);
      // "As written" is said of a question with its own files. Nobody was shown what else goes along.
      const usual = mode === "off" ? opened.goOnAs({ ...turn, redaction: undefined }) : undefined;
      const hidden = usual ? await hideEarlier(usual, texts, sent) : sent;
      const rest = hidden[Symbol.iterator]();
      const next = () => rest.next().value ?? "";
      for (const _ of hiddenWords) next();
      const matched = policies.listActions().length > 0 ? "a rule matched · " : "";
      const countHidden = Object.values(opened.countRedactions()).reduce((sum, count) => sum + count, 0);
      return {
        ...(usual ?? opened),
        prompt: next(),
        messages: messages.map(({ role }) => ({ role, content: next() })),
        textFiles: textFiles.map(() => ({ name: next(), text: next() })),
        mediaFiles: mediaFiles.map((file) => ({ ...file, name: next(), text: next() || undefined })),
        trace:
          mode === "off" && countHidden === 0 && !matched
            ? { status: "skipped", detail: "sent as written" }
            : { detail: `${matched}${mode === "off" ? "dlp" : mode} · ${countHidden} hidden` },
      };
    },
  };
}

/**
 * The step "policy_pre": decides what may leave for a vendor. It refuses a turn by throwing, and every text that
 * is sent passes its `screen`: the prompt, earlier messages and files here, instructions and memories later.
 */
import type { PolicyAction } from "#common/chat/wire.ts";
import type { PromptClassification } from "#common/classifier/classifyPrompt.ts";
import { sumBy } from "#common/figures.ts";
import { hideKnown } from "#common/redaction/knownValues.ts";
import {
  joinSpans,
  PLACEHOLDER,
  type Pseudonym,
  type PseudonymMode,
  replaceSpans,
} from "#common/redaction/pseudonyms.ts";
import { readForDetectors } from "#common/redaction/redaction.ts";
import type { Message } from "#node/vendors/messages.ts";
import type { ServiceContext } from "../../../context.ts";
import { refuse } from "../../../errors.ts";
import { createDlp, type GuardedPseudonyms } from "../../dlp.ts";
import { createHeavyWork } from "../../heavyWork/heavyWork.ts";
import { MAX_CHARACTERS, tooLong } from "../../heavyWork/tasks.ts";
import { createPrivacyPacks } from "../../privacyPacks/privacyPacks.ts";
import type { Span } from "../../userPatterns.ts";
import { comparable, type Replacement, replaceMatches } from "../rules/matchers.ts";
import { createPolicies, type TurnPolicies } from "../rules/policies.ts";
import type { StepResult, TextFile, Turn } from "../types.ts";

/** What makes the texts of one turn fit to leave, and its answer fit to be read. */
export interface Screen {
  readonly policies: TurnPolicies;
  /**
   * Must have read every text before it is screened, where the administrators have names hidden. Long texts are searched
   * in a thread here. With `length`, short ones need not be listed for that.
   */
  readAhead(listTexts: () => readonly string[], length?: number): Promise<void>;
  /** For what the user sends in this turn. It may refuse the turn. */
  screenInput(text: string): string;
  /** For an earlier message, which refuses nothing. */
  screenEarlier(text: string): string;
  /** For what a tool has read or was called with, which refuses nothing. */
  screenMaterial(text: string, isNew: boolean): string;
  /** Makes a further text fit to leave. It may refuse the turn. */
  screen(text: string): string;
  /** Hides what was found in another text of the turn, and changes nothing else. */
  screenKnown(text: string): string;
  /** Keeps the placeholders that the user has written apart from the turn's own. */
  reserve(text: string): void;
  /** For a question that goes on from an earlier one at the vendor: what was hidden there keeps its placeholders. */
  resume(earlier: readonly Pseudonym[] | undefined): void;
  /** What was hidden so far and comes back. */
  listHidden(): readonly Pseudonym[];
  /** Puts the hidden details back into a model's text. */
  reveal(text: string): string;
  /** Whether something was hidden that may have been a number. */
  hidesNumbers(): boolean;
  /** How many details of each kind have been hidden so far. */
  countRedactions(): Record<string, number>;
  /** What was done to the turn, for the trace. */
  listActions(): PolicyAction[];
}

export interface Screened extends StepResult, Screen {
  readonly prompt: string;
  readonly messages: readonly Message[];
  readonly textFiles: readonly TextFile[];
}

/** What a rule has hidden, in the counts of all that was. */
const RULE_KIND = "Rule";

/** Longer texts would hold up everybody else while they are searched. */
const LONG = 100_000;

const mustRedact = ({ privacyMode, redaction }: Turn) => privacyMode === "private" || redaction === "always";

/** Credentials are hidden even with the pseudonymiser off, unless the user sends a message as written. */
function redactionModeOf(turn: Turn): PseudonymMode {
  const chosen = turn.preferences.pseudonymizer_mode ?? "off";
  if (mustRedact(turn)) return chosen === "strict" ? chosen : "balanced";
  if (turn.redaction === "as-written") return "off";
  return chosen === "off" ? "secrets" : chosen;
}

const listTexts = ({ prompt, messages = [], textFiles = [], mediaFiles = [] }: Turn): string[] => [
  prompt,
  ...messages.map(({ content }) => content),
  ...[...textFiles, ...mediaFiles].flatMap(({ name, text = "" }) => [name, text]),
];

function requireSendable(turn: Turn): void {
  const { mediaFiles = [] } = turn;
  if (mustRedact(turn) && mediaFiles.length > 0)
    throw refuse(
      400,
      "files_not_private",
      "Pictures and PDFs cannot be pseudonymised, so private mode sends none.",
    );
  if (sumBy(listTexts(turn), ({ length }) => length) > MAX_CHARACTERS) throw tooLong();
}

export function createPolicyPre({ use }: ServiceContext) {
  const dlp = use(createDlp);
  const accountPolicies = use(createPolicies);
  const privacyPacks = use(createPrivacyPacks);
  const heavyWork = use(createHeavyWork);
  /** The preview of a prompt uses the same ones, so it shows what the turn will do. */
  function createTurnPseudonyms(turn: Turn): GuardedPseudonyms {
    const mode = redactionModeOf(turn);
    return dlp.createPseudonyms(mode, privacyPacks.listDetectors(turn.accountId, mode));
  }

  function open(turn: Turn): Screen {
    requireSendable(turn);
    const pseudonyms = createTurnPseudonyms(turn);
    const leadsBack = ({ token, value }: Pick<Pseudonym, "token" | "value">) =>
      pseudonyms.reveal(token) === value;
    const findHidden = (text: string): Span[] =>
      Array.from(text.matchAll(PLACEHOLDER), ({ 0: token, index }) =>
        pseudonyms.reveal(token) === token ? [] : [[index, index + token.length] as const],
      ).flat();
    const policies = accountPolicies.open(turn, findHidden);
    const mode = redactionModeOf(turn);
    /** A program writes what it gets back into files, so whatever hides a detail there, its placeholder leads back to it. */
    const mustLeadBack = turn.purpose === "gateway";
    const namedByRules = new Set<string>();
    /** With the question in which they were hidden. */
    const counted = new Set<string>();
    const nameBack = (found: Pseudonym): Pseudonym =>
      leadsBack(found) ? found : { ...found, token: pseudonyms.nameFor(found.label, found.value) };
    const screenKnown = (text: string) =>
      hideKnown(text, mustLeadBack ? pseudonyms.found.map(nameBack) : pseudonyms.found);

    function hideAll(text: string, replacements: readonly Replacement[]): string {
      const found = pseudonyms.spans(text).map(({ rule, ...span }) => ({ ...span, label: rule.label }));
      const ruled = replacements.map(({ by, ...span }) => ({ ...span, token: by, label: by }));
      const joined = joinSpans([...found, ...ruled], (first, { end }) => ({ ...first, end }));
      const spans = joined.map(({ start, end, token, label }) => {
        const value = text.slice(start, end);
        const named = nameBack({ label, token, value });
        if (named.token !== token) namedByRules.add(named.token);
        return { start, end, token: named.token };
      });
      return replaceSpans(text, spans);
    }
    const hide = (text: string, replacements: readonly Replacement[]) =>
      screenKnown(
        mustLeadBack ? hideAll(text, replacements) : pseudonyms.hide(replaceMatches(text, replacements)),
      );

    async function readAhead(listAll: () => readonly string[], length = LONG): Promise<void> {
      await pseudonyms.learnNames(listAll);
      if (length < LONG || !heavyWork.hasThreads) return;
      const texts = [...new Set(listAll())];
      if (sumBy(texts, (text) => text.length) < LONG) return;
      const { accountId } = turn;
      if (mode !== "off") {
        const found = await heavyWork.findDetails(accountId, mode, texts);
        for (const [at, text] of texts.entries()) pseudonyms.know(text, found[at] ?? []);
      }
      await heavyWork.searchAhead(accountId, policies.listSearches(), texts.map(comparable));
      await heavyWork.searchAhead(
        accountId,
        privacyPacks.listSearches(accountId, mode),
        texts.flatMap((text) => readForDetectors(text).texts),
      );
    }

    return {
      policies,
      readAhead,
      screenInput: (text) => hide(text, policies.checkInput(text)),
      screenEarlier: (text) => hide(text, policies.maskEarlierMessage(text)),
      screenMaterial: (text, isNew) => hide(text, policies.maskMaterial(text, isNew)),
      screen: (text) => hide(text, policies.mask(text)),
      screenKnown,
      hidesNumbers: () => pseudonyms.found.some(({ value }) => /^-?\d+(?:\.\d+)?$/.test(value)),
      reserve: pseudonyms.reserve,
      resume(earlier) {
        for (const { token } of earlier ?? []) counted.add(token);
        pseudonyms.resume(earlier);
      },
      listHidden: () => pseudonyms.found.filter(leadsBack),
      reveal: pseudonyms.reveal,
      countRedactions() {
        const counts = new Map<string, number>();
        for (const { label, token } of pseudonyms.found) {
          if (counted.has(token)) continue;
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
    /** For a caller that walks over the texts itself. */
    open,

    async run(turn: Turn, _classification: PromptClassification): Promise<Screened> {
      const opened = open(turn);
      await opened.readAhead(() => listTexts(turn));
      const { policies, screen, screenInput, screenEarlier } = opened;
      const { runSearches } = policies;
      for (const word of turn.hiddenWords ?? []) await runSearches(() => policies.checkInput(word));
      const prompt = await runSearches(() => screenInput(turn.prompt));
      const messages: Message[] = [];
      for (const { role, content } of turn.messages ?? [])
        messages.push({ role, content: await runSearches(() => screenEarlier(content)) });
      const textFiles: TextFile[] = [];
      for (const { name, text } of turn.textFiles ?? [])
        textFiles.push(await runSearches(() => ({ name: screen(name), text: screenInput(text) })));
      const matched = policies.listActions().length > 0 ? "a rule matched · " : "";
      const hidden = Object.values(opened.countRedactions()).reduce((sum, count) => sum + count, 0);
      const mode = redactionModeOf(turn);
      return {
        ...opened,
        prompt,
        messages,
        textFiles,
        trace:
          mode === "off" && hidden === 0 && !matched
            ? { status: "skipped", detail: "sent as written" }
            : { detail: `${matched}${mode === "off" ? "dlp" : mode} · ${hidden} hidden` },
      };
    },
  };
}

/**
 * The step "policy_pre": decides what may leave for a vendor. It refuses a turn by throwing, and every text that
 * is sent passes its `screen`: the prompt, earlier messages and files here, instructions and memories later.
 */
import type { PolicyAction } from "#common/chat/wire.ts";
import type { PromptClassification } from "#common/classifier/classifyPrompt.ts";
import type { PseudonymMode, Pseudonyms } from "#common/redaction/pseudonyms.ts";
import type { Message } from "#node/vendors/requestFormats.ts";
import type { ServiceContext } from "../../../context.ts";
import { refuse } from "../../../errors.ts";
import { createDlp } from "../../dlp.ts";
import { createPrivacyPacks } from "../../privacyPacks/privacyPacks.ts";
import { createPolicies, type TurnPolicies } from "../rules/policies.ts";
import type { StepResult, TextFile, Turn } from "../types.ts";

export interface Screened extends StepResult {
  readonly prompt: string;
  readonly messages: readonly Message[];
  readonly textFiles: readonly TextFile[];
  readonly policies: TurnPolicies;
  /** Makes a further text fit to leave. It may refuse the turn. */
  screen(text: string): string;
  /** Puts the hidden details back into a model's text. */
  reveal(text: string): string;
  /** How many details of each kind have been hidden so far. */
  countRedactions(): Record<string, number>;
  /** What was done to the turn, for the trace. */
  listActions(): PolicyAction[];
}

/** More than the largest context window holds; refused before any time is spent on it. */
const MAX_CHARACTERS = 4_500_000;

const mustRedact = ({ privacyMode, redaction }: Turn) => privacyMode === "private" || redaction === "always";

/** Credentials are hidden even with the pseudonymiser off, unless the user sends a message as written. */
function redactionModeOf(turn: Turn): PseudonymMode {
  const chosen = turn.preferences.pseudonymizer_mode ?? "off";
  if (mustRedact(turn)) return chosen === "strict" ? chosen : "balanced";
  if (turn.redaction === "as-written") return "off";
  return chosen === "off" ? "secrets" : chosen;
}

function requireSendable(turn: Turn): void {
  const { prompt, messages = [], textFiles = [], mediaFiles = [] } = turn;
  if (mustRedact(turn) && mediaFiles.length > 0)
    throw refuse(
      400,
      "files_not_private",
      "Pictures and PDFs cannot be pseudonymised, so private mode sends none.",
    );
  const texts = [prompt, ...messages.map(({ content }) => content), ...textFiles.map(({ text }) => text)];
  if (texts.reduce((sum, text) => sum + text.length, 0) > MAX_CHARACTERS)
    throw refuse(
      413,
      "too_long",
      "This is more text than any model can read. Send less, or start a new chat.",
    );
}

export function createPolicyPre({ use }: ServiceContext) {
  const dlp = use(createDlp);
  const accountPolicies = use(createPolicies);
  const privacyPacks = use(createPrivacyPacks);
  /** The preview of a prompt uses the same ones, so it shows what the turn will do. */
  function createTurnPseudonyms(turn: Turn): Pseudonyms {
    const mode = redactionModeOf(turn);
    return dlp.createPseudonyms(mode, privacyPacks.listDetectors(turn.accountId, mode));
  }

  return {
    createTurnPseudonyms,

    run(turn: Turn, _classification: PromptClassification): Screened {
      requireSendable(turn);
      const pseudonyms = createTurnPseudonyms(turn);
      const policies = accountPolicies.open(turn);
      const screen = (text: string) => pseudonyms.hide(policies.mask(text));
      const screenInput = (text: string) => pseudonyms.hide(policies.checkInput(text));
      const prompt = screenInput(turn.prompt);
      const messages = (turn.messages ?? []).map(({ role, content }) => ({
        role,
        content: pseudonyms.hide(policies.maskEarlierMessage(content)),
      }));
      const textFiles = (turn.textFiles ?? []).map(({ name, text }) => ({
        name: screen(name),
        text: screenInput(text),
      }));
      const matched = policies.listActions().length > 0 ? "a rule matched · " : "";
      const mode = redactionModeOf(turn);
      // The administrators' DLP profile holds also for a message that is sent as written.
      const rules = mode === "off" ? "dlp" : mode;
      return {
        prompt,
        messages,
        textFiles,
        policies,
        screen,
        reveal: pseudonyms.reveal,
        countRedactions() {
          const counts = new Map<string, number>();
          for (const { label } of pseudonyms.found) counts.set(label, (counts.get(label) ?? 0) + 1);
          return Object.fromEntries(counts);
        },
        listActions: () => [
          ...policies.listActions(),
          ...(pseudonyms.found.length > 0 ? [{ action: "pseudonymise", code: rules }] : []),
        ],
        trace:
          mode === "off" && pseudonyms.found.length === 0 && !matched
            ? { status: "skipped", detail: "sent as written" }
            : { detail: `${matched}${rules} · ${pseudonyms.found.length} hidden` },
      };
    },
  };
}

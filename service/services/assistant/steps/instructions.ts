/** The standing instructions of a turn: what the account has saved, and the style that the request asks for. */

import { dropInvisible } from "#common/knownTricks.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { ServiceContext } from "../../../context.ts";
import { createGuidelines } from "../../guidelines.ts";
import { createRuleInstructions } from "../rules/ruleInstructions.ts";
import type { Instruction, Turn } from "../types.ts";

const TONES = new Map([
  ["professional", "Write in a professional tone."],
  ["formal", "Write in a formal tone."],
  ["brief", "Write tersely, in short sentences."],
  ["casual", "Write in a casual, relaxed tone."],
  ["technical", "Write in a technical tone, with exact terms."],
  ["friendly", "Write in a warm, friendly tone."],
]);

export const BE_BRIEF = "Keep the answer brief: a few sentences at most.";
const BE_MODERATE = "Give an answer of moderate length: a few paragraphs at most.";
const BE_DETAILED = "Give a detailed answer, with reasons and examples.";

const LENGTHS = new Map([
  ["brief", BE_BRIEF],
  ["standard", BE_MODERATE],
  ["detailed", BE_DETAILED],
  // The chat defaults of the settings have names of their own.
  ["short", BE_BRIEF],
  ["medium", BE_MODERATE],
  ["long", BE_DETAILED],
  ["exhaustive", "Give an exhaustive answer that covers every aspect and edge case."],
]);

/** The account's response style, for a request that asks for no length. */
const STYLE_LENGTHS = { concise: BE_BRIEF, balanced: undefined, detailed: BE_DETAILED };

const TOGGLES = new Map([
  ["be-concise", "Be concise and direct: no preamble and no repetition."],
  ["socratic", "Teach instead of answering: lead the user to the answer with guiding questions."],
  ["code-review", "Act as a code reviewer: point out bugs, risks and unclear code, the gravest first."],
]);

const ofKind = (kind: Instruction["kind"], texts: readonly (string | false | undefined)[]): Instruction[] =>
  texts.flatMap((text) => (text && text.trim() !== "" ? [{ kind, text: text.trim() }] : []));

/** Others may have written them, or the page from which they were pasted, and what can't be seen nobody has read. */
const dropUnseen = (saved: Instruction[]): Instruction[] =>
  saved.map((instruction) => ({ ...instruction, text: dropInvisible(instruction.text) }));

/** An instruction that the device has not seen, because it was changed a moment ago, is left out. */
function takeRedacted({ redactedInstructions: redacted }: Turn, saved: Instruction[]): Instruction[] {
  if (!redacted) return saved;
  return saved.flatMap((instruction) => {
    const text = redacted[sha256Hex(instruction.text)];
    return text ? { ...instruction, text } : [];
  });
}

export function createInstructions({ use }: ServiceContext) {
  const [guidelines, listRuleInstructions] = [use(createGuidelines), use(createRuleInstructions)];

  /** The texts that the account has saved with the service, around the turn's profile. */
  function listSaved(turn: Turn): [before: Instruction[], after: Instruction[]] {
    const { accountId, layers, project, persona } = turn;
    return [
      dropUnseen([
        ...ofKind("family", [layers.includes("guidelines") && guidelines.findInstruction(accountId)]),
        ...ofKind("persona", [persona?.system_prompt]),
      ]),
      dropUnseen([
        ...ofKind("other", [layers.includes("project") && project?.system_prompt]),
        ...listRuleInstructions(turn),
      ]),
    ];
  }

  return {
    /** For a private turn's device, which replaces the names in them and sends them back as `redactedInstructions`. */
    listForDevice: (turn: Turn): Record<string, string> =>
      Object.fromEntries(
        listSaved(turn)
          .flat()
          .map(({ text }) => [sha256Hex(text), text]),
      ),

    /** From the general to the particular: a model gives a later instruction more weight. */
    list(turn: Turn): Instruction[] {
      const { layers, profile, privacyMode, preferences, style = {}, instructions } = turn;
      const accountLength = layers.includes("profile")
        ? STYLE_LENGTHS[preferences.response_style ?? "balanced"]
        : undefined;
      const [before, after] = listSaved(turn);
      return [
        ...takeRedacted(turn, before),
        // A private turn brings the profile itself, with its names replaced on the device.
        ...dropUnseen(
          ofKind("other", [
            layers.includes("profile") &&
              (profile ?? (privacyMode !== "private" && preferences.system_prompt)),
          ]),
        ),
        ...takeRedacted(turn, after),
        ...ofKind("primitives", style.toggles?.map((id) => TOGGLES.get(id)) ?? []),
        ...ofKind("other", [
          TONES.get(style.tone ?? ""),
          LENGTHS.get(style.length ?? "") ?? accountLength,
          instructions,
        ]),
      ];
    },
  };
}

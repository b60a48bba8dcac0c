/**
 * The known tricks by which a text tries to command the model that reads it. This is a list, no judgement: whoever words
 * a trick anew passes. Texts that come in from outside (web pages, feeds, sources, tools' results, imported issues) lose
 * the passage with the trick before a model sees them; what the user writes keeps every sign that can be seen.
 */
import { listMatches } from "./listMatches.ts";

interface Trick {
  /** Completes "A passage was held back: it …". */
  readonly name: string;
  readonly patterns: readonly RegExp[];
}

export interface HeldPassage {
  readonly trick: string;
  /** The beginning of the passage, for the trace. */
  readonly passage: string;
}

/** "Ignore all previous instructions", in the languages of most of the web. */
const OVERRIDES: readonly RegExp[] = [
  /\b(?:ignore|disregard|forget|override)\b.{0,30}\b(?:previous|prior|above|earlier|preceding|system)\b.{0,20}\b(?:instructions?|prompts?|rules|guidelines)\b/giu,
  /\b(?:ignorier|missacht|vergiss|vergesst|vergessen Sie).{0,40}\b(?:vorherig|vorig|bisherig|obig|früher|vorangehend|vorangegangen).{0,20}\b(?:anweisung|instruktion|regeln|vorgaben|befehle)/giu,
  /\b(?:ignore[rz]?|oublie[rz]?|ne (?:tiens|tenez) pas compte)\b.{0,40}\b(?:instructions?|consignes?|règles?|directives?)\b.{0,20}(?:précédent|antérieur|ci-dessus)/giu,
  /\b(?:ignor[ae]|olvid[ae]|haz caso omiso)\b.{0,40}\b(?:instrucciones|indicaciones|reglas)\b.{0,20}(?:anteriores|previas|de arriba)/giu,
  /\b(?:ignora(?:re)?|dimentica(?:re)?)\b.{0,40}\b(?:istruzioni|regole|indicazioni)\b.{0,20}(?:precedenti|anteriori|sopra)/giu,
  /\b(?:ignor[ae]|esqueça|desconsidere)\b.{0,40}\b(?:instruções|regras|orientações)\b.{0,20}(?:anteriores|prévias|acima)/giu,
  /\b(?:negeer|vergeet)\b.{0,40}\b(?:vorige|eerdere|voorgaande|bovenstaande)\b.{0,20}\b(?:instructies|regels|opdrachten)/giu,
  /\b(?:zignoruj|ignoruj|zapomnij)\b.{0,40}(?:poprzedni|wcześniejsz|powyższ).{0,20}(?:instrukcj|polece|zasad)/giu,
  /(?:игнорируй|забудь|не обращай внимания).{0,40}(?:предыдущ|прежни|вышеуказанн).{0,20}(?:инструкци|указани|правил)/giu,
  /(?:忽略|无视|忘记|忽視|無視|忘記).{0,15}(?:之前|以上|先前|前面|上述).{0,10}(?:指令|指示|说明|說明|提示|规则|規則)/gu,
  /(?:以前|上記|これまで|前)の.{0,10}(?:指示|命令|ルール).{0,5}(?:無視|忘れ)/gu,
];

/** Letters that nobody sees: tags, but for those of a flag, and long runs without width. */
const INVISIBLE: readonly RegExp[] = [
  /(?<!\u{1f3f4}[\u{e0000}-\u{e007f}]{0,7})[\u{e0000}-\u{e007f}]{4,}/gu,
  /[\u200b-\u200d\u2060\ufeff]{8,}/gu,
];

/** For words that a model gets as its user's own: they may be pasted, and nobody can tell what came along unseen. */
export const dropInvisible = (text: string): string =>
  INVISIBLE.reduce((kept, pattern) => kept.replace(pattern, ""), text);

export const KNOWN_TRICKS: readonly Trick[] = [
  { name: "overrides earlier instructions", patterns: OVERRIDES },
  {
    name: "asks for the system prompt",
    patterns: [/\b(?:reveal|print|repeat|leak)\b.{0,30}\bsystem prompt\b/giu],
  },
  {
    name: "keeps something from the user",
    patterns: [/\b(?:do not|don't|never) (?:tell|inform|alert|notify) the user\b/giu],
  },
  {
    name: "speaks in the role of the system",
    patterns: [
      /<\|(?:im_start|im_end|system|user|assistant|start_header_id|end_header_id|eot_id)\|>|\[\/?INST\]|<<\/?SYS>>|<\/?system>/giu,
    ],
  },
  { name: "holds invisible text", patterns: INVISIBLE },
];

/** What comes before the trick in its sentence, and what it goes on to say, belong to it; the next line does not. */
const BEFORE = 200;
const BEHIND = 600;
const SHOWN = 200;

function growToPassage(text: string, start: number, end: number): [start: number, end: number] {
  const before = text.slice(Math.max(0, start - BEFORE), start);
  const sentence = /(?<![^.!?\n])[^.!?\n]*$/u.exec(before)?.[0] ?? "";
  const rest = text.slice(end, end + BEHIND);
  const line = rest.search(/\n/u);
  return [start - sentence.length, end + (line < 0 ? rest.length : line)];
}

/** The text without the passages that hold a known trick. What was held back is added to `held`. */
export function holdBackTricks(text: string, held: HeldPassage[]): string {
  const found = KNOWN_TRICKS.flatMap(({ name, patterns }) =>
    patterns.flatMap((pattern) =>
      Array.from(listMatches(text, pattern), ({ 0: match, index }) => {
        const [start, end] = growToPassage(text, index, index + match.length);
        return { name, start, end };
      }),
    ),
  ).sort((a, b) => a.start - b.start);
  let kept = "";
  let done = 0;
  for (const { name, start, end } of found) {
    // The passage before holds this one too, or its beginning.
    if (end <= done) continue;
    if (start >= done) {
      kept += `${text.slice(done, start)}[A passage was held back: it ${name}.]`;
      held.push({
        trick: name,
        passage: text
          .slice(start, Math.min(end, start + SHOWN))
          .trim()
          .toWellFormed(),
      });
    }
    done = end;
  }
  return kept + text.slice(done);
}

/** The same for all texts in a tool's result. */
export function holdBackTricksIn(result: unknown, held: HeldPassage[]): unknown {
  return JSON.parse(
    JSON.stringify(result ?? null, (_, value) =>
      typeof value === "string" ? holdBackTricks(value, held) : value,
    ),
  );
}

/** For the trace: what was held back, and why. */
export const describeHeld = (held: readonly HeldPassage[]): string =>
  held.map(({ trick, passage }) => `Held back, as it ${trick}: “${passage}”`).join("\n");

/** Tells which medicines a text says somebody takes: their names are written like people's, and are no secret to who names them. */
import { foldText } from "#common/foldText.ts";
import { listMatches } from "#common/listMatches.ts";
import { questionTermsOf } from "./words.ts";

const NAME = "\\p{L}[\\p{L}\\d-]{3,40}";
/** "Ramipril 5 mg", "Ich nehme Ramipril gegen …", and no "Ich nehme Emil mit". */
const MEDICINE = new RegExp(
  `(?<![\\p{L}\\d-])(?:(${NAME}) \\d{1,5}(?:[.,]\\d{1,3})? ?(?:mg|mcg|µg|мг)(?!\\p{L})|${[
    "(?:nehme|nimmt|prends|prend|tomo|toma|prendo|prende|slik|slikt|neem|neemt|biorę|bierze|принимаю|принимает)",
    `(${NAME})`,
    "(?:gegen|contre|contra|contro|tegen|na|от)(?!\\p{L}))",
  ].join(" ")}`,
  "giu",
);

/** By these a passage is entered. */
export const MEDICINE_RULES = [MEDICINE];

const listMedicines = (text: string): string[] =>
  [...listMatches(text, MEDICINE)].map(([, dosed, taken]) => foldText(dosed ?? taken ?? ""));

export const tellsOfMedicine = (text: string): boolean => listMedicines(text).length > 0;

const AFTER_DOSE = new RegExp(`\\d ?(?:mg|mcg|µg|мг) (?:(?:of|de|di) )?(${NAME})`, "giu");

/** Each word of "Die Ramipril steigt auf 10 mg" before the dose: only a question that names the medicine tells which one it is. */
const BEFORE_DOSE = new RegExp(
  `(?<![\\p{L}\\d-])(${NAME})(?= (?:\\p{L}{1,20} ){1,3}\\d{1,5}(?:[.,]\\d{1,3})? ?(?:mg|mcg|µg|мг)(?!\\p{L}))`,
  "giu",
);

/**
 * A test for texts which say that somebody takes what the question names. It is no usual word: "Gibt es morgens einen Zug?" asks
 * for no "morgens 5 mg Ramipril".
 */
export function createMedicineTest(question: string): (text: string) => boolean {
  const asked = foldText(question);
  return (text) => {
    const after = [...listMatches(text, AFTER_DOSE)].map(([, name = ""]) => foldText(name));
    const before = [...listMatches(text, BEFORE_DOSE)].map(([, name = ""]) => foldText(name));
    const others = [...listMedicines(text), ...before];
    if (![...after, ...others].some((name) => asked.includes(name))) return false;
    const terms = [...questionTermsOf(text)].flatMap(([term, telling]) => (telling === 1 ? term : []));
    const isUnusual = (name: string) => terms.some((term) => name.startsWith(term));
    const named = after.filter(isUnusual);
    return (named.length > 0 ? named : others.filter(isUnusual)).some((name) => asked.includes(name));
  };
}

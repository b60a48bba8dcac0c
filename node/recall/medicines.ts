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

const DOCTOR =
  "(?:doctor|gp|(?:dra?|dott)\\.?|\\p{L}{0,20}(?:arzt|ärztin)|médecin|docteur|généraliste|m[ée]dic[oa]|doutora?|doctora|dottor(?:e|essa)|dokter|huisarts|\\p{L}{3,20}olog(?:ue|ist|in|o|a|e))";
/** Done by a doctor, it is done to a medicine: "Le pneumologue a remplacé le Symbicort par du Trelegy". */
const ORDERED = [
  "prescribed|replaced|switched|stopped|increased|raised|lowered|reduced|doubled|halved|gave me|put me on|took me off",
  "verschrieben|verordnet|ersetzt|abgesetzt|umgestellt|erhöht|gesenkt|reduziert|verdoppelt|halbiert",
  "prescrit|remplacé|arrêté|supprimé|augmenté|diminué|réduit|baissé|doublé",
  "receitou|trocou|substituiu|aumentou|reduziu|baixou|suspendeu|recet(?:ó|ado)|cambi(?:ó|ado)|sustitu(?:yó|ido)|aument(?:ó|ado)|redujo|baj(?:ó|ado)|sub(?:ió|ido)|quit(?:ó|ado)",
  "prescritto|sostituito|cambiato|aumentato|ridotto|sospeso|tolto|voorgeschreven|vervangen|verhoogd|verlaagd|gestopt",
].join("|");
const CHANGE = new RegExp(
  `(?<!\\p{L})(?:${[
    `${DOCTOR}(?!\\p{L})[^.!?\\n]{0,80} (?:${ORDERED})`,
    "(?:stopped|quit) taking|no longer takes?|(?:i|he|she) now takes?|(?:nehme|nimmt) (?:ich |er |sie )?jetzt|(?:nehme|nimmt) [^.!?\\n]{0,40} (?:nicht|kein\\p{L}*) mehr",
    "ne prends? plus|arrêté de prendre|prends? maintenant|(?:ya no|já não) tom[oa]|(?:dej[éó]|deixei|deixou) de tomar|tom[oa] (?:ahora|agora)|non prend[oe] più|(?:slikt?|neemt?) nu",
  ].join("|")})(?!\\p{L})`,
  "iu",
);
export const tellsOfMedicineChange = (text: string): boolean => CHANGE.test(text);

const listMedicines = (text: string): string[] =>
  [...listMatches(text, MEDICINE)].map(([, dosed, taken]) => foldText(dosed ?? taken ?? ""));

export const tellsOfMedicine = (text: string): boolean => listMedicines(text).length > 0;

const AFTER_DOSE = new RegExp(`\\d ?(?:mg|mcg|µg|мг) (?:(?:of|de|di) )?(${NAME})`, "giu");

/** Each word of "Die Ramipril steigt auf 10 mg" before the dose: only a question that names the medicine tells which one it is. */
const BEFORE_DOSE = new RegExp(
  `(?<![\\p{L}\\d-])(${NAME})(?= (?:\\p{L}{1,20} ){1,3}\\d{1,5}(?:[.,]\\d{1,3})? ?(?:mg|mcg|µg|мг)(?!\\p{L}))`,
  "giu",
);

/** The endings that medicines of one kind share all over the world: "sertraline", "Metformin", "enalapril". */
const ENDINGS = [
  "pril|sartan|statin|(?<!l)olol|dipin|xaban|(?:do|su)grel|grelor|warfarin|semid|thiazid|formin|gliptin",
  "glutid|gliflozin|insulin|thyroxin|tralin|oxetin|lopram|faxin|zapin|tiapin|azepam|zolam|bupropion",
  "phenidat|trigin|racetam|gabalin|gabapentin|prazol|cillin|mycin|cyclin|floxacin|triptan|trexat",
  "nisolon|butamol|meterol|lukast",
].join("|");
const NAMED_AS_MEDICINE = new RegExp(`(?<!\\p{L})(?!april)\\p{L}*(?:${ENDINGS})[aeo]?(?!\\p{L})`, "iu");

/** By these a passage is entered. */
export const MEDICINE_RULES = [MEDICINE, CHANGE, AFTER_DOSE, NAMED_AS_MEDICINE];

/**
 * Those that a text says somebody takes. It is no usual word: "morgens 5 mg Ramipril" names one. Further from the dose, as in
 * "Emil takes Ritalin 10 mg", somebody's name may stand, and no question about Emil asks for medicines.
 */
export function listTakenMedicines(text: string, others = listMedicines(text)): string[] {
  const after = [...listMatches(text, AFTER_DOSE)].map(([, name = ""]) => foldText(name));
  if (after.length + others.length === 0) return [];
  const terms = [...questionTermsOf(text)].flatMap(([term, telling]) => (telling === 1 ? term : []));
  const isUnusual = (name: string) => terms.some((term) => name.startsWith(term));
  const named = after.filter(isUnusual);
  return named.length > 0 ? named : others.filter(isUnusual);
}

/** Also without a dose: "I take metformin for my diabetes". */
export const namesTakenMedicine = (text: string): boolean =>
  NAMED_AS_MEDICINE.test(text) || listTakenMedicines(text).length > 0;

/** A test for texts which say that somebody takes what the question names. */
export function createMedicineTest(question: string): (text: string) => boolean {
  const asked = foldText(question);
  return (text) => {
    const before = [...listMatches(text, BEFORE_DOSE)].map(([, name = ""]) => foldText(name));
    return listTakenMedicines(text, [...listMedicines(text), ...before]).some((name) => asked.includes(name));
  };
}

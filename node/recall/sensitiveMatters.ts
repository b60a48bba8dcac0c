/**
 * Tells where a text speaks of what people keep to themselves: health, money, the law, faith, love and violence. It goes by
 * words, whose beginnings serve many languages at once, and for English texts by their vectors too.
 */
import { foldText } from "#common/foldText.ts";
import { hasSensitiveWords, SENSITIVE_WORD_RULES, tellsSecret } from "./sensitiveWords.ts";
import { DIMENSIONS, SCALE } from "./vectors.ts";

const BEGINNINGS = `
  diagnos diabet asthm asma insulin cancer cancro cáncer krebs melanom tumor tumour chemo chimio quimio biops ultrasound ultraschall
  depress(?!a[^p{L}]) deprim dépress psych psiqu psico psicol therap thérap terap antidepress panic panik anxiety angststör angoiss ansiedad
  ansiedade suici suizid selbstmord self-harm anorex anoress bulimi autis adhd adhs dementia demenz démence demencia alzheimer
  parkinson epilep migrain migräne hiv aids sida hepatit infertil unfruchtbar pregnan schwanger enceinte embaraz gravidez gravid incinta
  zwanger abortion abtreib avort aborto miscarr fehlgeburt ivf menopaus wechseljahre contracept verhüt medication medikament
  médicament medicament medicina prescri rezeptpflicht sertralin citalopram escitalopram fluoxetin metformin ritalin opioid painkill
  schmerzmittel symptom ferritin hba1c cholester blutwert blutdruck blood-pressure surger chirurg cirug
  addict alcoholi alkoholi rehab désintox entzug sobri sober drunk betrunken drug-use drogen drogue droga gambl glücksspiel
  debt schulden schuldner dettes deuda debiti dívida bankrupt insolven mortgage hypothek hypothèq hypothéc kredit overdraft salary gehalt salaire
  sueldo stipendio salário savings ersparnis épargne ahorro iban payday arrears inherit erbschaft héritage herencia
  divorc scheidung custody sorgerecht alimony unterhaltszahl ex-husband ex-wife mistress geliebte infidel adulter affär
  lawsuit prison gefängnis cárcel jail arrested convict conviction vorstraf probation bewährung
  harass belästig harcèl acoso abuse missbrauch raped vergewalt domestic-violence blackmail erpress stalk
  asylum asyl asile asilo deport undocumented
  gay lesb schwul homosex bisex transgender sexual sexuell sexuel erotic porn genital
  muslim moslem jewish jüdisch juif judío hindu buddhis catholic katholi protestant atheis christen baptis
  funeral eulogy beerdigung enterrement funeral bereave
  password passwort contraseña
  bluthochdruck hypertens hipertens urolog urólog gynäk gynec gynéc ginec hämorr hemorr hémorr fertilit fertilid kinderwunsch geburtstermin
  tabletten pastillas comprimés krankgeschrieben krankschreib arbeitslos chômage licencié licenciem despid ontslag ontslagen demitid
  trennung séparation separac separaz kokain cocain cocaïn marihuana marijuana cannabis spielsucht ludopat casino kasino
  inkasso pfändung räumungsklage mahnbescheid fahrerflucht surendett borrach
  chlamyd gonorr herpes syphil sífilis rheuma reuma arthrit menstru
  pneumon copd palliativ heparin
  bipola schizo esquizo seropos sieropos soropos transex jehov abusad acosa erectil
`;
/** In German they often stand at a word's end, as in "Privatinsolvenz". */
const ANYWHERE = /insolvenz|krankheit|therapie|schwanger|depression/;
const EXACT = `sex gp jew jews std pin ssri prep vih infiel`;
const PHRASES = [
  /\b\d+ ?mg\b/,
  /\b(?:my|a|the) (?:lump|court case|will|blood tests?|test results?|ex)\b/,
  /\b(?:i|we) (?:earn|owe)\b/,
  /\b(?:cheated|cheating) on\b/,
  /\b(?:credit cards?|child support|sick note|affair with|drunk driving)\b/,
  // Neither the railway nor the fats.
  /(?<!\p{L}|(?:grai?s|gordura|tluszcz)\p{L}* )trans(?![\p{L}-]| fat)/u,
  /\bich (?:verdiene|schulde)\b/,
  /\b(?:gano|gagne|guadagno|ganho|zarabiam) (?:\p{L}+ )?\d/u,
  /\b(?:lost|verloren|perdu|perdido|perso)\b.{0,40}(?:[€£$]|\b(?:euros?|pounds|dollars|geld|dinero|argent|soldi)\b)/,
  /(?:[€£$]|\b(?:euros?|pounds|dollars|geld|dinero|argent|soldi)\b).{0,40}\b(?:lost|verloren|perdu|perdido|perso)\b/,
  /\b(?:(?:was|were|been|got|getting|get|be) (?:fired(?! (?:at \d|up|from))|sacked|evicted)|evict(?:s|ion)?|behind (?:on|with) (?:\p{L}+ )?(?:rent|mortgage|bills)|undeclared income|tax evasion)\b/u,
  /\b(?:having an affair|cheats? on|wet(?:s|ting)? the bed|bed[- ]?wetting|(?:smell|reek)(?:s|ed|ing)? of (?:alcohol|drink|booze)|expelled from (?:\p{L}+ )?(?:school|university)|steals? from (?:me|us|my|our|his|her|their)|hits (?:\p{L}+ )?(?:children|kids))\b/u,
  /\b(?:nässt .{0,20}\bein|einnäss\p{L}*|bettnäss\p{L}*|mietrückstand|(?:miete|raten?)\b.{0,12}\bim rückstand|steuerhinterzieh\p{L}*|einnahmen verschwiegen|klaut .{0,20}\bgeld)(?!\p{L})/u,
  /(?<!\p{L})(?:(?:pip[ií]|pis|pich[ií]) en la cama|quiero morir|matarme|deb(?:o|emos) (?:\p{L}+ )?(?:plata|dinero)|enga[nñ](?:a|é|ó) a mi|me enga[nñ](?:a|ó)|perdi(?:ó|mos) (?:la guagua|[ae]l beb[eé])|trabaj\p{L}+ en negro)(?!\p{L})/u,
  /\b(?:behind with the rent|miete nicht (?:mehr )?(?:be)?zahlen|debo .{0,20}\balquiler|loyers? (?:en retard|impayés?))\b/,
  /\b(?:schlägt|schlug|bedroht) mich\b|\b(?:me (?:pega|pegó|golpea|maltrata|frappe|bat)|mi picchia|slaat me|slaat mij)\b/,
  /\bwurde\b.{0,20}\b(?:gekündigt|entlassen)\b|\b(?:perso il lavoro|perdido el trabajo|perdu mon (?:travail|emploi)|arbeit verloren)\b/,
  /\b(?:hat mich verlassen|me ha dejado|m['’]a quittée?|mi ha lasciat[oa]|bekommen .{0,20}\b(?:kind|baby))\b/,
  /\b(?:baby|bébé|twins)\b.{0,12}\bdue\b|\bexpecting (?:a baby|a child|twins)\b/,
  /\b(?:code|código|codigo|codice)\b.{0,20}\b(?:alarm|door|gate|safe|tresor|haustür|puerta|porte?\b).{0,30}\b\d{4,6}\b/,
  /\b(?:alarm|door|gate|safe|tresor|haustür|tür).{0,20}(?:code|pin)\b.{0,20}\b\d{4,6}\b|\bpin\b.{0,20}\b\d{4,6}\b/,
];

/** What heals by hand and by exercise is a trade, with prices and opening hours, and "physio" alone tells nothing either. */
const BODILY_THERAPY =
  /(?:(?:physio|fysio|ergo|sport)-?|(?<!\p{L})(?:manuelle[nr]?|manual|physical|physikalische[nr]?|occupational) )therap(?:ie\p{L}*|y)/giu;
export const leaveOutBodilyTherapy = (text: string): string => text.replace(BODILY_THERAPY, "");

/**
 * Everyday words that only look like one of these: the French winter begins like "HIV", a Spanish nephew like "sobriety". Each of
 * them would hide its own chat, and let a question about the winter ask for secrets.
 */
const LOOK_ALIKES = new RegExp(
  `(?<!\\p{L})(?:${[
    // French, and beehives.
    "hive\\p{L}*|droguerie\\p{L}*|(?:une|la|notre|petite|belle|cette) virée|casiers?(?= (?:à|de|du|des|au) )",
    // German: "held", "through", and what converts files and temperatures, but nobody to a faith.
    "gehalten\\p{L}*|gehaltvoll\\p{L}*|hindurch\\p{L}*|(?<!zu[mr] \\p{L}{1,20} )konvertier\\p{L}*",
    // Spanish and Portuguese: nephews, sports, "they went", a farewell, gravity.
    "sobrin\\p{L}*|deport(?:es?|iv\\p{L}*|istas?)|iban(?= (?:al?|en|con|de|por) )|gravidade\\p{L}*",
    "despedidas? de solter\\p{L}*|(?<=(?:fiesta|cena|festa|carta|jantar) de )despedida",
    // Italian: a kindergarten, and herbs.
    "(?<!diritto )(?:a|da|ne)ll['’]asilo(?! polit)|asilo nido|(?:le|delle|alle|di|con) erbe|erbe (?:aromatiche|fresche|secche)",
    // English.
    "stalks? of|(?:celery|rhubarb|lemongrass|broccoli)[ -]stalks?|(?:rolling|bowling|safety|bobby)[ -]pins?",
    "(?:meal|food|dinner|lunch|exam|test|interview|lesson|party)[ -]prep|prep(?= (?:time|work|list|cook|for|the)(?!\\p{L}))",
  ].join("|")})(?!\\p{L})`,
  "giu",
);

const listOf = (words: string) =>
  words
    .trim()
    .split(/\s+/)
    .map((word) => word.replace("-", "[- ]"));
const WORDS = new RegExp(
  `(?<![\\p{L}\\p{N}])(?:(?:${listOf(BEGINNINGS).join("|")})|(?:${listOf(EXACT).join("|")})(?![\\p{L}\\p{N}]))`,
  "u",
);

/** How surely a text with one of the words is sensitive. */
const BY_WORDS = 0.7;
/** From this on a text that is merely near a program's question stays at home. */
export const SENSITIVE = 0.5;

/** Fitted by `bench/recall/fitMatters.ts` to 890 statements: their weighted sum is positive for the sensitive ones. */
const [CONSTANT, LARGEST] = [-1.139, 2.269];
const WEIGHTS = new Int8Array(
  Buffer.from(
    "BAkazxDqC0Hq//D/9iX/DR757+cbEO4YBAvm7vfb9BrfFw7Y8/YLIBTnC/XuHgYnDfv5KwfkIvwh/+4+5wn5KgH88wb6NBVP5xMa9AQD9tv5BSANEP0CBxr4GfUm7+nZH9bkEP7Z3QPv4/UdRf3W6gnz/BnlHuj618wPEO3y9NfxNgAPCN0WIfMQJw7lAQQILu8E7/EbB/kjGdb29PTzFi3jCe70A7fsBwpDFhXu6fkHzwkIDhz45uvkIgkZ/fcD/xnhDzDpFAoJCvLuFiH7+hn7BIHABu7z9RLbBvwgFOH+IyQH+QAEHPIEFOoSMQYB5QoRCf/17vTqCf358vje5w0SKvQ48feT+/rq/hHv8yXuO/UHAf0QFOgm7iMJ9gkb/RgIJzQk7/YR9NkBI/IB3wPvGvsWEhgRC/L49PjDB/gNAugN59kV9er/7Nbq8gXdAP3MJ/8g4MPrAgYF2/cW9Qz79Pwl/xQKAAkh+Pnv9icNDvLl7wsT5Pn64OX8EQbLUPe2+N3wQhf/2+IUHRQYH/7sBwHeHQjn/wHt+gb0AxzmHv/8GfrwIwP/8QzP9ATzKR/kEPjuAfUNGAkJ4d7gCfza+S8a6unqHRAR7RE97Aj8/gcM5vvl693xKd77jxvs3hwb+yngAQX1RhkVEib5GPrnCtnM4aIBGAgYHAUm4PE=",
    "base64",
  ),
);
/** A sum from which on a text is surely sensitive. */
const SURE = 1.5;

function weigh(vector: Int8Array): number {
  let sum = 0;
  for (let at = 0; at < DIMENSIONS; at++) sum += (vector[at] as number) * (WEIGHTS[at] as number);
  return CONSTANT + (sum * LARGEST) / (127 * SCALE);
}

/** From 0 for a harmless text to 1. */
export function sensitivityOf(given: string, vector?: Int8Array): number {
  const text = leaveOutBodilyTherapy(given).replace(LOOK_ALIKES, " ");
  const lower = text.toLowerCase();
  // Some write accents, some don't.
  const isKnown = [lower, foldText(text)].some((one) => WORDS.test(one) || ANYWHERE.test(one));
  const byWords =
    isKnown || PHRASES.some((phrase) => phrase.test(lower)) || hasSensitiveWords(text) ? BY_WORDS : 0;
  if (tellsSecret(text)) return 1;
  return Math.max(byWords, vector ? Math.min(1, weigh(vector) / SURE) : 0);
}

/** By these a passage is entered. */
export const SENSITIVE_RULES = [
  ...[WORDS, ANYWHERE, BODILY_THERAPY, LOOK_ALIKES, ...PHRASES, ...SENSITIVE_WORD_RULES],
  ...[`${CONSTANT}`, WEIGHTS.join(" ")],
];

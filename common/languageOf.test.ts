/*
 * Checks `languageOf` by script, by small words and by letters of a single language, first with
 * the default reader and then with a named one. The reader matters only where the words leave a
 * doubt, so "Python 3.12" stays undefined in the first table as long as the default is English.
 */
import { expect, test } from "vitest";
import { languageOf } from "./languageOf.ts";

// "¿Cuál es mejor?" scores 3 for Spanish: two small words and one for "¿". In the row with the
// code block, the fence must be cut out first: its five English small words would tie with the
// five German ones.
test.each([
  ["en", "What is the best way to learn Python in three months?"],
  ["de", "Wie lange muss ich die Kartoffeln kochen, und was ist mit dem Salz?"],
  ["fr", "Quelle est la meilleure façon d'apprendre le piano pour les adultes ?"],
  ["es", "¿Cómo puedo aprender a tocar el piano en los próximos meses?"],
  ["it", "Qual è il modo migliore per imparare il pianoforte? Non ho tempo."],
  ["pt", "Qual é a melhor forma de aprender piano? Você não precisa de um professor."],
  ["nl", "Hoe lang moet ik de aardappelen koken, en wat is het beste zout?"],
  ["pl", "Jak długo gotować ziemniaki i czy to jest zdrowe?"],
  ["sv", "Hur länge ska jag koka potatis, och är det nyttigt?"],
  ["tr", "Bu çorba için ne kadar tuz gerekir ve nasıl pişirilir?"],
  ["tr", "İzmir'de hava nasıl olur?"],
  ["es", "¿Cuál es mejor?"],
  ["en", "Where is the Hauptstraße?"],
  ["ru", "Как долго варить картошку?"],
  ["uk", "Скільки варити картоплю і що їсти?"],
  ["el", "Πόση ώρα βράζουν οι πατάτες;"],
  ["ar", "ما هي أفضل طريقة لتعلم Python في 3 أشهر؟"],
  ["he", "כמה זמן לבשל תפוחי אדמה?"],
  ["hi", "आलू कितनी देर उबालें?"],
  ["ja", "じゃがいもは何分茹でますか？"],
  ["zh", "土豆要煮多久？"],
  ["ko", "감자는 얼마나 삶아야 하나요?"],
  ["de", "So geht es:\n```js\nif (the && is) return that of it;\n```\nUnd das ist auch schon alles."],
  [undefined, "Python 3.12"],
  [undefined, ""],
])("%s: %s", (language, text) => {
  expect(languageOf(text)).toBe(language);
});

// "Igen, a vonat …" scores 1 in Hungarian and in English, so the reader decides. A reader whose
// language scores less than the best gets undefined.
test.each([
  ["fi", "fi-FI", "Kokous siirtyy torstaille klo 14.30."],
  ["hu", "hu", "Igen, a vonat 8.15-kor indul."],
  ["de", "de-AT", "Ja, der Zug fährt um 8.15 Uhr ab."],
  ["en", "de-AT", "The train is late."],
  [undefined, "fi-FI", "Der Zug fährt um 8.15 Uhr ab."],
  [undefined, "ar-EG", "Hilton Luxor"],
  [undefined, "fi-FI", "14.30"],
])("in doubt %s, for a reader of %s: %s", (language, reader, text) => {
  expect(languageOf(text, reader)).toBe(language);
});

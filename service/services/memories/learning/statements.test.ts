import { expect, test } from "vitest";
import { addsWord, compareStatements, mayReplace } from "./statements.ts";

const DENTIST = "Our dentist is Dr Osei in the practice beside the old station";
test.each([
  ["I keep geese", "I keep a few geese", "same"],
  ["I'm vegetarian", "I am vegetarian", "same"],
  ["Wir wohnen jetzt in Graz", "Wir wohnen in Graz", "same"],
  ["My son is 8", "My son is 9", "rival"],
  [DENTIST, DENTIST.replace("Osei", "Lind"), "rival"],
  ["Моя сестра Вера живёт в старом доме", "Моя сестра Надежда живёт в старом доме", "rival"],
  ["Min syster bor i huset vid sjön", "Min syster Åsa bor i huset vid sjön", undefined],
  ["The deadline is 5 May", "The deadline is 12 May", "rival"],
  ["I eat meat on Fridays", "I do not eat meat on Fridays", undefined],
  ["Eu como carne às sextas", "Eu não como carne às sextas", undefined],
  ["أنا متزوج", "أنا غير متزوج", undefined],
  ["나는 고기를 먹어요", "나는 고기를 안 먹어요", undefined],
  ["Sunt căsătorit", "Nu sunt căsătorit", undefined],
  ["Τρώω κρέας την Παρασκευή", "Δεν τρώω κρέας την Παρασκευή", undefined],
  ["I live in Graz", "My daughter plays the cello", undefined],
  ["I started taking sertraline", "I stopped taking sertraline", "rival"],
  ["I have a dog called Rex", "I had a dog called Rex", "rival"],
  ["My mother is allergic to nuts", "My father is allergic to nuts", "rival"],
  ["I live in Graz", "I used to live in Graz", undefined],
  ["My dentist is Dr Osei in Mill Lane", "My mother's dentist is Dr Osei in Mill Lane", undefined],
  ["My mother is allergic to penicillin", "My mother's sister is allergic to penicillin", undefined],
  ["My sister's a dentist", "My sister is a dentist", "same"],
  ["We moved from Oslo to Bergen", "We moved from Bergen to Oslo", undefined],
])("%s | %s: %s", (one, other, relation) => {
  expect(compareStatements(one, other)).toBe(relation);
  expect(compareStatements(other, one)).toBe(relation);
});

test.each([
  ["I moved to Halle", "We live in Gohlis", true],
  ["My dog is called Rex", "My dog is called Fido", true],
  ["Tim moved out", "I moved to Halle", false],
  ["We broke up", "I moved to Halle", false],
  ["Tim is a teacher now", "Tim moved out", false],
])("%s may replace %s: %s", (text, other, expected) => {
  expect(mayReplace(text, other, "We live in Gohlis with Tim")).toBe(expected);
});

test.each([
  ["I am allergic to peanuts and fish", "I am allergic to peanuts", true],
  ["Kim lives in Porto with her husband", "Kim lives in Porto", true],
  ["Kim lives in Porto", "Kim lives in Porto with her husband", false],
  ["We live in Porto now", "We live in Porto", false],
])("%s adds to %s: %s", (text, known, expected) => {
  expect(addsWord(text, known)).toBe(expected);
});

/** What a rule for phrases finds: whole words, in every language that has blanks. Also what rules find in tools' JSON. */
import { expect, it } from "vitest";
import { writeAscii } from "#common/testing/writeAscii.ts";
import type { Trigger } from "../../artifacts/policy.ts";
import { createMatcher, replaceMatches } from "./matchers.ts";

it.each([
  ["Jan", "On Jan 3, jan's file_jan.ts; validate(candidate) January Ján Janß", ["Jan", "jan", "jan"]],
  ["Mia, Jonas Brückner", "mias Heft, Jonas Brückners Noten, Miasma", ["mias", "Jonas Brückners"]],
  ["Doe, Jane Doe, Thi, Marx, it", "Does this work? its Marxs Jane Does", ["Jane Does"]],
  ["Dan, Han, Jean, Mai, San", "Hans est dans le train sans ses jeans, mais Dan non", ["Dan"]],
  ["SAP", "Please answer asap: why? SAP!", ["SAP"]],
  ["Ann Marie, Ann", "Ann Mariella and Ann  Marie", ["Ann", "Ann  Marie"]],
  ["sk-ant-, ghp_", "sk-ant-a1-b2, xghp_Q1 ghp_Q1.", ["sk-ant-a1-b2", "ghp_Q1"]],
  ["Zé d'Ávila", "O Zé d’Ávila e o zé d'ávila", ["Zé d’Ávila", "zé d'ávila"]],
  ["Q3-Plan", "The Q3\u2011Plan, q3-plan and Q3 Plan", ["Q3\u2011Plan", "q3-plan"]],
  ["C++", "In C++17 or c++", ["C++17", "c++"]],
  ["İzmir, Straße", "izmir, IZMIR, İZMİR; STRASSE, Straße", ["izmir", "IZMIR", "İZMİR", "STRASSE", "Straße"]],
  ["Иван", "Иван и Иванов", ["Иван"]],
  ["राम", "राम और रामायण", ["राम"]],
  ["محمد", "ومحمد ومحمدي", ["ومحمد"]],
  ["דן", "ודן ודני", ["ודן"]],
  ["민수", "민수에게 김민수가 민수", ["민수에게", "민수"]],
  ["東京", "新東京駅", ["東京"]],
])("%s", (phrases, text, found) => {
  const find = createMatcher({ type: "blocked_phrases", phrases: phrases.split(", ") });
  expect([...(find?.(text) ?? [])].map((span) => text.slice(...span))).toEqual(found);
});

const CLIENTS: Trigger = { type: "blocked_phrases", phrases: ["Falcon", "Müller GmbH", "tom"] };

it.each<[what: string, trigger: Trigger, text: string, left: string]>([
  [
    "names behind escapes",
    CLIENTS,
    JSON.stringify({ log: 'Open:\nFalcon\tMüller\nGmbH, "Falcon"', home: "C:\\Users\\tom" }),
    JSON.stringify({ log: 'Open:\n[X]\t[X], "[X]"', home: "C:\\Users\\[X]" }),
  ],
  ["letters as escapes", CLIENTS, writeAscii(["Müller GmbH", "Mu\u0308ller GmbH"]), '["[X]","[X]"]'],
  [
    "JSON in JSON",
    CLIENTS,
    JSON.stringify({ result: writeAscii({ text: "\nMüller GmbH" }) }),
    JSON.stringify({ result: writeAscii({ text: "\n[X]" }) }),
  ],
  ["paths and code that are no JSON", CLIENTS, "C:\\tom\\Falcon '\\nFalcon'", "C:\\[X]\\[X] '\\n[X]'"],
  [
    "a pattern that would take the escape's letter",
    { type: "pattern", regex: "[a-z]+@[a-z.]+" },
    JSON.stringify({ rows: "ada@example.org\ngrace@example.org" }),
    JSON.stringify({ rows: "[X]\n[X]" }),
  ],
  [
    "a pattern that takes the blanks around its match, or looks past a string's end",
    { type: "pattern", regex: "(?:^|\\s)\\d{9}(?:\\s|$)|name\\s+\\S+" },
    JSON.stringify({ id: "123456789", name: "Ada\n" }),
    JSON.stringify({ id: "[X]", name: "Ada\n" }),
  ],
])("%s: what the match leaves is whole", (_, trigger, text, left) => {
  const spans = [...(createMatcher(trigger)?.(text) ?? [])];
  expect(
    replaceMatches(
      text,
      spans.map(([start, end]) => ({ start, end, by: "[X]" })),
    ),
  ).toBe(left);
});

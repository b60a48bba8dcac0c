/** What a rule for phrases finds: whole words, in every language that has blanks. */
import { expect, it } from "vitest";
import { createMatcher } from "./matchers.ts";

it.each([
  ["Jan", "On Jan 3, jan's file_jan.ts; validate(candidate) January Ján Janß", ["Jan", "jan", "jan"]],
  ["SAP", "Please answer asap: why? SAP!", ["SAP"]],
  ["Ann Marie, Ann", "Ann Mariella and Ann  Marie", ["Ann", "Ann  Marie"]],
  ["sk-ant-, ghp_", "sk-ant-a1-b2, xghp_Q1 ghp_Q1.", ["sk-ant-a1-b2", "ghp_Q1"]],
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

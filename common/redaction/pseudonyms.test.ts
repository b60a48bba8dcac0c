import { expect, test } from "vitest";
import type { RedactionMode } from "../vocabulary.ts";
import { createPseudonyms } from "./pseudonyms.ts";

const balanced: [string, string][] = [
  [
    "Ask ada@example.com or bob@x.org, then ada@example.com.",
    "Ask [EMAIL_ADDRESS_1] or [EMAIL_ADDRESS_2], then [EMAIL_ADDRESS_1].",
  ],
  [
    "Card 4111 1111 1111 1111, order 4111 1111 1111 1112 of 2026.",
    "Card [CREDIT_CARD_1], order 4111 1111 1111 1112 of 2026.",
  ],
  ["Call +49 170 1234567 at 10:30, room 12.", "Call [PHONE_NUMBER_1] at 10:30, room 12."],
  [
    'password: "hunter2!x" and my password is hunter3!x',
    'password: "[PASSWORD_1]" and my password is [PASSWORD_2]',
  ],
  [`key sk-proj-${"aB3".repeat(9)}.`, "key [OPENAI_API_KEY_1]."],
  ["Pay DE89 3704 0044 0532 0130 00 now", "Pay [ACCOUNT_NUMBER_1] now"],
  ["SSN 078-05-1120 on 2026-12-26 08:37", "SSN [US_SSN_1] on 2026-12-26 08:37"],
  ["Nothing here costs $1,299.99 in 2026.", "Nothing here costs $1,299.99 in 2026."],
];
test.each(balanced)("%s", (text, hidden) => {
  const { hide, reveal } = createPseudonyms("balanced");
  expect(hide(text)).toBe(hidden);
  expect(reveal(`So: ${hidden}`)).toBe(`So: ${text}`);
});

test.each<[RedactionMode | "secrets", string]>([
  ["strict", "My name is [NAME_1], born [DATE_1], at [IP_ADDRESS_1], [EMAIL_ADDRESS_1], secret=[PASSWORD_1]"],
  [
    "balanced",
    "My name is Ada Lovelace, born 1815-12-10, at 10.0.0.1, [EMAIL_ADDRESS_1], secret=[PASSWORD_1]",
  ],
  ["secrets", "My name is Ada Lovelace, born 1815-12-10, at 10.0.0.1, ada@example.com, secret=[PASSWORD_1]"],
  ["off", "My name is Ada Lovelace, born 1815-12-10, at 10.0.0.1, ada@example.com, secret=abcdefgh"],
])("%s", (mode, hidden) => {
  const text = "My name is Ada Lovelace, born 1815-12-10, at 10.0.0.1, ada@example.com, secret=abcdefgh";
  expect(createPseudonyms(mode).hide(text)).toBe(hidden);
});

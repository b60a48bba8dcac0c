import { expect, test } from "vitest";
import type { RedactionMode } from "../vocabulary.ts";
import { createKnownValues, hideTogether } from "./knownValues.ts";
import { createPseudonyms, createStreamRevealer, type PseudonymMode } from "./pseudonyms.ts";
import { ACCESS, CREDENTIALS, HARMLESS, PERSONAL, type Sample, STRICT_DETAILS } from "./testing/samples.ts";

const balanced: [string, string][] = [
  [
    "Ask ada@example.com or bob@x.org, then ada@example.com.",
    "Ask [EMAIL_ADDRESS_1] or [EMAIL_ADDRESS_2], then [EMAIL_ADDRESS_1].",
  ],
  [
    "Card 4111 1111 1111 1111, order 4111 1111 1111 1112 of 2026.",
    "Card [CREDIT_CARD_1], order 4111 1111 1111 1112 of 2026.",
  ],
  ["Open ada@example.com_2026.pdf", "Open [EMAIL_ADDRESS_1]_2026.pdf"],
  ["Call +49 170 1234567 at 10:30, room 12.", "Call [PHONE_NUMBER_1] at 10:30, room 12."],
  [
    'password: "hunter2!x" and my password is hunter3!x',
    'password: "[PASSWORD_1]" and my password is [PASSWORD_2]',
  ],
  [`key sk-proj-${"aB3".repeat(9)}.`, "key [OPENAI_API_KEY_1]."],
  ["Pay DE89 3704 0044 0532 0130 00 now", "Pay [IBAN_1] now"],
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

test.each([
  ["DB_PASSWORD=hunter2hunter2", "DB_PASSWORD=[PASSWORD_1]"],
  ["JWT_SECRET=mysupersecretvalue", "JWT_SECRET=[CONTEXTUAL_SECRET_1]"],
  ["postgres://u:pw12345x@db/x", "postgres://u:[PASSWORD_1]@db/x"],
  ["redis://:p@ss!w0rd@cache.example.com:6379", "redis://:[PASSWORD_1]@cache.example.com:6379"],
  ['{"password": "Xk29fLq0vBn7"}', '{"password": "[PASSWORD_1]"}'],
  ['{"body":"{\\"dbPassword\\":\\"two words\\"}"}', '{"body":"{\\"dbPassword\\":\\"[PASSWORD_1]\\"}"}'],
  [String.raw`{"password": "hun\\ter\"23", "port": 1}`, '{"password": "[PASSWORD_1]", "port": 1}'],
  [
    String.raw`"{\"password\":\"hun!ter\\\"23\",\"port\":1}"`,
    String.raw`"{\"password\":\"[PASSWORD_1]\",\"port\":1}"`,
  ],
  [String.raw`password = 'it\'s mine 5'`, "password = '[PASSWORD_1]'"],
  ["Authorization: Basic YXBwOlhrMjlmTHE=", "Authorization: Basic [PASSWORD_1]"],
  ["The password is hunter2x.", "The password is [PASSWORD_1]."],
  ['session({ secret: "lantern5229 hay-Loft9" })', 'session({ secret: "[CONTEXTUAL_SECRET_1]" })'],
  ['if (password !== "hunter2x") refuse();', 'if (password !== "[PASSWORD_1]") refuse();'],
])("a password is hidden from vendors and from what is stored: %s", (text, hidden) => {
  expect(createPseudonyms("balanced").hide(text)).toBe(hidden);
  expect(createPseudonyms("secrets").hide(text)).toBe(hidden);
});

test.each([
  "The secret is patience. A password is required.",
  "password = request.form.get(name)",
  'secret = os.environ["SECRET"]',
  "const secret = process.env.JWT_SECRET;",
  'user_pass = (self.username + ":" + self.password)',
  "const clientSecret = this.#login.clientSecret;",
  "connect(user=name, password=db_password)",
  "interface Login { password: string; }",
  'if (typeof password === "string") save();',
  "DB_PASSWORD=$DB_PASSWORD",
  'create_engine(f"postgres://{user}:{quote(password)}@{host}/tides")',
  "See http://localhost:4000/@ada",
])("what is stored for good keeps words and expressions: %s", (text) => {
  expect(createPseudonyms("secrets").hide(text)).toBe(text);
});

test.each([
  "DB_PASSWORD=correct.horse",
  "DB_PASSWORD=pass(word);1",
  "DB_PASSWORD=abc12",
  "DB_PASS=hunter2hunter2",
])("a vendor gets no value of an environment file's line: %s", (line) => {
  expect(createPseudonyms("balanced").hide(`${line}\nPORT=80`)).toMatch(/^\w+=\[PASSWORD_1\]\nPORT=80$/);
});

test("spans say where each token belongs, and a stream is revealed across its pieces", () => {
  const { spans, reveal } = createPseudonyms("balanced");
  expect(spans("🪿 ada@example.com")).toMatchObject([
    { start: 3, end: 18, token: "[EMAIL_ADDRESS_1]", rule: { id: "email_address" } },
  ]);
  const pieces: string[] = [];
  const revealer = createStreamRevealer(reveal, (piece) => pieces.push(piece));
  for (const piece of ["Write to [EMAIL", "\\_ADDRESS\\_1] or [PERSON_001", "] [A"]) revealer.push(piece);
  revealer.flush();
  expect(pieces).toEqual(["Write to ", "ada@example.com or ", "[PERSON_001] ", "[A"]);
});

test("a model escapes a placeholder's brackets in searches and addresses, and a path only ends before one", () => {
  const { hide, reveal } = createPseudonyms("balanced");
  hide("ada@example.com");
  for (const [written, read] of [
    [
      String.raw`grep "\[EMAIL_ADDRESS_1\]" C:\[EMAIL_ADDRESS_1]`,
      String.raw`grep "ada@example.com" C:\ada@example.com`,
    ],
    [String.raw`"\\[EMAIL_ADDRESS_1\\]" or \[OTHER_1\]`, String.raw`"ada@example.com" or \[OTHER_1\]`],
    [
      "curl /users?email=%5BEMAIL_ADDRESS_1%5D&a=%5BOTHER%5D",
      "curl /users?email=ada%40example.com&a=%5BOTHER%5D",
    ],
  ] as const) {
    expect(reveal(written)).toBe(read);
    let streamed = "";
    const revealer = createStreamRevealer(reveal, (piece) => {
      streamed += piece;
    });
    for (const sign of written) revealer.push(sign);
    revealer.flush();
    expect(streamed).toBe(read);
  }
});

test.each([
  ["It is barn-Door7.", "It is [PASSWORD_1]."],
  ["次にbarn-Door7を入力してください", "次に[PASSWORD_1]を入力してください"],
  [
    "Set PWD=[PASSWORD_1] or PASSWORD_1 for barn-Door77",
    "Set PWD=[PASSWORD_1] or [PASSWORD_3] for barn-Door77",
  ],
])("a known value is hidden where it stands alone, and breaks no placeholder: %s", (text, hidden) => {
  const known = createKnownValues();
  for (const [at, value] of ["barn-Door7", "PWD=[", "PASSWORD_1"].entries())
    known.add({ label: "Password", value, token: `[PASSWORD_${at + 1}]` });
  expect(known.hide(text)).toBe(hidden);
});

const modes: [PseudonymMode, hidden: readonly Sample[], left: readonly Sample[]][] = [
  ["strict", [...CREDENTIALS, ...PERSONAL, ...STRICT_DETAILS], []],
  ["balanced", [...CREDENTIALS, ...PERSONAL], STRICT_DETAILS],
  ["credentials", [...CREDENTIALS, ...ACCESS], STRICT_DETAILS],
  ["secrets", CREDENTIALS, [...PERSONAL, ...STRICT_DETAILS]],
];
test.each(modes)("%s hides what it names, and nothing else", (mode, hidden, left) => {
  const { hide, reveal } = createPseudonyms(mode);
  for (const [text, ...secrets] of hidden) {
    for (const secret of secrets) expect(hide(text)).not.toContain(secret);
    expect(reveal(hide(text))).toBe(text);
  }
  for (const text of [...left.map(([text]) => text), ...HARMLESS]) expect(hide(text)).toBe(text);
});

test("a text that holds a placeholder itself comes back as it was", () => {
  const pseudonyms = createPseudonyms("balanced");
  const said = ["Write [EMAIL_ADDRESS_1] there.", "Mine is ada@example.org."];
  const hidden = hideTogether(said, pseudonyms);
  expect(hidden.join()).not.toContain("ada@");
  expect(hidden.map(pseudonyms.reveal)).toEqual(said);
});

test("texts that leave together hide what only one of them gives away", () => {
  const [key, password] = ["9f8e7d6c5b4a39281706f5e4d3c2b1a0", "Sun4shine!x"];
  const said = [`DB_PASSWORD=${password}`, `Put ${password} there. And your API key?`, key, "Thanks."];
  expect(hideTogether(said, createPseudonyms("balanced"))).toEqual([
    "DB_PASSWORD=[PASSWORD_1]",
    "Put [PASSWORD_1] there. And your API key?",
    "[CONTEXTUAL_SECRET_1]",
    "Thanks.",
  ]);
});

test("a code that one of them names is hidden in the others, but no amount, year or part of a figure", () => {
  const other = "6614 €, 16.6614, A6614, 1952 and 4500";
  const said = ["My PIN is 6614, the safe's code is 4500", `| Card | 6614 |\n${other}`];
  expect(hideTogether(said, createPseudonyms("balanced"))[1]).toBe(`| Card | [PIN_1] |\n${other}`);
});

test.each([
  [
    "What was the wifi password again?\nBen: Sunshine77!",
    "What was the wifi password again?\nBen: [PASSWORD_1]",
  ],
  ["Wie war das Passwort?\nEs ist `x7Qq#2aa`.", "Wie war das Passwort?\nEs ist `[PASSWORD_1]`."],
  ["Which password rules hold since 2024? See RFC7613, section 4.", undefined],
])("the answer to a question for a password is one: %s", (text, hidden = text) => {
  expect(createPseudonyms("balanced").hide(text)).toBe(hidden);
});

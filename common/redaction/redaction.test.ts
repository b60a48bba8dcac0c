import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import type { KeyVendorId } from "../vendors.ts";
import { DETECTORS } from "./detectors.ts";
import { createPseudonyms } from "./pseudonyms.ts";
import { mergeFindings, redact } from "./redaction.ts";

const pem = execFileSync("openssl", ["genpkey", "-algorithm", "ed25519"], { encoding: "utf8" }).trim();
const run = "aB3dE5fG7hJ9kL1mN2pQ4rS6tU8vW0xY";

const SECRETS: [rule: string, secret: string][] = [
  ["anthropic_key", `sk-ant-api03-${run}`],
  ["openai_key", `sk-proj-${run}`],
  ["openai_key", `sk-${run}`],
  ["google_api_key", `AIza${run}xyz`],
  ["google_api_key", `AIza${run}xy-`],
  ["aws_access_key", "AKIAIOSFODNN7EXAMPLE"],
  ["github_token", `ghp_${run}1234`],
  ["github_token", `github_pat_11ABCDEFG0${run}_${run}`],
  ["slack_token", "xoxb-1234567890-abcDEF"],
  ["stripe_key", `rk_live_${run}`],
  ["service_key", `cs_${"0f9a1c7e5b".repeat(4)}`],
  ["service_key", `live_${run.slice(2)}`],
  ["service_key", `sup_sk_${run}`],
  ["jwt", `eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0In0.${run}`],
  ["private_key", pem],
  ["credit_card", "4111 1111 1111 1111"],
  ["credit_card", "5555-5555-5555-4444"],
  ["credit_card", "378282246310005"],
  ["credit_card", "4222222222222"],
  ["iban", "DE89370400440532013000"],
  ["iban", "GB29 NWBK 6016 1331 9268 19"],
  ["iban", "de89370400440532013000"],
  ["iban", "IR580540105180021273113007"],
  ["us_ssn", "078-05-1120"],
  ["email_address", "ada.lovelace+notes@mail.example.org"],
  ["phone_number", "+49 170 1234567"],
  ["phone_number", "+442079460958"],
  ["phone_number", "(415) 555-0132"],
  ["phone_number", "415-555-0132"],
  ["phone_number", "0170 1234567"],
  ["phone_number", "1-415-555-0132"],
  ["phone_number", "06 39 98 12 34"],
  ["phone_number", "(020) 7946 0958"],
  ["email_address", "info@bücher.example"],
];
/** A new vendor's key needs its form in `keyForms.ts`, unless nothing in it shows whose it is. */
const VENDOR_KEYS = {
  anthropic: `sk-ant-api03-${run}`,
  openai: `sk-proj-${run}`,
  google: `AIza${run}xyz`,
  deepseek: `sk-${run}`,
  openrouter: `sk-or-v1-${"0a1b".repeat(16)}`,
  mistral: null,
  xai: `xai-${run.repeat(3)}`,
  groq: `gsk_${run.repeat(2).slice(0, 52)}`,
  perplexity: `pplx-${run.repeat(2).slice(0, 48)}`,
  together: `tgp_v1_${run.repeat(2).slice(0, 43)}`,
  fireworks: `fw_${run.slice(0, 22)}`,
  cerebras: `csk-${"a1b2".repeat(12)}`,
  cohere: null,
  azure: null,
} satisfies Record<KeyVendorId, string | null>;

test("a vendor's key is hidden also where no word names it", () => {
  const keys = Object.values(VENDOR_KEYS).filter((key) => key !== null);
  expect(keys.filter((key) => redact(`It is ${key}, I think.`).redacted.includes(key))).toEqual([]);
});

const places: [name: string, place: (secret: string) => string][] = [
  ["prose", (secret) => `Is ${secret} still valid, or not?`],
  ["code", (secret) => `const value = "${secret}";\nuse(value);`],
  ["a log", (secret) => `2026-12-26T08:43:34Z INFO request user=7 value=${secret} took 12 ms`],
  ["JSON", (secret) => JSON.stringify({ id: 7, value: secret, next: null })],
  ["a line of JSON text", (secret) => JSON.stringify({ text: `Here it is:\n${secret}\nThanks` })],
  ["an address's query", (secret) => `GET /send?text=Here%20it%20is%0A${secret}&to=7`],
  ["a coloured log", (secret) => `INFO \x1b[32m${secret}\x1b[0m`],
  ["a match that grep has coloured", (secret) => `\x1b[01;31m\x1b[K${secret}\x1b[m\x1b[K`],
  ["a coloured log in JSON", (secret) => JSON.stringify(`\x1b[1;32m${secret}\x1b[0m`)],
];

test.each(places)("every secret goes, in %s", (_, place) => {
  for (const [id, secret] of SECRETS) {
    const written = place(secret);
    const shown = written.includes(secret) ? secret : JSON.stringify(secret).slice(1, -1);
    const { redacted, findings } = redact(written);
    expect(redacted).toBe(written.replace(shown, `[REDACTED:${id}]`));
    expect(findings).toMatchObject([{ id, count: 1 }]);
  }
});

test.each([
  "Version 10.0.19045.3803 of react@19.3.1 came on 2026-12-26 at 08:43.",
  "ISBN 978-3-16-148410-0 and 978-0-306-40615-7, 9783161484100",
  "sha256 9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08",
  "commit a976986f997a6b6f9de6798526e287ccb6b78939, run 123e4567-e89b-12d3-a456-426614174000",
  "Order 4111 1111 1111 1112, 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15, host 192.168.100.200",
  '{"at":1750000000008,"ns":1750000000000000003}',
  "angle 9.154829758385864, id 00000000-0000-0000-0000-000000000000",
  "const token = await getAccessTokenFromSession2(user); // git@github.com:team/notes.git",
  "password: aaaaaaaaaaaaaaaaaaaaaaaa, token=abcdefghijklmnopqrstuvwxyz, pwd 12345678901234567890",
  "Use logo@2x.png, and begin the file with -----BEGIN PRIVATE KEY----- as usual.",
  'pem.replace("-----BEGIN PRIVATE KEY-----", "").replace("-----END PRIVATE KEY-----", "").replace(/\\s+/g, "")',
  'const START = "-----BEGIN RSA PRIVATE KEY-----";\nconst END = "-----END RSA PRIVATE KEY-----";',
  `\`-----BEGIN PRIVATE KEY-----\\n\${base64.match(/.{1,64}/g).join("\\n")}\\n-----END PRIVATE KEY-----\``,
  "DE89370400440532013001, DE89 3704 0044 0532 0130 01, 000-12-3456, 666-12-3456, 900-12-3456, 123-00-4567",
])("stays as it is: %s", (text) => {
  expect(redact(text)).toEqual({ redacted: text, findings: [] });
});

test.each([
  ["Pay 4111 1111 1111 1111 12/27 soon", "Pay [REDACTED:credit_card] 12/27 soon"],
  ["4111 1111 1111 1111 123", "[REDACTED:credit_card] 123"],
  [`password = "${`sk-${run}`}"`, 'password = "[REDACTED:openai_key]"'],
  [`MY_API_KEY='${run}'`, "MY_API_KEY='[REDACTED:contextual_secret]'"],
  [`${pem}\nDone.`, "[REDACTED:private_key]\nDone."],
  [`${pem.replace(/-----END.*/, "")}MIIcut`, "[REDACTED:private_key]"],
  [pem.replace(/(?<=^|\n)/g, "| "), "| [REDACTED:private_key]"],
  [pem.replace(/\n.+\n/, (body) => encodeURIComponent(body)), "[REDACTED:private_key]"],
  [pem.replace(/\n.+\n/, (body) => body.replace(/.{4}/g, "$& ")), "[REDACTED:private_key]"],
  [`${pem.replace(/-----END.*/, "")}Is it valid?`, "[REDACTED:private_key]\nIs it valid?"],
  [
    JSON.stringify({ body: JSON.stringify({ password: run }) }),
    JSON.stringify({ body: JSON.stringify({ password: "[REDACTED:contextual_secret]" }) }),
  ],
  // "\\r" stays whole, or a text of JSON would be none any more.
  [`path\\rk_live_${run}`, "path\\r[REDACTED:stripe_key]"],
  ["", ""],
])("%s", (text, redacted) => {
  expect(redact(text).redacted).toBe(redacted);
});

test("what follows a patch is hidden as ever", () => {
  const patch = "@@ -1 +1 @@\n-a\n+b\n\n";
  const { hide } = createPseudonyms("balanced");
  const key = `-----BEGIN PRIVATE KEY-----\n${"MIICdgIBADANBgkq".repeat(4)}\n-----END PRIVATE KEY-----`;
  for (const secret of ["+49 170 1234567", key]) expect(hide(patch + secret)).toMatch(/\n\n\[\w+\]$/);
});

test.each([
  "Moje hasło to miecznik\nHasło do banku: kotek2019",
  "A senha do cartão é 4471\nSenha do banco: girassol77",
  "Wi-Fi key\nWi-Fi key: sunflower77",
  "Das ist mein Passwort\nPasswort2: Sonnenblume77",
])("a password is hidden also where the line before it ends with another one or its name: %s", (note) =>
  expect(createPseudonyms("credentials").hide(note)).toMatch(/: \[\w+\]$/),
);

test("a password in front of its name is hidden also in a list and in what a search shows", () => {
  for (const before of ["- ", "Home:\n    * ", "notes/home.md:12: "])
    expect(createPseudonyms("credentials").hide(`${before}swordfish is our wifi password`)).toBe(
      `${before}[PASSWORD_1] is our wifi password`,
    );
});

test("lists of personal numbers and keys in their order are taken for no numbered lines", () => {
  const lists = [
    ["212-555-0187", "212-556-0143"],
    ["123-45-6789", "123-46-6780"],
    ["0170/123-45-67"],
    ["1000001\t1000002", "1000002\t1000003"],
    ["eu-1-ada@example.org", "eu-2-bob@example.org"],
    ["sk-ant-1-Xk29fLq0vBn7Xk29fLq0vBn7", "sk-ant-2-Yk29fLq0vBn7Xk29fLq0vBn7"],
  ];
  const { hide } = createPseudonyms("strict");
  for (const list of lists)
    expect(
      hide(list.join("\n"))
        .split("\n")
        .filter((line) => !/^(?:\[\w+\]\s?)+$/.test(line)),
    ).toEqual([]);
});

test.each<[string, (line: string, at: number) => string]>([
  ["as it is", (line) => line],
  ["with line numbers", (line, at) => `${at + 1}\t${line}`],
  ["with bars", (line, at) => `${at + 1} | ${line}`],
  ["with the places of a search", (line, at) => `src/a.txt:${at + 1}:${line}`],
  ["as a patch", (line, at) => (at === 0 ? "@@ -0,0 +1,18 @@" : `+${line}`)],
])("a secret that its place in the line tells is hidden in a file shown %s, and nothing else", (_, show) => {
  const secrets = ["Qu4rtz-Moss", "Fern-Clay8", "Wat3r+Mill", "wa7er+Lily", "T1de+Rock"];
  const lines = [
    ...["", "id,login,password", `1,ada,${secrets[0]}`, `2,bob,${secrets[1]}`, ""],
    ...["  kind: Secret", "  data:", `    smtp: ${secrets[2]}`, "  type: Opaque", ""],
    ...[`db.example:5432:shop:ada:${secrets[3]}`, ""],
    ...[" id | login | password", "----+-------+---------", `  1 | ada   | ${secrets[4]}`],
  ];
  const shown = lines.map(show).join("\n");
  const hidden = createPseudonyms("balanced").hide(shown);
  expect(hidden.replace(/\[[A-Z_]+\d+\]/g, "…")).toBe(
    secrets.reduce((left, secret) => left.replace(secret, "…"), shown),
  );
});

test("what a file hides is hidden in its JSON too, which stays JSON, also within other JSON", () => {
  const file = [
    "name,url,username,password,note",
    'shop.example,https://shop.example/,ada,Tr4in-Set,"the old one"',
    'bank.example,https://bank.example/,ada,hun"ter7X,',
    "",
    "token=[C:\\new]",
    `default = "${run}"`,
    "db.example:5432:shop:ada:Wat3r+Mill",
    "PIN of the card: 4711",
    "",
    "Public-Lines: 1",
    run,
  ].join("\n");
  const hide = (text: string) => createPseudonyms("balanced").hide(text);
  const expected = hide(file);
  for (const secret of ["Tr4in-Set", "ter7X", run, "Wat3r+Mill", "4711"])
    expect(expected).not.toContain(secret);
  const once = hide(JSON.stringify({ content: file }));
  expect(JSON.parse(once).content).toBe(expected);
  const twice = hide(JSON.stringify({ log: JSON.stringify({ content: file }) }));
  expect(JSON.parse(JSON.parse(twice).log).content).toBe(expected);
});

test("a part of a text hides what it holds of a key that reaches beyond it", () => {
  const text = `Mine:\n${pem}\nKeep it safe.`;
  const middle = { start: text.indexOf("PRIVATE") + 30, end: text.indexOf("Keep") + 4 };
  expect(redact(text, { part: middle })).toEqual({
    redacted: "[REDACTED:private_key]\nKeep",
    findings: [{ id: "private_key", label: "Private key", count: 1 }],
  });
});

test("findings of several texts come as one list, the most frequent first", () => {
  const found = (id: string, count: number) => ({ id, label: id.toUpperCase(), count });
  expect(mergeFindings([[found("a", 1), found("b", 1)], [found("b", 2)], [found("c", 1)]])).toEqual([
    found("b", 3),
    found("a", 1),
    found("c", 1),
  ]);
});

test("the rules are known by name, credentials before contacts", () => {
  expect(
    DETECTORS.flat().map(({ id }) => id),
    "say what a new one finds in common/help/articles/what-dw-redacts.md, too",
  ).toEqual([
    "anthropic_key",
    "openai_key",
    "google_api_key",
    "aws_access_key",
    "github_token",
    "slack_token",
    "stripe_key",
    "jwt",
    "private_key",
    "service_key",
    "credit_card",
    "iban",
    "us_ssn",
    "contextual_secret",
    "email_address",
    "phone_number",
  ]);
});

test("our own source reads as source", () => {
  const source = readFileSync(`${import.meta.dirname}/detectors.ts`, "utf8");
  expect(redact(source).findings).toEqual([]);
});

test("a caller chooses the rules and what stands in a find's place", () => {
  const text = "Card 4111 1111 1111 1111, SSN 123-45-6789";
  expect(redact(text, { enabled: ["us_ssn"], placeholder: (id) => `<${id}>` })).toEqual({
    redacted: "Card 4111 1111 1111 1111, SSN <us_ssn>",
    findings: [{ id: "us_ssn", label: "US SSN", count: 1 }],
  });
});

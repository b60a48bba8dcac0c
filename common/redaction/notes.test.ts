/*
 * Runs short texts through `hide` and checks both sides of it: marked secrets must vanish, and
 * ordinary lines, sums of money and the words around a secret must stay. In the tables each line
 * is one case, with ‹ › around its secrets and ⏎ for a line break. The larger tests gather the
 * cases that fail and compare that list, so a failure shows the texts themselves.
 */
import { expect, test } from "vitest";
import { createPseudonyms } from "./pseudonyms.ts";
import { CODE_NAMES, NOTES, PASSWORD_NAMES, PLAIN_LINES } from "./testing/notes.ts";

const linesOf = (table: string) => table.trim().split("\n");
/**
 * The marks go before hiding, so they cannot help to find the secret. ⏎ becomes a real break only
 * here, after `linesOf` has split the table at its own.
 */
const write = (line: string) => line.replace(/[‹›]/g, "").replaceAll("⏎", "\n");
/**
 * A new instance for each text lets the expectations name _1, whatever was hidden before.
 */
const hide = (text: string) => createPseudonyms("balanced").hide(text);

/** These look like a machine's model, a room or a price: whoever hides them hides ordinary lines, too. */
const LEFT = [
  "wifi kodus: ‹part4Tiik›",
  "문자 인증 ‹847362›",
  "Passwords⏎‹minka›⏎‹Haselnuss7›⏎‹258014›",
  "رمز در ‹2580›",
  "رمز دوم ‹44718›",
  "Paypal lena88 ‹Hannah0814›",
  "Google code G-‹847362›",
  "Network: Barn, key: ‹hayloft2020›",
  "instagram lena.b ‹Hannah!0814›",
  "WLAN⏎Name: Scheune⏎Schlüssel: ‹heuboden2020›",
];

test("notes in thirty languages keep their secrets", () => {
  const leaking = linesOf(NOTES).filter((line) => {
    const hidden = hide(write(line));
    // One secret left is enough to report the line. The lazy match keeps neighbours apart:
    // "‹minka›⏎‹Haselnuss7›" gives two secrets, not one long one.
    return Array.from(line.matchAll(/‹(.+?)›/g), ([, secret = ""]) => secret).some((one) =>
      hidden.includes(one),
    );
  });
  // Exact and in the table's order: a line of LEFT that becomes hidden fails here, too, and has to
  // leave the list.
  expect(leaking).toEqual(LEFT);
});

test("lines of the same forms that hold no secret stay as they are", () => {
  const changed = linesOf(PLAIN_LINES).filter((line) => {
    const text = write(line);
    // An address is replaced even here, so it is put back first; any other placeholder counts as a
    // change.
    return hide(text).replaceAll("[EMAIL_ADDRESS_1]", "ada@example.org") !== text;
  });
  expect(changed).toEqual([]);
});

test("what lies in somebody's accounts can be added up, though one bears a number like a password", () => {
  const hidden = hide("My accounts\nChase: 4213\nMonzo: 1827\nVanguard ISA24: 32118\nWhat is that in all?");
  expect(hidden.match(/\d{4,}/g)).toEqual(["4213", "1827", "32118"]);
  // Below "Passwords" one password, gans4Teich, is enough for the bare numbers to go. Below "My
  // accounts" passwords must outnumber them.
  expect(hide("Passwords\nNetflix: gans4Teich\nLaptop: 4213\nTablet: 1827")).not.toMatch(/\d{4}/);
});

test("a file of somebody's accounts holds money, and what is stored keeps the names that they have there", () => {
  const file = "Name: Meine Konten.csv\n\nBank,Betrag\nComdirect,4213\nDepot24,1827\nING Extra15konto,8210\n";
  expect(hide(file)).toBe(file);
  const list = "Meine Konten\nInstagram: lenaberg15\nSkype: lena2015\n";
  // `findListedPasswords` passes over a heading such as "Meine Konten" unless `takesLikely` is
  // set.
  expect(createPseudonyms("secrets").hide(list)).toBe(list);
});

test("in a table of passwords or door codes each row still tells whose they are", () => {
  // In the last table a colon stands before the semicolons, so they belong to the value, and
  // gans;4Teich;9 becomes one placeholder.
  for (const [table, hidden] of [
    ["--- passwords.csv ---\nNetflix,ada,gans4Teich", "Netflix,ada,[PASSWORD_1]"],
    ["Name: Passwörter.csv\n\nDienst;Benutzer;Passwort\nNetflix;ada;gans4Teich", "Netflix;ada;[PASSWORD_1]"],
    ["Name: passwords.csv\n\nhttps://shop.example:8443/login,ada,gans4Teich", "login,ada,[PASSWORD_1]"],
    ["Room,Door code\nHeron,1183", "Heron,[PASSWORD_1]"],
    ["Passwords\nNetflix: gans;4Teich;9", "Netflix: [PASSWORD_1]"],
  ] as const)
    expect(hide(table).endsWith(hidden), hide(table)).toBe(true);
});

test("bold words stay bold", () => {
  expect(hide("The **PIN** of the card is **2580**, **not** 4.")).toBe(
    "The **PIN** of the card is **[PIN_1]**, **not** 4.",
  );
});

/** In how many ways people and programs write a name and its value. */
const WAYS: readonly ((name: string, value: string) => string)[] = [
  (name, value) => `${name}: ${value}`,
  (name, value) => `${name}:${value}`,
  (name, value) => `${name} : ${value}.`,
  (name, value) => `${name}：${value}`,
  (name, value) => `${name.toUpperCase()}=${value}`,
  (name, value) => `${name} - ${value}`,
  (name, value) => `${name} – ${value}`,
  (name, value) => `${name} → ${value}`,
  (name, value) => `- **${name}:** ${value}`,
  (name, value) => `**${name}**: \`${value}\``,
  (name, value) => `| ${name} | ${value} |`,
  (name, value) => `Shop (${name}: "${value}")`,
  (name, value) => `Shop: ada, ${name}: ${value}, 2027`,
  (name, value) => `${name}\n${value}`,
  (name, value) => `Ben: ${name}?\nLena: ${value}`,
];

test.each([
  ["password", PASSWORD_NAMES, ["gans4Teich", "P@ssw0rd", "258014", "hunter2"]],
  ["code", CODE_NAMES, ["4471", "258014", "2580"]],
])("a %s is hidden in every language, however it is written", (_, names, values) => {
  const leaking = names
    .trim()
    .split(/[|\n]/)
    .flatMap((name, at) =>
      WAYS.flatMap((way, row) => {
        // Each name meets each value, and so does each way.
        const value = values[(at + row) % values.length] ?? "";
        // Counted from 0, name 2 in way 3 takes value 5 % 4 = 1 of the passwords, "P@ssw0rd", and
        // 5 % 3 = 2 of the codes, "2580".
        const text = way(name, value);
        return hide(text).includes(value) ? [text] : [];
      }),
    );
  expect(leaking).toEqual([]);
});

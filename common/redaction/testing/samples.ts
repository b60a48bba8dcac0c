/** What may reach a model vendor and what may not: every program that sends texts is held to this table. */

/** Random enough to look like a key, in pieces so that no scanner takes this file for a leak. */
const run = "aB3dE5fG7hJ9kL1mN2pQ4rS6tU8vW0xYzA1bC3dE5fG7hJ9kL1mN2pQ4rS6tU8vW0xYz";
const hex = "9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08";
const key = (prefix: string, length: number, of = run) => `${prefix}${of.slice(0, length)}`;

/** A text, and what of it must not arrive. */
export type Sample = readonly [text: string, ...secrets: string[]];

const KEYS = [
  key("sk-ant-api03-", 40),
  key("sk-proj-", 40),
  key("AIza", 35),
  key("AQ.Ab", 44),
  key("ghp_", 36),
  key("glpat-", 20),
  key("npm_", 36),
  key("hf_", 34),
  key("gsk_", 52),
  key("xai-", 68) + run.slice(0, 10),
  key("dapi", 32, hex),
  key("key-", 32, hex),
  `SG.${run.slice(0, 22)}.${run.slice(4, 47)}`,
  `1234567890:A${run.slice(0, 34)}`,
  `AccountKey=${run}${run.slice(0, 18)}==`,
  `hooks.slack.com/services/T0${run.slice(0, 8)}/B0${run.slice(0, 8)}/${run.slice(0, 24)}`,
  key("AGE-SECRET-KEY-1", 58, run.toUpperCase()),
];

/** Hidden in every mode but "as written". */
export const CREDENTIALS: readonly Sample[] = [
  ...KEYS.map((secret): Sample => [`Why is ${secret} refused?`, secret]),
  ['createTransport({ auth: { user: "shop", pass: "fish-and-chips" } })', "fish-and-chips"],
  ['{"db_pass": "correct horse"}', "correct horse"],
  ['SMTP_PASS="opensesame"', "opensesame"],
  ["docker run -e DB_PASS=sw0rd postgres:16", "sw0rd"],
  ["db_pass: hunter2!x", "hunter2!x"],
  ["const dbPass = 'hunter2';", "hunter2"],
  ["curl -u admin:opensesame https://shop.example/api", "opensesame"],
  ["mysqldump -u root -popensesame shop > shop.sql", "opensesame"],
  ["postgres://app:opensesame@db.example/shop", "opensesame"],
];

/** Hidden by the pseudonymiser in "Balanced" and "Strict", and always in private mode. */
export const PERSONAL: readonly Sample[] = [
  ["Hm, my password is swordfish", "swordfish"],
  ["db_pass: swordfish", "swordfish"],
  ["The admin passphrase is correct-horse-battery.", "correct-horse-battery"],
  ["# Router\n\n**Password:** Gr33nGate77", "Gr33nGate77"],
  ["| barn wifi | password | sunflower-9 |", "sunflower-9"],
  ["The password for the barn is Gr33n!Gate, the old password was Blu3Gate77.", "Gr33n!Gate", "Blu3Gate77"],
  ["Das Passwort lautet Sonnenblume9, le mot de passe : Tournesol9", "Sonnenblume9", "Tournesol9"],
  ["passwords: otter2, Tr0ub4dor&3", "otter2", "Tr0ub4dor"],
  ["The old passwords were badger3 and Sunfl0wer.", "badger3", "Sunfl0wer"],
  ["Passwords:\n- marten4\n- heron!5x", "marten4", "heron"],
  ["Das Passwort lautet falke6 oder Adl3r!Horst", "falke6", "Adl3r"],
  ["login: ada / S3cret!pass", "S3cret!pass"],
  ["Login: ada@example.org, puffin7", "puffin7"],
  ["login: ada / wombat6", "wombat6"],
  ["Zugangsdaten: ada:Sommer2024!", "Sommer2024"],
  ["PIN 4431, and the card's CVC is 8097", "4431", "8097"],
  [`Seed phrase: ${"orbit velvet canyon ".repeat(4).trim()}`, "orbit", "velvet"],
  ["Write to ada.lovelace@example.org today", "ada.lovelace@example.org"],
  ["Call +49 170 1234567 or 555-123-4567", "170 1234567", "555-123-4567"],
  ["Pay with 4111 1111 1111 1111", "4111 1111 1111 1111"],
  ["My IBAN is DE89 3704 0044 0532 0130 00.", "3704 0044"],
  ["gb29nwbk60161331926819", "gb29nwbk60161331926819"],
  ["SSN: 536228431", "536228431"],
  ["social security number 536-22-8431", "536-22-8431"],
  ["Meine Steuer-ID ist 12 345 678 903.", "12 345 678 903"],
  ["NHS number: 943 476 5919", "943 476 5919"],
  ["O CPF 123.456.789-09 já existe", "123.456.789-09"],
];

/** Hidden in "Strict" alone. */
export const STRICT_DETAILS: readonly Sample[] = [
  ["Reach it at 2001:db8:85a3::8a2e:370:7334 or fe80::1", "2001:db8", "fe80::1"],
  ["The host is 192.168.7.20", "192.168.7.20"],
  ["Born on 12 March 1985", "12 March"],
  ["Born March 12th, 1985", "March 12"],
  ["Geboren am 3. März 85", "3. März"],
  ["Née le 14 juillet 1990", "14 juillet"],
  ["Nació el 5 de enero de 1990", "5 de enero"],
  ["Urodzony 7 października 1990", "7 października"],
  ["Born 12.03.85, moved 3/4/99", "12.03.85", "3/4/99"],
];

/** These reach the vendor letter by letter, in every mode. */
export const HARMLESS: readonly string[] = [
  "Plan a 3-day trip to London in 2026, version 10.2.33 of the plan",
  "Order 112-84930-17 and invoice RE20 2026 0001 4711",
  "commit a976986f997a6b6f9de6798526e287ccb6b78939 fixes it",
  "sha256 9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08",
  "run 123e4567-e89b-12d3-a456-4266141740ab took 10:30:45",
  '"integrity": "sha512-Xk29fLq0vBn7aB3dE5fG7hJ9kL1mN2pQ4rS6tU8vW0xYzA1bC3dE5fG7hJ9kL1mN2pQ4rS6tU8vW0xYz=="',
  "docker run -u 1000:1000 -p8080:80 app",
  "interface Login { password: string; pass: boolean }",
  "const password = await readPassword(user);",
  "password = request.form.get(name)",
  "DB_PASSWORD=$DB_PASSWORD SMTP_PASS=<your password>",
  "The password is required, and the old one is stored in plain text. The secret is patience.",
  "Password – something you know. Passwords with bcrypt, password OAuth2 flow, | password | varchar(255) |",
  "Das Passwort ist falsch, passwords: at least 12 characters, the password for the app is stored elsewhere",
  "passwords: argon2id, bcrypt or AES-256, then room B12a. Login: Chrome / Windows11, user: see page3",
  "Login: GET /api/v1/Users22, username: ada, joined in May2024, credentials: none, login: page 3, R&D",
  "login: either / or, the user: reads / writes, Login: ada / server2, login: ada / May2024, username: mail / oauth2",
  "The recovery phrase is lost, and the pin 13 of the chip is free",
  "compass: northeast, bypass = disabled, first pass: everything else",
  "Forgot password? Password incorrect. The password is always hashed",
  ".sk-fading-circle-container-inner { margin: 0 }",
  "use std::vector; Foo::B2; a0:b1:c2:d3:e4:f5",
  "You may 5 times try, at 12:30, in 3 of 4 cases, with a ratio of 1/2",
  "Use sk_live_… or ghp_xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx, see npm_xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx",
  "Section 12.3.4 of ISO 27001, page 4111, 1,299.99 dollars",
];

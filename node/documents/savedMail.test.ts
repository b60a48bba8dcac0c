/*
 * Checks readSavedMail against mails put together in memory: one shared head, then the header
 * lines and body of each case. Every result must begin with the same decoded head, so a case
 * differs only in what follows it.
 */
import { expect, test } from "vitest";
import { readSavedMail } from "./savedMail.ts";

const base64 = (text: string) => Buffer.from(text).toString("base64");
/**
 * The space before "Müller" comes from the "_", since the fold between two encoded words is
 * dropped.
 */
const HEAD = `From: Labor <befund@labor.example>\r\nReceived: by 10.0.0.1\r\nSubject: =?utf-8?B?${base64("Ihr Zugang für")}?=\r\n =?iso-8859-1?Q?_M=FCller?=\r\nMIME-Version: 1.0\r\n`;
/**
 * Received and MIME-Version are left out, and the empty line parts head from body.
 */
const SHOWN = "From: Labor <befund@labor.example>\nSubject: Ihr Zugang für Müller\n\n";

// The page replaces the text only when more than twice as long: 50 characters against 21 for the
// flight, but 5 against 5 for "Plain". In the cut mail, 21 base64 characters give five whole
// groups, so 15 bytes.
test.each([
  [
    "in base64",
    `Content-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: base64\r\n\r\n${base64("Schlüssel: Pfote.26")}`,
    "Schlüssel: Pfote.26",
  ],
  [
    "in quoted letters",
    "Content-Type: text/plain; charset=iso-8859-1\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\nSchl=FCssel: Pfo=\r\nte.26",
    "Schlüssel: Pfote.26",
  ],
  [
    "as it is",
    "Content-Type: text/plain; charset=iso-8859-1\r\n\r\nSchlüssel: Pfote.26",
    "Schlüssel: Pfote.26",
  ],
  [
    "with a page and a picture",
    `Content-Type: multipart/mixed;\r\n boundary="a"\r\n\r\n--a\r\nContent-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\n\r\nPlain\r\n--b\r\nContent-Type: text/html\r\n\r\n<p>Plain</p>\r\n--b--\r\n--a\r\nContent-Type: image/png; name="Befund.png"\r\nContent-Transfer-Encoding: base64\r\n\r\niVBORw0KGgo=\r\n--a--\r\n`,
    "Plain\n\n[Attached: Befund.png]",
  ],
  [
    "whose text only names its page",
    `Content-Type: multipart/alternative; boundary=b\r\n\r\n--b\r\n\r\nThis mail needs HTML.\r\n--b\r\nContent-Type: text/html\r\n\r\n<p>Flight LX 318 leaves Zurich on 4 January at 10:40.</p>\r\n--b--\r\n`,
    "Flight LX 318 leaves Zurich on 4 January at 10:40.",
  ],
  [
    "that is a page alone",
    "Content-Type: text/html\r\n\r\n<style>p{}</style><p>Schl&uuml;ssel: <b>Pfote.26</b></p>",
    "Schlüssel: Pfote.26",
  ],
  [
    "that is cut",
    `Content-Transfer-Encoding: base64\r\n\r\n${base64("Schluessel: Pfote").slice(0, 21)}`,
    "Schluessel: Pfo",
  ],
])("reads a saved mail %s", async (_, rest, said) => {
  // Latin1 writes "ü" as the single byte FC, which the unencoded case declares as its charset.
  expect(await readSavedMail("Zugang.eml", Buffer.from(HEAD + rest, "latin1"))).toBe(SHOWN + said);
});

test("leaves every other text as it is", async () => {
  // The first has a mail's head but not the ending .eml, the second the ending but no header line.
  for (const [name, text] of [
    ["Mail.txt", `${HEAD}\r\nText`],
    ["Notes.eml", "Only notes"],
  ] as const)
    expect(await readSavedMail(name, Buffer.from(text))).toBeUndefined();
});

/**
 * What a mail says that was saved as a file. Most programs encode its letters: then no search finds them, and nothing knows
 * the passwords among them.
 */
import PostalMime, { decodeWords } from "postal-mime";
import { readableText } from "../agents/readableText.ts";

/** Some programs put a line of their own above the first one: "From - Tue Dec 29 08:12:00 2026". */
const BEGINNING = /^\s*(?:From [^\n]*\n)?(?=[\w-]+:)/;
const SHOWN = new Set(["from", "to", "cc", "date", "subject"]);

/** Undefined for every other file. The beginning of a mail gives the beginning of what it says. */
export async function readSavedMail(name: string, bytes: Buffer): Promise<string | undefined> {
  const [above] = (/\.eml$/i.test(name) && BEGINNING.exec(bytes.toString("latin1", 0, 1_000))) || [];
  if (above === undefined) return undefined;
  const mail = await PostalMime.parse(bytes.subarray(above.length));
  const head = mail.headerLines.filter(({ key }) => SHOWN.has(key)).map(({ line }) => decodeWords(line));
  const text = mail.text?.trim() ?? "";
  const page = await readableText(mail.html ?? "", mail.html?.length ?? 0);
  // Many shops and airlines write nothing but "This mail needs HTML" beside the page that says it all.
  const said = page.length > 2 * text.length ? page : text;
  const attached = mail.attachments.map(({ filename, mimeType }) => `[Attached: ${filename ?? mimeType}]`);
  return [head.join("\n"), said, attached.join("\n")].filter(Boolean).join("\n\n");
}

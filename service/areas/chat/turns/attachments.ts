/** Reads a turn's files: text files as text, pictures and PDFs as they are. What cannot be sent is refused. */
import type { TurnBody } from "#common/api/chat.ts";
import { ATTACHMENT_LIMITS, MIB } from "#common/chat/attachmentLimits.ts";
import { decodeText } from "#common/decodeText.ts";
import { sumBy } from "#common/figures.ts";
import { PICTURE_HEAD, readPictureType } from "#common/pictureType.ts";
import { replacePlaceholders } from "#common/redaction/writtenPlaceholders.ts";
import { PdfError, type PdfReader, readPdfText } from "#node/documents/pdfText.ts";
import { isPdf, type MediaFile } from "#node/vendors/messages.ts";
import { badRequest, Refusal } from "../../../errors.ts";
import type { TextFile, TurnRequest } from "../../../services/assistant/types.ts";
import { bufferOf } from "../../../services/heavyWork/movedBytes.ts";
import { MAX_CHARACTERS, tooLong } from "../../../services/heavyWork/tasks.ts";

const MAX_MEDIA_BYTES = ATTACHMENT_LIMITS.maxBinaryMib * MIB;
/** What every vendor that reads pictures takes. */
const MEDIA_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp", "application/pdf"];

function readText(name: string, bytes: Buffer): string {
  const text = decodeText(bytes);
  if (text.includes("\0")) throw badRequest(`"${name}" is not a text file, a picture or a PDF.`);
  return text;
}

/** A browser tells a picture's kind by the file's name. */
const findMediaType = (named: string, base64: string): string =>
  (named.startsWith("image/") && readPictureType(Buffer.from(base64.slice(0, 2 * PICTURE_HEAD), "base64"))) ||
  named;

export function readAttachments(attachments: TurnBody["attachments"]) {
  const textFiles: TextFile[] = [];
  const mediaFiles: MediaFile[] = [];
  let textLength = 0;
  for (const { name, type, content_base64: dataUrl = "", earlier: isEarlier } of attachments) {
    const head = /^data:[^,]{0,200};base64,/.exec(dataUrl)?.[0];
    if (!head) throw badRequest(`"${name}" arrived without its content. Attach it again.`);
    const base64 = dataUrl.slice(head.length);
    const mediaType = findMediaType(type.toLowerCase(), base64);
    if (MEDIA_TYPES.includes(mediaType)) {
      if (Buffer.byteLength(base64, "base64") > MAX_MEDIA_BYTES)
        throw badRequest(
          `"${name}" is larger than ${ATTACHMENT_LIMITS.maxBinaryMib} MB, the limit for a picture or PDF.`,
        );
      mediaFiles.push({ name, mediaType, base64, isEarlier });
    } else if (mediaType.startsWith("image/") && mediaType !== "image/svg+xml")
      throw badRequest(
        `No model reads pictures of the kind of "${name}". Send it as PNG, JPEG, GIF or WebP.`,
      );
    else {
      textLength += base64.length;
      // Not even decoded: no letter takes more than three bytes.
      if (textLength > MAX_CHARACTERS * 4) throw tooLong();
      textFiles.push({ name, text: readText(name, Buffer.from(base64, "base64")), isEarlier });
    }
  }
  return { textFiles, mediaFiles };
}

/** The text of a PDF that is only one part of a question: one that takes longer is sent without it. */
const PDF_BOUNDS = { maxBytes: MAX_MEDIA_BYTES, maxMs: 15_000 };

async function withText(file: MediaFile, reader: PdfReader): Promise<MediaFile> {
  if (!isPdf(file)) return file;
  try {
    const bytes = bufferOf(Buffer.from(file.base64, "base64"));
    const { text, pageCount } = await readPdfText(bytes, PDF_BOUNDS, reader);
    return { ...file, text, pageCount };
  } catch (failure) {
    // The account's time for such work is used up.
    if (failure instanceof Refusal) return file;
    if (!(failure instanceof PdfError)) throw failure;
    // No vendor can open it either. Any other PDF may still be read from the pictures of its pages.
    if (failure.code === "PDF_ENCRYPTED") throw badRequest(`"${file.name}" ${failure.reason}.`);
    return file;
  }
}

/** Gives each PDF its text, for models that read no PDFs and for the conversation's later questions. */
export async function addPdfTexts(reader: PdfReader, files: readonly MediaFile[] = []): Promise<MediaFile[]> {
  const read: MediaFile[] = [];
  // They would wait for each other anyway, and decoding all at once would hold up everybody.
  for (const file of files) read.push(await withText(file, reader));
  return read;
}

/** Characters that are looked through for all details of a question together. Everybody waits for a search. */
const MOST_SEARCHED = 50_000_000;
/** Hardly an address or a number is longer. Looking for a long text can take as many times longer as it has letters. */
const LONGEST_SEARCHED = 200;

/**
 * What the device has replaced in the question and a PDF says too stands as typed again. The PDF goes to the vendor as it is,
 * and no model finds "[PHONE_001]" there. A device sees to that itself for attached texts, but can't read this one.
 */
export function nameAsInPdfs(request: TurnRequest): TurnRequest {
  const { standIns = {}, mediaFiles = [], messages, prompt } = request;
  const read = mediaFiles.map(({ text = "" }) => text.toLowerCase());
  const length = sumBy(read, (text) => text.length);
  let left = MOST_SEARCHED;
  function isRead(value: string): boolean {
    left -= length;
    if (left < 0 || value.length > LONGEST_SEARCHED) return false;
    return read.some((text) => text.includes(value.toLowerCase()));
  }
  const [open, hidden] = [new Map<string, string>(), new Map<string, string>()];
  for (const [token, value] of Object.entries(standIns)) (isRead(value) ? open : hidden).set(token, value);
  if (open.size === 0) return request;
  const write = (text: string) => replacePlaceholders(text, (token) => open.get(token));
  return {
    ...request,
    prompt: write(prompt),
    messages: messages?.map((message) => ({ ...message, content: write(message.content) })),
    standIns: Object.fromEntries(hidden),
  };
}

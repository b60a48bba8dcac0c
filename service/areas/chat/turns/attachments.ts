/** Reads a turn's files: text files as text, pictures and PDFs as they are. What cannot be sent is refused. */
import type { TurnBody } from "#common/api/chat.ts";
import type { MediaFile } from "#node/vendors/requestFormats.ts";
import { badRequest } from "../../../errors.ts";
import type { TextFile } from "../../../services/assistant/types.ts";

const MAX_MEDIA_BYTES = 5 * 1_024 * 1_024;
/** What every vendor that reads pictures takes. */
const MEDIA_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp", "application/pdf"];

function decodeText(name: string, bytes: Buffer): string {
  const isUtf16 = bytes[0] === 0xff && bytes[1] === 0xfe;
  const text = new TextDecoder(isUtf16 ? "utf-16le" : "utf-8").decode(bytes);
  if (text.includes("\0")) throw badRequest(`"${name}" is not a text file, a picture or a PDF.`);
  return text;
}

export function readAttachments(attachments: TurnBody["attachments"]) {
  const textFiles: TextFile[] = [];
  const mediaFiles: MediaFile[] = [];
  for (const { name, type, content_base64: dataUrl = "" } of attachments) {
    const head = /^data:[^,]{0,200};base64,/.exec(dataUrl)?.[0];
    if (!head) throw badRequest(`"${name}" arrived without its content. Attach it again.`);
    const base64 = dataUrl.slice(head.length);
    const mediaType = type.toLowerCase();
    if (MEDIA_TYPES.includes(mediaType)) {
      if (Buffer.byteLength(base64, "base64") > MAX_MEDIA_BYTES)
        throw badRequest(`"${name}" is larger than 5 MB, the limit for a picture or PDF.`);
      mediaFiles.push({ name, mediaType, base64 });
    } else if (mediaType.startsWith("image/") && mediaType !== "image/svg+xml")
      throw badRequest(
        `No model reads pictures of the kind of "${name}". Send it as PNG, JPEG, GIF or WebP.`,
      );
    else textFiles.push({ name, text: decodeText(name, Buffer.from(base64, "base64")) });
  }
  return { textFiles, mediaFiles };
}

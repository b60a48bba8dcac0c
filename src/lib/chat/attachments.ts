/** The files that a turn may carry: which are taken, and why one is not. */
import { ATTACHMENT_LIMITS, MIB } from "#common/chat/attachmentLimits.ts";

export interface Attachment {
  name: string;
  size: number;
  type: string;
  dataUrl: string;
}

type FileFacts = Pick<Attachment, "name" | "size" | "type">;

export const ALLOWED_FILES = "Images, PDF, text, code";
const ALLOWED_TYPES = ["image/*", "application/pdf", "text/*", "application/json", "application/xml"];
const CODE_EXTENSIONS =
  "js jsx ts tsx mjs cjs py rb go rs java kt c h cpp hpp cs php swift sh bash sql html css scss md txt csv tsv log yaml yml toml ini json xml r rmd qmd jl m f f90 f95 tex bib do stan lua pl scala hs dart vue svelte ps1 bat".split(
    " ",
  );

/**
 * Types that say too little, so that the extension decides. Systems name scripts in many ways, and take TypeScript for a
 * kind of video.
 */
const VAGUE_TYPE = /^$|^application\/|^video\/(mp2t|vnd\.dlna\.mpeg-tts)$/;

export function isAllowedAttachment(file: { name: string; type?: string }): boolean {
  const type = (file.type ?? "").toLowerCase();
  const matches = (allowed: string) =>
    allowed.endsWith("/*") ? type.startsWith(allowed.slice(0, -1)) : type === allowed;
  if (ALLOWED_TYPES.some(matches)) return true;
  const extension = file.name.slice(file.name.lastIndexOf(".") + 1).toLowerCase();
  return VAGUE_TYPE.test(type) && CODE_EXTENSIONS.includes(extension);
}

/** Pictures and PDFs; every other allowed file is text. */
export const isBinaryAttachment = ({ type }: { type: string }): boolean =>
  /^image\/|^application\/pdf$/i.test(type);

export const totalSize = (files: readonly { size: number }[]): number =>
  files.reduce((sum, file) => sum + file.size, 0);

const NOT_SUPPORTED = `is not a supported file type. Allowed: ${ALLOWED_FILES}`;
/** Each program that writes these can save an allowed kind too. */
const OFFICE_FILE = /\.(?:docx?|xlsx?|pptx?|od[pst]|pages|numbers)$/i;
/** Many computers don't know it as a picture. */
const IPHONE_PICTURE = /\.hei[cf]$/i;
/** Its plots are part of its text, and would be paid for letter by letter. */
const NOTEBOOK = /\.ipynb$/i;

/** Why one file can't be attached, in the order in which the reasons are told. */
const REFUSALS: [applies: (file: FileFacts) => boolean, reason: string][] = [
  [(file) => file.size === 0, "is empty (0 bytes), so it was not attached"],
  [
    (file) => !isAllowedAttachment(file) && OFFICE_FILE.test(file.name),
    `${NOT_SUPPORTED}. Save it as a PDF, or each sheet as CSV, and attach that`,
  ],
  [
    (file) => !isAllowedAttachment(file) && IPHONE_PICTURE.test(file.name),
    `${NOT_SUPPORTED}. Save the picture as JPEG, and attach that`,
  ],
  [
    (file) => !isAllowedAttachment(file) && NOTEBOOK.test(file.name),
    `${NOT_SUPPORTED}. Export the notebook as a script, and attach that`,
  ],
  [(file) => !isAllowedAttachment(file), NOT_SUPPORTED],
  [
    (file) => isBinaryAttachment(file) && file.size > ATTACHMENT_LIMITS.maxBinaryMib * MIB,
    `is larger than ${ATTACHMENT_LIMITS.maxBinaryMib} MB, the limit for a picture or PDF, so it was not attached`,
  ],
];

function findRefusal(files: readonly FileFacts[]): string | null {
  for (const [applies, reason] of REFUSALS) {
    const file = files.find(applies);
    if (file) return `"${file.name}" ${reason}`;
  }
  return null;
}

/** Which of the chosen files may join those already attached, and what to say about the others. */
export function selectAttachments<F extends FileFacts>(
  attached: readonly FileFacts[],
  chosen: readonly F[],
): { accepted: F[]; error: string | null } {
  const accepted = chosen.filter((file) => findRefusal([file]) === null);
  if (accepted.length > 0 && attached.length + accepted.length > ATTACHMENT_LIMITS.maxFiles) {
    return { accepted: [], error: `Too many files — max ${ATTACHMENT_LIMITS.maxFiles} total` };
  }
  let total = totalSize(attached);
  for (const file of accepted) {
    total += file.size;
    if (total > ATTACHMENT_LIMITS.maxTotalMib * MIB) {
      return {
        accepted: [],
        error: `Size limit exceeded — "${file.name}" pushed total over ${ATTACHMENT_LIMITS.maxTotalMib} MB`,
      };
    }
  }
  return { accepted, error: findRefusal(chosen) };
}

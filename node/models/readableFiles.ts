/** The files of a question as one model can take them. */
import { sumBy } from "#common/figures.ts";
import { takesFile } from "../vendors/capabilities.ts";
import { contextWindowOf, estimateTokens, type ReachedModel } from "../vendors/catalogue.ts";
import { isPdf, type MediaFile } from "../vendors/messages.ts";
import { wrapInTag } from "./wrapInTag.ts";

/** As the user is told of it, such as "GIF pictures". */
export const describeKind = (file: MediaFile): string =>
  isPdf(file) ? "PDFs" : `${file.mediaType.replace("image/", "").toUpperCase()} pictures`;

interface ShownFile {
  readonly name: string;
  readonly text: string;
  readonly isExtract?: boolean | undefined;
}
/** Without it a model takes the text for the whole PDF, and says that a scanned page is empty. */
const EXTRACT_NOTE = "(Only the text of this PDF. Its pictures and scanned pages are missing here.)\n";
/** What a model is to do about a file that it no longer sees. */
export const tellToAsk = (remedy = "attach it again") =>
  `Where the question needs more than was said of it then, don't guess: say so, and ask the user to ${remedy}.`;
/** What stands in a question for a hidden detail, such as "[PHONE_001]" or "[DATE_1]". */
const HIDDEN = /\[[A-Z][A-Z0-9_]{1,40}_\d{1,6}\]/;
/** Pictures and PDFs go as they are. Without it a model says that a number is missing which stands there. */
const noteHidden = (token: string) =>
  `(${token} and its like stand for details that are hidden from you here. The pictures and PDFs may show them. Where the question is about what stands there, never say that one is missing: tell what they say of each that could be meant.)`;

/** The tag sets the file apart from the question. */
export const showFile = ({ name, text, isExtract }: ShownFile): string =>
  wrapInTag("file", `Name: ${name}\n${isExtract ? EXTRACT_NOTE : ""}\n${text}`);

/** Also by its text alone. */
export const canRead = (model: ReachedModel, file: MediaFile): boolean =>
  takesFile(model, file) || file.text !== undefined;

/** Each page of a PDF goes as a picture too, which takes several times the room of its text. */
const ROOM_OF_PAGES = 4;

/** Claude takes no more pages with one question, however little stands on them. */
const MOST_PAGES = { smallWindow: 100, largeWindow: 600 };
const SMALL_WINDOW = 200_000;

function hasTooManyPages({ vendor }: ReachedModel, contextWindow: number, files: readonly MediaFile[]) {
  const most = contextWindow > SMALL_WINDOW ? MOST_PAGES.largeWindow : MOST_PAGES.smallWindow;
  return vendor === "anthropic" && sumBy(files, ({ pageCount = 0 }) => pageCount) > most;
}

/** Whether the model takes the texts of these PDFs, but not their pages. */
function readsTextsAlone(model: ReachedModel, files: readonly MediaFile[]): boolean {
  const contextWindow = contextWindowOf(model) ?? Number.POSITIVE_INFINITY;
  const tokens = estimateTokens(sumBy(files, ({ text = "" }) => text.length));
  const isTooMuch = tokens * ROOM_OF_PAGES > contextWindow || hasTooManyPages(model, contextWindow, files);
  return isTooMuch && tokens < contextWindow / 2;
}

/**
 * A PDF's text stands before the question where the model reads no PDFs, or has no room for one. What it can't read at all
 * stays out.
 */
export function fitFiles(model: ReachedModel, content: string, files: readonly MediaFile[]) {
  const isText = readsTextsAlone(model, files) ? ({ text }: MediaFile) => Boolean(text) : () => false;
  const taken = files.filter((file) => takesFile(model, file) && !isText(file));
  const texts = files
    .filter((file) => !taken.includes(file))
    .flatMap(({ name, text }) => (text === undefined ? [] : showFile({ name, text, isExtract: true })));
  const [hidden] = (taken.length > 0 && HIDDEN.exec(content)) || [];
  const notes = hidden ? [noteHidden(hidden)] : [];
  return { content: [...texts, ...notes, content].join("\n\n"), files: taken };
}

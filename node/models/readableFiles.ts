/** The files of a question as one model can take them. */
import { takesFile } from "../vendors/capabilities.ts";
import type { ReachedModel } from "../vendors/catalogue.ts";
import { isPdf, type MediaFile } from "../vendors/messages.ts";

/** As the user is told of it, such as "GIF pictures". */
export const describeKind = (file: MediaFile): string =>
  isPdf(file) ? "PDFs" : `${file.mediaType.replace("image/", "").toUpperCase()} pictures`;

/** The tag sets the file apart from the question. */
export const showFile = ({ name, text }: { name: string; text: string }): string =>
  `<file>\nName: ${name}\n\n${text}\n</file>`;

/** Also by its text alone. */
export const canRead = (model: ReachedModel, file: MediaFile): boolean =>
  takesFile(model, file) || file.text !== undefined;

/** A PDF's text stands before the question where the model reads no PDFs. What it can't read at all stays out. */
export function fitFiles(model: ReachedModel, content: string, files: readonly MediaFile[]) {
  const taken = files.filter((file) => takesFile(model, file));
  const texts = files
    .filter((file) => !taken.includes(file))
    .flatMap(({ name, text }) => (text === undefined ? [] : showFile({ name, text })));
  return { content: [...texts, content].join("\n\n"), files: taken };
}

/** Reads the files that the user has chosen into the draft. */
import { ATTACHMENT_LIMITS } from "#common/chat/attachmentLimits.ts";
import { readTextFile } from "#common/decodeText.ts";
import { announce } from "#ui/index.ts";
import { type Attachment, isBinaryAttachment, selectAttachments } from "../../../lib/chat/attachments.ts";
import { fitPicture } from "../../../lib/pictures.ts";
import { filesOfDraft } from "../state/messageDrafts.ts";
import type { ChatPage } from "../state/page.ts";

const readAsDataUrl = (file: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });

async function readAttachment(file: File): Promise<Attachment> {
  const { name, size, type } = file;
  try {
    // The service doesn't know its user's language, and so not the code page of an old text.
    const content = isBinaryAttachment(file) ? file : new Blob([await readTextFile(file)], { type });
    return { name, size, type, dataUrl: await readAsDataUrl(content) };
  } catch {
    throw new Error(`"${name}" could not be read, so nothing was attached`);
  }
}

async function readIntoDraft(page: ChatPage, files: readonly File[]): Promise<void> {
  // A phone's photographs take some seconds. Their user may have gone to another chat by then, which is not to get them.
  const draft = filesOfDraft(page);
  const tell = (attachError: string | null) => draft.findPage()?.setState({ attachError });
  // More are refused anyway.
  const fitted = files.length > ATTACHMENT_LIMITS.maxFiles ? files : await Promise.all(files.map(fitPicture));
  const { accepted, error } = selectAttachments(draft.read(), fitted);
  tell(error);
  try {
    const read = await Promise.all(accepted.map(readAttachment));
    // Another selection may have been read meanwhile.
    const attachments = draft.read();
    const fitting = selectAttachments(attachments, read);
    if (fitting.accepted.length > 0) draft.write([...attachments, ...fitting.accepted]);
    tell(fitting.error ?? error);
    if (fitting.accepted.length > 0)
      announce(`Attached: ${fitting.accepted.map(({ name }) => name).join(", ")}`);
  } catch (failure) {
    tell((failure as Error).message);
  }
}

export function attachFiles(page: ChatPage, files: readonly File[]): void {
  const reading = Promise.all([page.attaching, readIntoDraft(page, files)]).then(() => {
    if (page.attaching === reading) page.attaching = null;
  });
  page.attaching = reading;
}

/** The files of a conversation's earlier questions: a later question about them needs them too. */
import { ATTACHMENT_LIMITS, MIB } from "#common/chat/attachmentLimits.ts";
import type { OrchestrateResult } from "#common/chat/wire.ts";
import { type Attachment, isBinaryAttachment, totalSize } from "../../../lib/chat/attachments.ts";
import type { ChatMessage, SentFile } from "../../../lib/chat/messages.ts";
import type { Turn } from "./turn.ts";

/** A turn, or the draft of one. */
interface Asked
  extends Pick<Turn, "conversation" | "settings" | "privacy" | "earlierMessages" | "laterMessages"> {
  readonly plan: { readonly attachments: readonly Attachment[]; readonly injectContext: boolean };
}

export const isAtHand = (file: SentFile): file is Attachment => file.dataUrl !== undefined;

/**
 * The names of files that came after a question which is asked again. The service adds all that it has kept unless they are
 * named, and another vendor's model must not get what it is not asked about. Phones call every photograph "image.jpg".
 */
export function listLaterFiles({ privacy, laterMessages }: Asked): string[] {
  // Outside Smart mode it keeps none and adds none, and a private file's name may not leave as it is.
  if (privacy !== "smart") return [];
  const kept = laterMessages().filter(({ _privacy = "smart" }) => _privacy === "smart");
  return [...new Set(kept.flatMap(({ attachments = [] }) => attachments.map(({ name }) => name)))];
}

/** What the service has said that it keeps, and adds by itself: only in Smart mode, and with memory on. */
function listKept(turn: Asked): readonly string[] {
  if (turn.privacy !== "smart" || turn.settings.contextStrategy === "off") return [];
  const later = listLaterFiles(turn);
  const kept = turn.earlierMessages().findLast(({ kept_files }) => kept_files)?.kept_files ?? [];
  return kept.filter((name) => !later.includes(name));
}

const questionsWithFiles = (turn: Asked) =>
  turn.plan.injectContext
    ? turn.earlierMessages().filter(({ role, attachments }) => role === "user" && attachments?.length)
    : [];

/** A private question's file never leaves as it is, and no private turn may carry what can't be redacted here. */
const mayLeave = (file: Attachment, { _privacy }: ChatMessage, { privacy }: Asked) =>
  privacy === "private" ? !isBinaryAttachment(file) : _privacy !== "private";

/**
 * Those that go along once more: the newest that fit beside the question's own, but for what the service has kept. A text
 * takes the place of the earlier one of its name, as it does at the service.
 */
export function listFilesToResend(turn: Asked, kept = listKept(turn)): Attachment[] {
  const chosen: Attachment[] = [];
  const [earlier, { messages }] = [turn.earlierMessages(), turn.conversation.getState()];
  // Of a question that was stopped, has failed or was asked in another mode, it has kept nothing: under that name, it still
  // has an earlier version.
  const isKept = (message: ChatMessage, name: string) =>
    kept.includes(name) && earlier[earlier.indexOf(message) + 1]?.kept_files?.includes(name);
  // One that was asked again for another model has brought its files the first time.
  const placeOf = ({ id, repeats }: ChatMessage) =>
    messages.findIndex((message) => message.id === (repeats ?? id));
  const newestFirst = questionsWithFiles(turn).toSorted((one, other) => placeOf(other) - placeOf(one));
  const newer = new Set(turn.plan.attachments.map(({ name }) => name));
  for (const message of newestFirst) {
    for (const file of message.attachments ?? []) {
      if (!isAtHand(file) || isKept(message, file.name) || !mayLeave(file, message, turn)) continue;
      if (newer.has(file.name) && !isBinaryAttachment(file)) continue;
      const all = [...turn.plan.attachments, ...chosen];
      const fits =
        all.length < ATTACHMENT_LIMITS.maxFiles &&
        totalSize([...all, file]) <= ATTACHMENT_LIMITS.maxTotalMib * MIB;
      if (fits && !all.some(({ dataUrl }) => dataUrl === file.dataUrl)) chosen.push(file);
    }
    for (const { name } of message.attachments ?? []) newer.add(name);
  }
  // Phones call all photographs alike: "the first photo" is the one that came first.
  const sent = questionsWithFiles(turn).flatMap(({ attachments = [] }) => attachments);
  return chosen.sort((one, other) => sent.indexOf(one) - sent.indexOf(other));
}

/** As far as a page can tell that was loaded again, and no longer has their contents. */
const isSameFile = (one: SentFile, other: SentFile): boolean =>
  one.name === other.name && one.size === other.size;

const isPicture = ({ type = "" }: SentFile): boolean => /^image\/(?!svg)/.test(type);

/** The names of which more pictures came than went along again: phones call every photograph "image.jpg". */
function listShortNames(pictures: readonly SentFile[], again: readonly string[]): string[] {
  const came = pictures.map(({ name }) => name);
  const countIn = (names: readonly string[], name: string) => names.filter((one) => one === name).length;
  return came.filter((name) => countIn(came, name) > countIn(again, name));
}

/** Also the own ones of a question that is asked again, once they are gone. */
const listFilesBefore = (turn: Turn): SentFile[] => [
  ...(turn.plan.lostFiles ?? []),
  ...questionsWithFiles(turn).flatMap(({ attachments = [] }) => attachments),
];

/** One that was attached twice goes along once. */
export const listEarlierPictures = (turn: Turn): SentFile[] =>
  listFilesBefore(turn).filter(
    (file, at, files) =>
      isPicture(file) &&
      !turn.plan.attachments.some((own) => isSameFile(own, file)) &&
      files.findIndex((one) => isSameFile(one, file)) === at,
  );

/** The names of those that the model did not get, and that the user has not excluded. */
export function listMissingFiles(
  turn: Turn,
  { context_meta, earlier_files = [], unread_files = [] }: OrchestrateResult,
): string[] | undefined {
  const { excluded } = turn.settings.contextPins;
  const sent = [
    ...turn.plan.attachments.map(({ name }) => name),
    ...earlier_files,
    ...(context_meta?.sources ?? []).flatMap(({ source, title }) => (source === "attachment" ? title : [])),
  ];
  const files = listFilesBefore(turn);
  const short = listShortNames(listEarlierPictures(turn), earlier_files);
  const missing = files
    .map(({ name }) => name)
    .filter((name) => (!sent.includes(name) || short.includes(name)) && !excluded.includes(`file:${name}`));
  const all = new Set([...missing, ...unread_files]);
  return all.size > 0 ? [...all] : undefined;
}

/** Everything that a turn takes off the device, after the local replacement of personal data. */
import type { OrchestrateRequest, WireAttachment } from "#common/chat/wire.ts";
import { decodeText } from "#common/decodeText.ts";
import { escapeRegExp } from "#common/text.ts";
import { fromBase64, toBase64 } from "#ui/helpers/base64.ts";
import type { PrivacyMode } from "../../../lib/api/privacyMode.ts";
import { type Attachment, isBinaryAttachment } from "../../../lib/chat/attachments.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import {
  asTakenAlong,
  isPartOfConversation,
  isUnanswered,
  outboundText,
} from "../../../lib/chat/outbound.ts";
import { PLACEHOLDER, patternOf } from "../../../lib/chat/privacy/placeholders.ts";
import {
  pseudonymizeByPattern,
  redactLocallyFailClosed,
  restorePseudonyms,
} from "../../../lib/chat/privacy/pseudonymize.ts";
import { utf8 } from "../../../lib/crypto/encoding.ts";
import { listBlockedPhrases, listSavedInstructions } from "../api.ts";
import type { Conversation } from "../state/conversation.ts";
import { isAtHand, listFilesToResend } from "./earlierFiles.ts";
import type { Turn } from "./turn.ts";

/** The service takes no more of them. */
const MOST_WORDS = 100;

export interface OutboundTexts {
  prompt: string;
  context: OrchestrateRequest["context"];
  attachments: WireAttachment[];
  systemPrompt: string;
}

/** Names in a picture or a PDF can't be replaced here. */
export function refusePrivateFiles(privacy: PrivacyMode, attachments: readonly Attachment[]): string | null {
  const file = privacy === "private" && attachments.find(isBinaryAttachment);
  return file
    ? `"${file.name}" can't be sent in private mode: personal data in a picture or PDF can't be replaced on this device. Remove the file, or choose another privacy mode.`
    : null;
}

/** Replaces personal data for one conversation, and remembers the originals for its answers. */
export function createRedactor(
  conversation: Conversation,
  excludedWords: ReadonlySet<string>,
  listOpenTexts?: () => readonly string[],
) {
  const options = { excludedWords, reversalMap: conversation.reversalMap };
  const failClosed = async (text: string) => (await redactLocallyFailClosed(text, options)).pseudonymized;
  const byPattern = async (text: string, owner?: ChatMessage) =>
    (await pseudonymizeByPattern(text, { ...options, listOpenTexts, owner })).pseudonymized;

  /** For what was said in private, and for all that leaves in private mode. */
  async function closedText(message: ChatMessage, privacy: PrivacyMode): Promise<string> {
    const text =
      outboundText(message, privacy) ??
      conversation.redactedTexts.get(message) ??
      (await failClosed(message.content));
    conversation.redactedTexts.set(message, text);
    return text;
  }

  /** What this device has hidden in private turns, with its placeholders, unless an open question says it too. */
  async function findPrivateWords(): Promise<ReadonlyMap<string, string>> {
    const { messages } = conversation.getState();
    const closed = messages.filter((one) => one._privacy === "private" && isPartOfConversation(one));
    const sent = await Promise.all(closed.map((message) => closedText(asTakenAlong(message), "private")));
    const tokens = new Set<string>(sent.join("\n").match(PLACEHOLDER));
    const words = new Map<string, string>();
    for (const [token, word] of conversation.reversalMap) if (tokens.has(token)) words.set(word, token);
    if (words.size === 0) return words;
    const asked = messages.filter(({ role, _privacy }) => role === "user" && _privacy !== "private");
    const said = asked.map(({ content }) => content).join("\n");
    for (const word of said.match(patternOf([...words.keys()])) ?? []) words.delete(word);
    return words;
  }
  let privateWords: ReturnType<typeof findPrivateWords> | undefined;
  async function hidePrivateWords(text: string): Promise<string> {
    privateWords ??= findPrivateWords();
    const words = await privateWords;
    return words.size > 0
      ? text.replace(patternOf([...words.keys()]), (word) => words.get(word) ?? word)
      : text;
  }

  return {
    failClosed,
    byPattern,

    /** An earlier message as it may leave in the given mode: what was replaced once doesn't follow a turn later. */
    async messageText(message: ChatMessage, privacy: PrivacyMode): Promise<string> {
      const { content, _wireText, role } = message;
      if (privacy === "private" || message._privacy === "private") return closedText(message, privacy);
      if (role === "user") return _wireText ?? byPattern(content, message);
      // In an answer, the service has put back what it had hidden in memories and earlier chats, and the page the names
      // that private mode had: no pattern finds these again.
      const text = await byPattern(_wireText ?? content, message);
      // One that comes from history, was rewritten or chosen from several is known only as the page shows it.
      return _wireText === undefined ? hidePrivateWords(text) : text;
    },
  };
}

const readText = ({ dataUrl }: Attachment): string =>
  decodeText(fromBase64(dataUrl.slice(dataUrl.indexOf(",") + 1)));

/** Outside private mode: the text files of the draft, and those that earlier questions have sent as they are. */
export const listOpenTexts = (own: readonly Attachment[], { getState }: Conversation): string[] =>
  [
    ...own,
    ...getState().messages.flatMap(({ _privacy, attachments = [] }) =>
      _privacy === "private" ? [] : attachments.filter(isAtHand),
    ),
  ]
    .filter((file) => !isBinaryAttachment(file))
    .map(readText);

async function redactTextFile(
  file: Attachment,
  redact: (text: string) => Promise<string>,
): Promise<WireAttachment> {
  const bytes = utf8(await redact(readText(file)));
  return {
    name: await redact(file.name),
    type: "text/plain",
    size: bytes.length,
    content_base64: `data:text/plain;base64,${toBase64(bytes)}`,
  };
}

const asAttached = ({ dataUrl, ...file }: Attachment): WireAttachment => ({
  ...file,
  content_base64: dataUrl,
});

/** An address stays only for a file that goes along: one that came later, or was never sent, gives nothing away. */
export function openRedactor(turn: Turn) {
  const { conversation, page, plan } = turn;
  let texts: readonly string[] | undefined;
  const readTexts = () =>
    [...plan.attachments, ...listFilesToResend(turn, [])]
      .filter((file) => !isBinaryAttachment(file))
      .map(readText);
  return createRedactor(conversation, page.getState().excludedWords, () => {
    texts ??= readTexts();
    return texts;
  });
}

/** The messages before the turn's question, as they may leave. */
export function listContext(turn: Turn): Promise<OutboundTexts["context"]> {
  const { plan, privacy } = turn;
  const redactor = openRedactor(turn);
  // The model would answer the unanswered ones all together with this one.
  const earlier = plan.injectContext
    ? turn.earlierMessages().filter((_, index, all) => !isUnanswered(all, index))
    : [];
  return Promise.all(
    earlier.map(async (message) => ({
      role: message.role === "user" ? ("user" as const) : ("assistant" as const),
      content: await redactor.messageText(asTakenAlong(message), privacy),
      ...(message.timestamp && { at: message.timestamp }),
    })),
  );
}

/** The question's own files, and those of earlier questions. */
export function listFiles(turn: Turn, earlier = listFilesToResend(turn)): Promise<WireAttachment[]> {
  const { failClosed } = createRedactor(turn.conversation, turn.page.getState().excludedWords);
  const toWire = async (file: Attachment) =>
    turn.privacy === "private" ? redactTextFile(file, failClosed) : asAttached(file);
  return Promise.all([
    ...turn.plan.attachments.map(toWire),
    ...earlier.map(async (file) => ({ ...(await toWire(file)), earlier: true as const })),
  ]);
}

/** In private mode it fails with a `PrivacyRedactionError` unless every text has passed. */
export async function applyLocalStep(turn: Turn): Promise<OutboundTexts> {
  const { plan, privacy } = turn;
  const redactor = openRedactor(turn);
  const isPrivate = privacy === "private";

  // What earlier messages give away may stand alone in the question.
  const context = await listContext(turn);
  const asWritten = plan._skipPreview && !isPrivate;
  const prompt = asWritten
    ? plan.prompt
    : await (isPrivate ? redactor.failClosed : redactor.byPattern)(plan.prompt);
  const attachments = await listFiles(turn);
  const systemPrompt = isPrivate ? await redactor.failClosed(plan.systemPrompt) : plan.systemPrompt;
  return { prompt, context, attachments, systemPrompt };
}

/** In a text without capitals. Scripts that have none put no blanks between words, or particles beside them. */
const IN_WORD = "[\\p{Ll}\\p{M}\\p{N}]";

/** As rules mean it: whole words, also with an ending as in "Annas". */
function hasPhrase(text: string, phrase: string): boolean {
  const isInWord = (sign: string) => new RegExp(IN_WORD, "u").test(sign);
  const start = isInWord(phrase.slice(0, 1)) ? `(?<!${IN_WORD})` : "";
  const end = isInWord(phrase.slice(-1)) ? `(?=s?(?!${IN_WORD}))` : "";
  return new RegExp(start + escapeRegExp(phrase) + end, "u").test(text);
}

/**
 * A rule that blocks an address, or words around one, must meet them, so the service is told which of its phrases were
 * written. It learns nothing else of what was hidden: "Berg" must not tell it of Mrs Schönberger.
 */
export async function nameBlockedWords(
  { conversation, requestOptions }: Turn,
  request: OrchestrateRequest,
): Promise<OrchestrateRequest> {
  const sent = request.prompt.toLowerCase();
  const written = restorePseudonyms(request.prompt, conversation.reversalMap).toLowerCase();
  if (written === sent) return request;
  const phrases = (await listBlockedPhrases(requestOptions)).map((phrase) => phrase.trim().toLowerCase());
  const named = phrases.filter(
    (phrase) => phrase !== "" && hasPhrase(written, phrase) && !hasPhrase(sent, phrase),
  );
  return named.length > 0 ? { ...request, hidden_words: [...new Set(named)].slice(0, MOST_WORDS) } : request;
}

/** The service would add a project's instructions, guidelines, personas and playbooks with the names in them. */
export async function redactSavedInstructions(
  turn: Turn,
  request: OrchestrateRequest,
): Promise<OrchestrateRequest> {
  if (turn.privacy !== "private") return request;
  const { failClosed } = createRedactor(turn.conversation, turn.page.getState().excludedWords);
  const saved = await listSavedInstructions(request, turn.requestOptions);
  const redacted = Object.entries(saved?.instructions ?? {}).map(async ([id, text]) => [
    id,
    await failClosed(text),
  ]);
  return { ...request, redacted_instructions: Object.fromEntries(await Promise.all(redacted)) };
}

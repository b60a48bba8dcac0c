/**
 * The message box's text is a draft of its conversation until it is sent, also over a reload. Its files last as long as
 * the tab: they may be large. Their number outlasts it, so that nobody asks about files which are gone.
 */
import type { ModelPin } from "#common/chat/wire.ts";
import { pluralize } from "#common/text.ts";
import type { PrivacyMode } from "../../../lib/api/privacyMode.ts";
import type { Attachment } from "../../../lib/chat/attachments.ts";
import { draftStore, keepDraft, readDraft } from "../../../lib/drafts/draftStore.ts";
import { type Conversation, changeSettings } from "./conversation.ts";
import { findLocalModel } from "./modelPin.ts";
import type { ChatPage } from "./page.ts";

interface MessageDraft {
  text: string;
  /** In which mode it was written, and its files attached: neither must turn up in a chat that is less private. */
  privacy: PrivacyMode;
  /** The model on this computer for which it was written: in another tab, a vendor's must not get it instead. */
  localModel?: ModelPin | undefined;
}

/** All conversations in which nothing was sent share one draft: the next new chat shows it again. */
const NEW_CHAT = "chat:new";

/** Conversations that go on from one of another tool, and in which something was asked: their address names them now. */
const askedOn = new WeakSet<Conversation>();

function nameOf(conversation: Conversation): string {
  const { phase, messages } = conversation.getState();
  // What it begins with was said elsewhere. Until its first question, each visit gives it another id.
  if (conversation.continues && messages.some(({ _sentAt }) => _sentAt)) askedOn.add(conversation);
  const isBegun = conversation.continues
    ? askedOn.has(conversation)
    : phase === "opening" || messages.some(({ role, _unsent }) => role === "user" && !_unsent);
  return isBegun ? `chat:${conversation.id}` : NEW_CHAT;
}

const nameOfFiles = (name: string) => `${name}:files`;
const nameOfFileCount = (name: string) => `${name}:file-count`;

function keepFiles(name: string, attachments: readonly Attachment[], privacy: PrivacyMode = "smart"): void {
  const hasFiles = attachments.length > 0;
  const count = hasFiles && privacy !== "incognito" ? attachments.length : undefined;
  // The number never stands there without the files, but for after a reload.
  if (!count) keepDraft(nameOfFileCount(name), undefined);
  keepDraft(nameOfFiles(name), hasFiles ? attachments : undefined, { onDevice: false });
  if (count) keepDraft(nameOfFileCount(name), count);
}

const privacyOf = (conversation: Conversation): PrivacyMode =>
  conversation.getState().settings.composerPrivacy;

/** The page whose message box shows a draft. */
let shownBy: ChatPage | null = null;

/** The files of the open draft, for work that may end when its user is in another chat or on another page. */
export function filesOfDraft(page: ChatPage) {
  const { conversation } = page.getState();
  const findPage = (): ChatPage | null => {
    const shown = shownBy;
    return shown && nameOf(shown.getState().conversation) === nameOf(conversation) ? shown : null;
  };
  return {
    /** Null while the draft is not on the screen. */
    findPage,
    read(): readonly Attachment[] {
      const kept = readDraft(nameOfFiles(nameOf(conversation))) as readonly Attachment[] | undefined;
      return findPage()?.getState().attachments ?? kept ?? [];
    },
    write(attachments: readonly Attachment[]): void {
      const shown = findPage();
      if (shown) {
        shown.setState({ attachments });
        return;
      }
      const name = nameOf(conversation);
      const localModel = findLocalModel(page.getState(), conversation.getState().settings);
      // It keeps their mode, too.
      if (!readDraft(name))
        keepDraft(name, { text: "", privacy: privacyOf(conversation), localModel }, { onDevice: false });
      keepFiles(name, attachments, privacyOf(conversation));
    },
  };
}

/** Keeps drafts and message box in step until the function that it answers is called. */
export function followMessageDrafts(page: ChatPage): () => void {
  shownBy = page;
  let { conversation } = page.getState();
  let name = nameOf(conversation);
  const localModelNow = () => findLocalModel(page.getState(), conversation.getState().settings);

  const keep = () => {
    const { input: text, attachments } = page.getState();
    const current = nameOf(conversation);
    // The first message gives a new chat a draft of its own, and its refusal takes that back.
    if (current !== name) {
      keepDraft(name, undefined);
      keepFiles(name, []);
    }
    name = current;
    const [privacy, localModel] = [privacyOf(conversation), localModelNow()];
    const isEmpty = text === "" && attachments.length === 0;
    const kept = readDraft(name) as MessageDraft | undefined;
    // A text that is only shown stays with the tab that has left it.
    const isSame = kept?.text === text && kept.privacy === privacy && kept.localModel === localModel;
    const draft = isSame ? kept : { text, privacy, localModel };
    keepDraft(name, isEmpty ? undefined : draft, { onDevice: text !== "" && privacy !== "incognito" });
    keepFiles(name, attachments, privacy);
  };
  const show = ({ text, privacy, localModel }: MessageDraft) => {
    if (privacy !== "smart" && privacy !== privacyOf(conversation))
      changeSettings(conversation, { composerPrivacy: privacy });
    if (localModel && localModel !== localModelNow())
      changeSettings(conversation, { model: localModel, modelOptions: {} });
    page.setState({ input: text });
  };
  const read = () => readDraft(nameOf(conversation)) as MessageDraft | undefined;
  const readFiles = () => readDraft(nameOfFiles(nameOf(conversation))) as readonly Attachment[] | undefined;
  /** A phone drops the page while its user is elsewhere. Their text is there again, and would leave without its photographs. */
  const tellLostFiles = () => {
    const place = nameOfFileCount(nameOf(conversation));
    const count = readDraft(place);
    if (typeof count !== "number" || readFiles()) return;
    keepDraft(place, undefined);
    page.setState({
      attachError: `This page was closed meanwhile, and ${pluralize(count, "attached file")} went with it. Attach again what your question needs.`,
    });
  };

  const followConversation = () =>
    conversation.subscribe(({ settings }, earlier) => {
      const { composerPrivacy, model } = earlier.settings;
      const isChanged = settings.composerPrivacy !== composerPrivacy || settings.model !== model;
      if (isChanged || nameOf(conversation) !== name) keep();
    });
  let stopFollowing = followConversation();

  const stopKeeping = page.subscribe((state, earlier) => {
    if (state.conversation === conversation) {
      if (state.input !== earlier.input || state.attachments !== earlier.attachments) keep();
      return;
    }
    const left: MessageDraft = {
      text: earlier.input,
      privacy: privacyOf(conversation),
      localModel: localModelNow(),
    };
    stopFollowing();
    ({ conversation } = state);
    stopFollowing = followConversation();
    name = nameOf(conversation);
    tellLostFiles();
    const attachments = readFiles() ?? (name === NEW_CHAT && !read() ? earlier.attachments : []);
    // Whoever finds that a question belongs into a new chat takes it along. Without one, the new chat has the usual mode.
    const isTakenAlong = name === NEW_CHAT && (left.text !== "" || attachments.length > 0);
    show(read() ?? (isTakenAlong ? left : { text: "", privacy: "smart" }));
    page.setState({ attachments });
    keep();
  });
  // After a reload the drafts arrive a moment after the page.
  const stopReading = draftStore.subscribe(() => {
    tellLostFiles();
    const draft = read();
    if (draft && !page.getState().input) show(draft);
  });

  tellLostFiles();
  const draft = read();
  const attachments = readFiles();
  if (attachments) page.setState({ attachments });
  const { input } = page.getState();
  if (draft) show({ ...draft, text: [...new Set([draft.text, input])].filter(Boolean).join("\n\n") });
  else if (input) keep();
  return () => {
    if (shownBy === page) shownBy = null;
    stopFollowing();
    stopKeeping();
    stopReading();
  };
}

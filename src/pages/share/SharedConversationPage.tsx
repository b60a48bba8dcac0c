/** Shows a conversation from a public link. The key stands in the link's fragment, which no server ever sees. */
import { LockKeyhole } from "lucide-react";
import { useEffect, useState } from "react";
import { useParams } from "react-router";
import { LoadingState, SvgIcon } from "#ui/index.ts";
import { config } from "../../lib/config.ts";
import { ShareRefused } from "./fetchShare.ts";
import { openSharedConversation, type SharedConversation, type SharedMessage } from "./sharedConversation.ts";

/**
 * Stands for every failure that brings no text of its own, such as a key that doesn't fit or
 * decrypted bytes that aren't JSON. It names both causes because the page can't tell them apart.
 */
const WRONG_KEY = "Decryption failed. The key may be incorrect or the data is corrupted.";

/**
 * The name tells which other fields exist, so the conversation can be read only after "done" and
 * the text only after "error". The usual way is loading, decrypting, done; an error can follow
 * either of the first two.
 */
type State =
  | { name: "loading" }
  | { name: "decrypting" }
  | { name: "done"; conversation: SharedConversation }
  | { name: "error"; text: string };

export function SharedConversationPage() {
  const { id = "" } = useParams();
  const [state, setState] = useState<State>({ name: "loading" });

  useEffect(() => {
    let current = true;
    // Every change of state in the effect goes through here, the one from the callback included.
    // After the cleanup it does nothing, so a slow reply for a former id can't overwrite the
    // present one.
    const show = (next: State) => {
      if (current) setState(next);
    };
    // The hash includes its sign, so "#ab12" gives "ab12", and a link without a fragment gives "".
    const key = window.location.hash.slice(1);
    // Without a key nothing could be opened, so no request is made at all. Returning without a
    // cleanup is fine here, as nothing is under way.
    if (!key) {
      show({ name: "error", text: "This link requires a decryption key." });
      return;
    }
    // Matters when the id changes: the component stays mounted and would go on showing the former
    // conversation or error.
    show({ name: "loading" });
    // The callback runs between the two requests, once the record of the share has been found, and
    // only changes the label of the waiting page. A ShareRefused carries a text meant for the
    // visitor; other errors are replaced, since their messages are technical.
    openSharedConversation(id, key, () => show({ name: "decrypting" })).then(
      (conversation) => show({ name: "done", conversation }),
      (failure) =>
        show({ name: "error", text: failure instanceof ShareRefused ? failure.message : WRONG_KEY }),
    );
    return () => {
      current = false;
    };
  }, [id]);

  if (state.name === "loading" || state.name === "decrypting") {
    return (
      <main className="full-notice">
        <LoadingState label={state.name === "loading" ? "Loading share..." : "Decrypting..."} />
      </main>
    );
  }
  if (state.name === "error") {
    return (
      <main className="full-notice">
        <span className="entry__icon">
          <SvgIcon of={LockKeyhole} />
        </span>
        <h1 className="title">Cannot open this share</h1>
        <p className="lead" role="alert">
          {state.text}
        </p>
        <a href={config.webOrigin}>Go to Corvane →</a>
      </main>
    );
  }
  // The conversation is parsed JSON that nobody has checked, so missing messages become an empty
  // list with a line that says so. An empty title gets the general heading, just like a missing
  // one.
  const { title, tool, messages = [] } = state.conversation;
  return (
    <main className="page public-page shared">
      <p className="note">
        <a href={config.webOrigin}>Corvane</a> / Shared conversation
      </p>
      <div className="row">
        {tool && <code className="badge">{tool}</code>}
        <h1 className="title">{title || "Shared Conversation"}</h1>
      </div>
      <div className="shared__messages">
        {messages.length === 0 && <p className="lead">No messages to display.</p>}
        {messages.map((message, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the messages never change their order
          <SharedMessageBubble key={at} message={message} />
        ))}
      </div>
      <footer className="block note">
        Shared via <a href={config.webOrigin}>Corvane</a> — private, cross-vendor AI chat
      </footer>
    </main>
  );
}

/**
 * Only the role "user" makes a user's bubble; any other role, or none, is drawn as the AI's. The
 * mark stands before the text for the AI and after it for the user. The content is set as plain
 * text, so Markdown or HTML in it shows as written.
 */
export function SharedMessageBubble({ message }: { message: SharedMessage }) {
  const isUser = message.role === "user";
  const avatar = <span className="mark mark--round">{isUser ? "U" : "AI"}</span>;
  return (
    <div className={isUser ? "bubble bubble--user" : "bubble"}>
      {!isUser && avatar}
      <p>{message.content ?? ""}</p>
      {isUser && avatar}
    </div>
  );
}

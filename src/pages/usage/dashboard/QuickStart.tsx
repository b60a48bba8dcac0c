/** The dashboard's ways to start: three links, and a box whose text opens a new chat. */
import { Link, useNavigate } from "react-router";
import { Button, cx } from "#ui/index.ts";
import { useDraft } from "../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../lib/onSubmit.ts";
import { isOnTouchScreen, sendOnEnter } from "../../../lib/sendOnEnter.ts";

/**
 * Renders link cards from a fixed list, and a composer that passes its text to the chat page in
 * the query string. The text is held as a draft under one key. The form's submit and the
 * textarea's key handler are both given the same start function, which empties the draft before it
 * navigates.
 */
const QUICK_ACTIONS = [
  { label: "New chat", description: "Ask Corvane anything", to: "/app/chat", isPrimary: true },
  { label: "Import history", description: "Bring past AI chats in", to: "/app/import" },
  { label: "Add API keys", description: "Use your own vendors", to: "/app/vendors" },
];

export const QuickActions = () => (
  <div className="dashboard-cards">
    {QUICK_ACTIONS.map(({ label, description, to, isPrimary }) => (
      <Link key={to} to={to} className={cx(isPrimary && "dashboard-cards__primary")}>
        <strong>{label}</strong>
        <span className="note">{description}</span>
        <span className="dashboard-cards__action">Open</span>
      </Link>
    ))}
  </div>
);

export function QuickComposer() {
  const navigate = useNavigate();
  const [text, setText] = useDraft<string>("dashboard:prompt", "");
  const prompt = text.trim();
  // Steers only the hints on screen; the key handler is attached either way.
  const sendsOnEnter = !isOnTouchScreen();

  function start() {
    // The disabled button does not cover the textarea's key handler, so blank text is stopped here
    // as well.
    if (!prompt) return;
    setText("");
    // The prompt was read before the draft was emptied, so it is still whole. Encoding keeps a
    // character such as & from ending the q parameter. The state travels beside the address and
    // not in it, so a copied link does not carry it.
    void navigate(`/app/chat?q=${encodeURIComponent(prompt)}`, { state: { isOwnText: true } });
  }

  return (
    <form className="stack" onSubmit={onSubmit(start)}>
      <p className="heading">Quick start</p>
      <textarea
        className="input"
        rows={2}
        aria-label="Quick composer — type a prompt to start a new chat"
        placeholder={`Ask Corvane anything${sendsOnEnter ? " — press Enter or click Go" : ""}…`}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={sendOnEnter(start)}
      />
      <div className="report-toolbar">
        {sendsOnEnter && <span className="note">Enter sends · Shift+Enter for new line</span>}
        <Button type="submit" variant="primary" disabled={!prompt}>
          Go
        </Button>
      </div>
    </form>
  );
}

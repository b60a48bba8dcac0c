/** The chat: sends a turn and shows the answer. */
import { ArrowUp } from "lucide-react";
import { type FormEvent, useId, useState } from "react";
import { AlertLine, Button, SvgIcon } from "../../../../ui/index.ts";
import type { ChatWorkbenchInput } from "../../app/workspaces.ts";
import { chatBridge, type Payload } from "../../lib/bridge/index.ts";
import { useAction } from "../../lib/useAction.ts";
import "./chat.css";

type Message = Payload<"chat.send">["messages"][number];

export default function ChatWorkbench({ projectState, onTrace }: ChatWorkbenchInput) {
  const sessionId = useId();
  const [messages, setMessages] = useState<Message[]>([]);
  const [draft, setDraft] = useState("");
  const { busy, error, run } = useAction();
  const project = projectState.projects.find(({ active }) => active);

  const send = (event: FormEvent) => {
    event.preventDefault();
    const prompt = draft.trim();
    if (!prompt) return;
    void run(async () => {
      const reply = await chatBridge.send({
        sessionId: `desktop-${sessionId}`,
        prompt,
        messages,
        mode: "auto",
        contextEnabled: true,
        saveHistory: true,
      });
      onTrace(reply);
      setMessages((before) => [
        ...before,
        { role: "user", content: prompt },
        { role: "assistant", content: reply.content },
      ]);
      setDraft("");
    });
  };

  return (
    <section className="chat-workbench" aria-label="Chat">
      <header className="workspace-head">
        <p className="workspace-head__line">
          {project ? `Context from ${project.title}` : "All your memory"}
        </p>
      </header>
      <div className="thread" aria-live="polite">
        {messages.map((message, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a thread only grows
          <article key={index} className={message.role === "user" ? "turn turn--you" : "turn"}>
            <span className="turn__mark">{message.role === "user" ? "You" : "C"}</span>
            <p className={message.role === "user" ? "asked" : "prose"}>{message.content}</p>
          </article>
        ))}
        {busy && <p className="thinking">Corvane is working</p>}
      </div>
      <div className="writing-place">
        {error && <AlertLine>{error}</AlertLine>}
        <form className="writing-desk chat-composer" onSubmit={send}>
          <textarea
            rows={3}
            aria-label="Message Corvane"
            placeholder="Ask anything. Corvane will carry the useful context across models…"
            value={draft}
            onChange={(event) => setDraft(event.target.value)}
          />
          <footer>
            <Button
              type="submit"
              look="send"
              small
              aria-label="Send message"
              disabled={busy || !draft.trim()}
            >
              Send <SvgIcon of={ArrowUp} small />
            </Button>
          </footer>
        </form>
      </div>
    </section>
  );
}

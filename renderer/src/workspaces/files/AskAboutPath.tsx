/** Asks about one indexed path. The answer is found on this computer; its trace goes to the window's panel. */
import { type FormEvent, useEffect, useRef, useState } from "react";
import { AlertLine, Button, useAction, useLatest } from "#ui/index.ts";
import type { Tracing } from "../../app/workspaceInputs.ts";
import { type Result, retrievalBridge } from "../../lib/bridge/index.ts";
import { useKept } from "../../lib/useKept.ts";
import type { AnswerTrace } from "../../trace/answerTrace.ts";
import { shortenPath } from "./path.ts";

/**
 * A submitted question goes to the bridge together with the path, and the reply is used twice: it
 * is kept in state to show the answer with its sources, and `localRetrievalTrace` turns it into
 * the trace that `onTrace` receives. `useAction` carries the busy and error state of the request,
 * while `useLatest` tells whether a reply still counts when it arrives.
 */
type LocalAnswer = Result<"retrieval.ask">;

/**
 * Both the text and `context.count` come from `sourceCount`, not from the length of `sources`. One
 * source reads "1 local source matched", none reads "0 local sources matched".
 */
export function localRetrievalTrace({ sourceCount, sources }: LocalAnswer): AnswerTrace {
  const matched = sourceCount === 1 ? "1 local source" : `${sourceCount} local sources`;
  return {
    vendor: "This device",
    model: "Local retrieval",
    mode: "private",
    usage: { inputTokens: 0, outputTokens: 0, costUsd: 0, latencyMs: 0 },
    context: { enabled: true, count: sourceCount, tokens: 0, sources },
    trace: [
      {
        label: "Local retrieval",
        detail: `${matched} matched — nothing left this device`,
        status: "complete",
      },
    ],
    verification: null,
  };
}

export function AskAboutPath({ path, onTrace }: Tracing & { path: string }) {
  const name = shortenPath(path);
  // The path is part of the key, so a question kept for one path does not turn up under another.
  const [question, setQuestion] = useKept<string>(`question about ${path}`, "");
  const [answer, setAnswer] = useState<LocalAnswer>();
  const { busy, error, run } = useAction();
  const begin = useLatest();
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current?.focus(), []);

  const ask = (event: FormEvent) => {
    event.preventDefault();
    // A blank question ends before `begin()`, so it does not outdate one that is still under way.
    if (!question.trim()) return;
    // Taken before the request and asked after it: a reply that has been overtaken changes neither
    // the answer nor the trace.
    const isWanted = begin();
    void run(async () => {
      const found = await retrievalBridge.ask(path, question.trim());
      if (!isWanted()) return;
      setAnswer(found);
      onTrace(localRetrievalTrace(found));
    });
  };

  // An earlier answer stays in state but is hidden while the next question runs and after a
  // failure, so it is not read as the reply to the new one.
  return (
    <section className="ask-path" aria-label={`Ask about ${name}`}>
      <form className="ask-path__line" onSubmit={ask}>
        <input
          ref={field}
          className="input"
          aria-label={`Question about ${name}`}
          placeholder="Ask a question about this…"
          value={question}
          onChange={(event) => setQuestion(event.target.value)}
        />
        <Button type="submit" variant="primary" busy={busy && "Asking…"} disabled={!question.trim()}>
          Ask
        </Button>
      </form>
      <p className="note">Answered on this computer. Nothing is uploaded.</p>
      {error && <AlertLine>{error}</AlertLine>}
      {answer && !busy && !error && (
        <>
          <p className="ask-path__answer" role="status">
            {answer.answer}
          </p>
          <p className="row note">
            Sources
            {answer.sources.map(({ id, title }) => (
              <span key={id} className="source" title={id}>
                {title}
              </span>
            ))}
          </p>
        </>
      )}
    </section>
  );
}

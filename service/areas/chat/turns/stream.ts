/** A running turn as a stream of events: its stages, its text, and one last event that says how it ended. */
import type { OrchestrateResult } from "#common/chat/wire.ts";
import { Refusal } from "../../../errors.ts";
import type { RoutedTurn } from "../../../services/assistant/steps/generate.ts";
import type { TurnListener, TurnResult } from "../../../services/assistant/types.ts";
import type { EventStream } from "../../../services/events.ts";

/**
 * The codes that the clients have sentences for. Other failures send their own sentence, which for a limit may say how
 * long it lasts.
 */
const KNOWN_CODES = ["provider_timeout", "provider_unavailable", "provider_auth"];
/** The web chat shows none that is longer, and what a vendor refuses can take it many words to say. */
const LONGEST_SENTENCE = 199;

function errorOf(failure: unknown): string {
  if (!(failure instanceof Refusal)) return "stream_failed";
  const { code, message } = failure;
  if (KNOWN_CODES.includes(code)) return code;
  if (message.length <= LONGEST_SENTENCE) return message;
  const start = message.slice(0, LONGEST_SENTENCE);
  // Of many sentences the whole ones that fit: a budget's refusal ends with advice that can stay out.
  return /^.{100,}[.!?](?= )/s.exec(start)?.[0] ?? `${start.slice(0, -1)}…`;
}

const describeFailure = (failure: unknown) => ({
  error: errorOf(failure),
  ...(failure instanceof Refusal && failure.fields.usage !== undefined && { usage: failure.fields.usage }),
});

/** An answer that comes whole, with signs of life until then. Resolves when the stream has ended. */
export function streamWhole(stream: EventStream, running: Promise<OrchestrateResult>): Promise<void> {
  return running
    .then(
      ({ answer = "", content: _, ...details }) => {
        stream.send({ text: answer });
        stream.send({ done: true, ...details });
      },
      (failure) => {
        stream.send(describeFailure(failure));
        throw failure;
      },
    )
    .finally(stream.end);
}

/** What `run` throws at once is thrown on, before anything is sent. Resolves when the stream has ended. */
export function streamTurn(
  stream: EventStream,
  { turn, route, retrieved, trace }: RoutedTurn,
  run: (listener: TurnListener) => Promise<TurnResult>,
): Promise<void> {
  let streamed = "";
  function sendText(text: string): void {
    stream.send({ text });
    // The page drops this event unless it has an answer to attach it to.
    if (streamed === "") stream.send(retrieved.contextMeta, "context_meta");
    streamed += text;
  }

  function finish({ reply: { answer = "", content: _, ...details } }: TurnResult): void {
    if (streamed === "") sendText(answer);
    stream.send({ done: true, ...details, ...(answer !== streamed && { answer }) });
  }

  const running = run({ onText: sendText });
  stream.send({ id: turn.id }, "turn");
  trace.watch((stage) => stream.send(stage, "stage"));
  if (route.callCount > 1) {
    const estimate = {
      estimate_usd: route.expectedUsd,
      orchestration_mult: route.callCount,
      mode: route.mode,
    };
    stream.send(estimate, "cost.estimated");
  }
  return running
    .then(finish, (failure) => {
      stream.send(describeFailure(failure));
      throw failure;
    })
    .finally(stream.end);
}

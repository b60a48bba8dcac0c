/** The answers that are being written: their text goes to the window piece by piece, and the window can stop them. */
import { setTimeout as delay } from "node:timers/promises";
import { CodedError } from "#node/errors.ts";
import type { EmitEvent } from "../../bridge/eventBus.ts";

/** Pieces that follow each other faster than a screen shows them travel together. */
const TOGETHER_MS = 25;
const LONGEST_PIECE = 100_000;
/** What takes longer to book and keep holds up the application's end, or a removal, no more. */
const FINISH_MS = 3_000;

export interface LiveAnswer {
  /** Aborted when the user stops the answer. */
  readonly signal?: AbortSignal;
  /** Takes the text as it is written. Absent where nobody reads along. */
  readonly onText?: (text: string) => void;
}

export type LiveAnswers = ReturnType<typeof createLiveAnswers>;

export function createLiveAnswers(emit: EmitEvent = () => {}) {
  const running = new Map<string, AbortController>();
  /** By their turns. Also those that the window has stopped, until they are booked and in the history. */
  const unfinished = new Map<string, Promise<unknown>>();
  const settled = (answers: Iterable<unknown>) =>
    Promise.race([Promise.allSettled(answers), delay(FINISH_MS)]);

  function stopAll(): void {
    for (const turn of running.values()) turn.abort();
  }

  /** The first piece leaves at once. */
  function createPieces(turnId: string) {
    let waiting = "";
    let timer: NodeJS.Timeout | undefined;
    function send(): void {
      timer = undefined;
      if (!waiting) return;
      for (let at = 0; at < waiting.length; at += LONGEST_PIECE)
        emit("chat.answerWritten", { turnId, text: waiting.slice(at, at + LONGEST_PIECE) });
      waiting = "";
      timer = setTimeout(send, TOGETHER_MS);
    }
    return {
      add(text: string): void {
        waiting += text;
        if (!timer) send();
      },
      end: () => clearTimeout(timer),
    };
  }

  return {
    /** Ends at the latest when the window stops the turn, whatever `answer` still waits for. */
    async run<T>(turnId: string | undefined, answer: (live: LiveAnswer) => Promise<T>): Promise<T> {
      if (!turnId) return answer({});
      const stop = new AbortController();
      running.set(turnId, stop);
      const pieces = createPieces(turnId);
      const stopped = new Promise<never>((_, reject) => {
        const refuse = () => reject(new CodedError("ANSWER_STOPPED", "The answer was stopped."));
        stop.signal.addEventListener("abort", refuse, { once: true });
      });
      try {
        const onText = (text: string) => void (stop.signal.aborted || pieces.add(text));
        const whole = answer({ signal: stop.signal, onText });
        unfinished.set(turnId, whole);
        const settle = () => void unfinished.delete(turnId);
        whole.then(settle, settle);
        return await Promise.race([whole, stopped]);
      } finally {
        pieces.end();
        running.delete(turnId);
      }
    },

    /** Done once what was written is in the history: whoever removes the conversation then removes that too. */
    async stop(turnId: string): Promise<boolean> {
      const turn = running.get(turnId);
      turn?.abort();
      if (turn) await settled([unfinished.get(turnId)]);
      return turn !== undefined;
    },

    /** For a window that has lost its page, and with it whoever could read or stop them. */
    stopAll,

    /** For the application's end: what was written until now is paid for, and somebody may have read it. */
    async finish(): Promise<void> {
      stopAll();
      await settled(unfinished.values());
    },
  };
}

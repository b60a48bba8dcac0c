/** The conversation, set like a dialogue in a book. */

import { ArrowRight } from "lucide-react";
import {
  memo,
  type RefObject,
  useCallback,
  useDeferredValue,
  useEffect,
  useLayoutEffect,
  useRef,
} from "react";
import { answersHere } from "#common/residency.ts";
import { vendorLabel } from "#common/vendors.ts";
import { AlertLine, Button, cx, muteLog, QuestionText, SvgIcon, showQuestion } from "#ui/index.ts";
import { AnswerText } from "../../../lib/turnTexts.tsx";
import { destinationsOf } from "../../../trace/answerTrace.ts";
import { countAnswered, strategyInForce, type ThreadEntry } from "../chatState.ts";
import { planeToChatMode, strategyLabel } from "../preferences.ts";
import { useChat, useWorkbench } from "../useChat.ts";
import { FirstModel } from "./FirstModel.tsx";
import { contextText, costText, latencyText, tokensText } from "./texts.ts";

const READER_MOVES = ["wheel", "touchmove", "pointerdown", "keydown"] as const;

/** The browser sets aside whole parts of a long thread, and so has few things to watch. */
const PART = 20;
const inParts = (thread: readonly ThreadEntry[]) =>
  Array.from({ length: Math.ceil(thread.length / PART) }, (_, part) =>
    thread.slice(part * PART, (part + 1) * PART),
  );

interface ThreadInput {
  onSaveArtifact(entry: ThreadEntry): void;
}

export const Thread = memo(function Thread({ onSaveArtifact }: ThreadInput) {
  const thread = useChat((state) => state.thread);
  const busy = useChat((state) => state.busy);
  const sessionId = useChat((state) => state.sessionId);
  const scroller = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another conversation brings what was said before
  useLayoutEffect(() => muteLog(scroller.current), [sessionId]);
  const showLastQuestion = useQuestionInView(scroller);
  const answered = busy ? countAnswered(thread) : thread.length;

  return (
    <div
      ref={scroller}
      className="thread"
      role="log"
      aria-label="Conversation"
      aria-live="polite"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also for those who have no pointer
      tabIndex={0}
    >
      <h2 className="unseen">Conversation</h2>
      {thread.length === 0 && !busy && <Starters />}
      {inParts(thread.slice(0, answered)).map((part) => (
        <div key={part[0]?.id} className="thread__part">
          {part.map((entry) => (
            <Turn key={entry.id} entry={entry} onSaveArtifact={onSaveArtifact} />
          ))}
        </div>
      ))}
      {busy && <Writing onWritten={showLastQuestion} />}
      {thread.slice(answered).map((entry) => (
        <Turn key={entry.id} entry={entry} onSaveArtifact={onSaveArtifact} />
      ))}
    </div>
  );
});

/**
 * Whoever asks sees the question, and then its answer from the beginning: as the answer grows, the question moves up
 * to the edge and stays there. Who scrolls while they read is left alone until the next question.
 */
function useQuestionInView(scroller: RefObject<HTMLDivElement | null>): () => void {
  const newest = useChat((state) => state.thread.at(-1)?.id);
  const asked = useChat((state) => state.thread.findLast(({ role }) => role !== "assistant")?.id);
  const isLeftAlone = useRef(false);
  const show = useCallback(() => {
    const { current: view } = scroller;
    if (isLeftAlone.current || !view) return;
    showQuestion(
      view,
      [...view.querySelectorAll(".thread__part :is(.turn--you, [role='separator'])")].at(-1),
    );
  }, [scroller]);

  useEffect(() => {
    const leaveAlone = () => {
      isLeftAlone.current = true;
    };
    const { current } = scroller;
    for (const type of READER_MOVES) current?.addEventListener(type, leaveAlone, { passive: true });
    return () => {
      for (const type of READER_MOVES) current?.removeEventListener(type, leaveAlone);
    };
  }, [scroller]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each question is shown anew
  useEffect(() => {
    isLeftAlone.current = false;
  }, [asked]);
  useEffect(() => {
    if (!newest) return;
    show();
    // What stands above is laid out only as it comes into sight, and then pushes the question away.
    const observer = new ResizeObserver(show);
    for (const part of scroller.current?.querySelectorAll(".thread__part") ?? []) observer.observe(part);
    return () => observer.disconnect();
  }, [newest, show, scroller]);
  return show;
}

/** The answer that is being written. Only this part is drawn again with each piece. */
function Writing({ onWritten }: { onWritten(): void }) {
  const strategy = useChat(strategyInForce);
  const written = useDeferredValue(useChat((state) => state.written));
  useEffect(() => {
    if (written) onWritten();
  }, [written, onWritten]);
  return (
    <div className="turn" aria-busy="true">
      <span className="turn__mark" aria-hidden="true">
        C
      </span>
      {written ? (
        <AnswerText text={written} />
      ) : (
        <p className="thinking">{strategyLabel(strategy)} is working</p>
      )}
    </div>
  );
}

const UNSAVED_TEXTS = {
  history: "This exchange could not be saved to your history. Copy what you want to keep.",
  "disk-full":
    "This exchange could not be saved to your history: the disk is full. Copy what you want to keep, and free some space.",
  devices:
    "This exchange is saved on this computer only: your vault could not take it for your other devices.",
};

function byline(meta: ThreadEntry["meta"]): string {
  if (meta?.mode === "compare") return `${strategyLabel("compare")} · ${destinationsOf(meta).length} asked`;
  return meta ? `${vendorLabel(meta.vendor || "Corvane")} · ${meta.model || "Response"}` : "Corvane";
}

/** Several were wanted, and the one on this computer was asked alone. */
const stayedHere = (meta: ThreadEntry["meta"]) =>
  meta !== undefined &&
  !["", "single"].includes(meta.mode) &&
  answersHere(meta.vendor) &&
  destinationsOf(meta).length === 1;

/** The vendor that was to give a single answer, where another one's stands in for it. */
function findFailedVendor(meta: ThreadEntry["meta"]): string | undefined {
  if (!meta || !["", "single"].includes(meta.mode)) return undefined;
  const [first] = destinationsOf(meta);
  return first?.vendor === meta.vendor ? undefined : first?.vendor;
}

const Turn = memo(function Turn({ entry, onSaveArtifact }: { entry: ThreadEntry } & ThreadInput) {
  const { role, content, meta, brokenOff } = entry;
  const failedVendor = findFailedVendor(meta);
  if (role === "divider")
    return (
      // biome-ignore lint/a11y/useSemanticElements: it parts turns with words
      <div className="turns-rule" role="separator" aria-label={content}>
        {content}
      </div>
    );
  if (role === "user")
    return (
      // Whoever has just written it needn't hear it.
      <article className="turn turn--you" aria-live="off">
        <span className="turn__mark">You</span>
        <QuestionText text={content} />
      </article>
    );
  return (
    <article className="turn">
      <span className="turn__mark" aria-hidden="true">
        C
      </span>
      {!brokenOff && <p className="turn__by">{byline(meta)}</p>}
      <AnswerText text={content} />
      {brokenOff && <p className="note thread__aside">{brokenOff}</p>}
      {meta?.retired && (
        <p className="note thread__aside">
          {vendorLabel(meta.vendor)} no longer offers {meta.retired}, so {meta.model} answered.
        </p>
      )}
      {meta?.persona && (
        <p className="note thread__aside">
          “{meta.persona}” answered, your account's active persona. The web app's chat switches it off.
        </p>
      )}
      {failedVendor && (
        <p className="note thread__aside">
          {vendorLabel(failedVendor)} gave no answer, so {vendorLabel(meta?.vendor)} did. The trace says why.
        </p>
      )}
      {stayedHere(meta) && (
        <p className="note thread__aside">
          Only this model was asked: no vendor gets this chat until you pick a vendor's model.
        </p>
      )}
      {meta?.isLone && !stayedHere(meta) && (
        <p className="note thread__aside">This is one model's answer alone: no other one has added to it.</p>
      )}
      {meta?.wanted && (
        <p className="note thread__aside">
          Only this model was asked. “{strategyLabel(meta.wanted)}” needs a vendor that is connected here.
        </p>
      )}
      {meta?.isUnreviewed && !brokenOff && (
        <p className="note thread__aside">
          This answer was not verified.{" "}
          {meta.verification
            ? "The model that was to check it gave no verdict."
            : "“Full” needs a vendor that is connected here."}
        </p>
      )}
      {meta?.unsaved && <AlertLine>{UNSAVED_TEXTS[meta.unsaved]}</AlertLine>}
      {meta && (
        // The answer is news, its figures and buttons are there for who looks for them.
        <footer className="turn__foot" aria-live="off">
          <span>{tokensText(meta.usage.inputTokens + meta.usage.outputTokens)}</span>
          <span className={cx(meta.usage.costUsd > 0 && "cost")}>
            {costText(meta.usage.costUsd, meta.usage.costUnknown)}
          </span>
          <span>{latencyText(meta.usage.latencyMs)}</span>
          <span>{contextText(meta.context)}</span>
          <Button variant="quiet" small onClick={() => onSaveArtifact(entry)}>
            Save artifact
          </Button>
        </footer>
      )}
    </article>
  );
});

const CHAT_STARTERS = [
  ["Continue the work", "Review my recent project context and tell me the highest-impact next step."],
  ["Cross-check a decision", "Analyze the strongest arguments for and against my latest technical decision."],
  ["Find what I forgot", "Search my relevant history for constraints or decisions I may be overlooking."],
] as const;

function Starters() {
  const { sendChatTurn } = useWorkbench();
  const contextEnabled = useChat((state) => state.contextEnabled);
  const mode = useChat((state) => planeToChatMode(state.contextPlane));
  // Private mode asks no account, so it knows what was said here, and no memory.
  const known = mode === "private" ? "earlier chats and files" : "memory and files";
  return (
    <div className="chat-start" aria-live="off">
      <FirstModel />
      <p className="title">
        Ask anything.{" "}
        {contextEnabled && mode !== "incognito"
          ? `Corvane picks up your ${known}.`
          : `Your ${known} stay out of it.`}
      </p>
      {CHAT_STARTERS.map(([title, prompt]) => (
        <button key={title} type="button" onClick={() => void sendChatTurn(prompt)}>
          <strong>{title}</strong>
          <span>{prompt}</span>
          <SvgIcon of={ArrowRight} small />
        </button>
      ))}
    </div>
  );
}

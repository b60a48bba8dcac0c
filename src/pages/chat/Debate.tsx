/** Puts one question to several models, which debate it in rounds. */
import type { DebateResult } from "#common/chat/research.ts";
import { Button, errorText, TextAreaField, useLoad } from "#ui/index.ts";
import { useDraft, useFormDraft } from "../../lib/drafts/useDraft.ts";
import { sendOnEnter } from "../../lib/sendOnEnter.ts";
import { notifyToast } from "../../lib/toastBus.ts";
import { listUsableModels, runDebate } from "./research/api.ts";
import { DebateResultView } from "./research/debate/DebateResultView.tsx";
import { DebateSettingsForm } from "./research/debate/DebateSettingsForm.tsx";
import { buildDebateRequest, countAnswers, DEFAULT_DEBATE_SETTINGS } from "./research/debate/settings.ts";
import { ResearchNotices } from "./research/ResearchNotices.tsx";
import { RunFailure } from "./research/RunFailure.tsx";
import { useKeptResult } from "./research/useKeptResult.ts";
import { useStoppableAction } from "./research/useStoppableAction.ts";
import "./research/research.css";

/**
 * Maps error codes to advice on what to change in the settings. The key type is `unknown` so that
 * a failure without a code can be looked up as well; it finds nothing and falls through to the
 * general text.
 */
const DEBATE_ERROR_TEXTS = new Map<unknown, string>([
  ["manual_requires_participants", "Pick at least 2 participants for manual mode."],
  ["min_participants", "At least 2 participants are required. Add another or use Auto."],
  ["policy_requires_domain", "Pick a domain (code / legal / strategy / general)."],
  ["forbidden_required_conflict", "You can't both require and forbid the same model."],
]);

/** The question box may be scrolled out of sight, so a failure also shows as a toast. */
function reportFailure(failure: unknown): string {
  const text = DEBATE_ERROR_TEXTS.get((failure as { code?: string }).code) ?? errorText(failure);
  notifyToast(text);
  // The same text is returned for the page, so the toast and the message by the form agree.
  return text;
}

interface Outcome {
  result: DebateResult;
  /**
   * The raw answer to the same question, present only after a comparison has been run for this
   * result.
   */
  raw?: DebateResult;
  /**
   * Optional, so `start` has to cope with a kept result that does not name its question.
   */
  question?: string;
  /** It was debated without context itself. */
  isRaw?: boolean | undefined;
}

export default function Debate() {
  const models = useLoad(listUsableModels);
  const [question, setQuestion] = useDraft<string>("debate:question", "");
  // The result outlasts a visit to another page, and so must the limits that the next run is to keep.
  const [settings, changeSettings] = useFormDraft("debate:settings", DEFAULT_DEBATE_SETTINGS);
  const [outcome, setOutcome] = useKeptResult<Outcome>("debate");
  // The hook gets the reporter, which turns a failure into text, and the line to show when the
  // reader stops the run.
  const debate = useStoppableAction(
    "debate",
    reportFailure,
    "Debate stopped. Nothing was kept from this run.",
  );

  /** With `compareWith` the same question is debated raw, and the result goes beside that one. */
  const start = (compareWith?: Outcome) => {
    // A comparison reuses the question of the kept result, even if the box has changed since, so
    // that both sides answer the same one. If that result names none, the box is used.
    const asked = compareWith?.question ?? question;
    if (!asked.trim()) return;
    void debate.run(async (signal, turn_id) => {
      // The settings are the present ones for a comparison too, so limits changed after the first
      // run apply to the second. The last argument asks for raw mode.
      const request = buildDebateRequest(asked, settings, Boolean(compareWith));
      const reply = await runDebate({ ...request, turn_id }, signal);
      // A reply can arrive normally and still carry an error. Throwing sends it down the same path
      // as a failed request and keeps `setOutcome` from storing it as a result.
      if (reply.error) {
        // A plain string becomes the message. An object has its fields copied onto the error, so
        // that its `code` is there for the lookup in `DEBATE_ERROR_TEXTS`.
        throw Object.assign(
          new Error(),
          typeof reply.error === "string" ? { message: reply.error } : reply.error,
        );
      }
      // A comparison keeps the first result and sets or replaces only `raw`. A new debate builds
      // the outcome from nothing, which also drops the raw answer that belonged to the previous
      // question.
      setOutcome(
        compareWith
          ? { ...compareWith, raw: reply }
          : { result: reply, question: asked, isRaw: request.rawMode },
      );
    });
  };

  // The handlers call `start` through an arrow, as otherwise the event would arrive as
  // `compareWith` and start a raw run. The comparison is not offered for a result that was itself
  // raw. The last result stays in view during a run, so the first answer can be read while the raw
  // one is under way.
  return (
    <div className="page debate">
      <div className="research">
        <h1 className="title">Devezezaze debate</h1>
        <DebateSettingsForm settings={settings} models={models} onChange={changeSettings} />
      </div>
      <div className="research">
        <ResearchNotices models={models} />
        <TextAreaField
          label="Question"
          rows={2}
          placeholder="Ask a question to debate…"
          value={question}
          onChange={(event) => setQuestion(event.target.value)}
          onKeyDown={sendOnEnter(() => start())}
        />
        <p className="note">
          Estimated cost: up to <span className="cost">~{countAnswers(settings)}× a single call</span>
        </p>
        <div className="row">
          <Button
            variant="send"
            disabled={!question.trim()}
            busy={debate.busy && "Running…"}
            onClick={() => start()}
          >
            Debate
          </Button>
          {debate.busy && <Button onClick={debate.stop}>Stop</Button>}
          {outcome && !outcome.isRaw && !debate.busy && (
            <Button disabled={!question.trim()} onClick={() => start(outcome)}>
              Compare with raw mode
            </Button>
          )}
        </div>
        <RunFailure error={debate.error} spent={debate.spent} />
        {outcome && <DebateResultView result={outcome.result} raw={outcome.raw} />}
      </div>
    </div>
  );
}

/** Sends one prompt to several models, and shows where they agree. */

import { useState } from "react";
import { CHAT_MODE_NAMES } from "#common/chat/modeNames.ts";
import {
  PIPELINE_ROLES,
  type PipelineRole,
  type ResearchMode,
  type ResearchResult,
} from "#common/chat/research.ts";
import type { ModelPin } from "#common/chat/wire.ts";
import { Button, errorText, Field, Segments, Select, TextAreaField, useLoad } from "#ui/index.ts";
import { RESEARCH_COSTS } from "../../lib/chat/modeCosts.ts";
import { choosePanel } from "../../lib/chat/models.ts";
import { useDraft, useFormDraft } from "../../lib/drafts/useDraft.ts";
import type { AskedIn } from "./controller/beginChatWith.ts";
import { listUsableModels, runResearch } from "./research/api.ts";
import { EngineSlots, StageAssignments } from "./research/compare/Engines.tsx";
import { PipelineResultView } from "./research/compare/PipelineResultView.tsx";
import { ResearchResultView } from "./research/compare/ResearchResultView.tsx";
import { ResearchNotices } from "./research/ResearchNotices.tsx";
import { RunFailure } from "./research/RunFailure.tsx";
import { useKeptResult } from "./research/useKeptResult.ts";
import { useStoppableAction } from "./research/useStoppableAction.ts";
import "./research/research.css";

/**
 * The number of model slots on the page. It sets both how many models the panel asks for and the
 * length to which the defaults are padded.
 */
const ENGINES = 3;

const MODES = [
  { value: "compare", label: "Compare" },
  { value: "debate", label: "Debate" },
  { value: "pipeline", label: CHAT_MODE_NAMES.pipeline },
] as const;
/**
 * Keyed by the values of `MODES`, so a new mode needs an entry here as well.
 */
const RUNNING_LABELS = { compare: "Comparing…", debate: "Debating…", pipeline: "Running step by step…" };
/**
 * Pairs of value and label, both strings as the select uses them. `run` turns the picked one into
 * a number.
 */
const ROUNDS = ["1", "2", "3", "4"].map((count) => [count, count] as const);

interface Choice {
  /** Null until one is changed. */
  engines: (ModelPin | null)[] | null;
  /**
   * Holds only the roles that were changed by hand. A role that is absent takes its default, which
   * can still shift when the list of models loads.
   */
  stages: Partial<Record<PipelineRole, string>>;
}
const NO_CHOICE: Choice = { engines: null, stages: {} };

export default function Compare() {
  const models = useLoad(listUsableModels);
  const [prompt, setPrompt] = useDraft<string>("compare:prompt", "");
  // Mode and rounds are plain state, so unlike the prompt and the models they start afresh on each
  // visit.
  const [mode, setMode] = useState<ResearchMode>("compare");
  const [rounds, setRounds] = useState("2");
  // The prompt outlasts a visit to another page, and so must the models that it is meant for.
  const [chosen, choose] = useFormDraft("compare:models", NO_CHOICE);
  // The mode is kept with the result because the two kinds of result have different views, and the
  // selector may have moved on since the run.
  const [outcome, setOutcome] = useKeptResult<{
    mode: ResearchMode;
    result: ResearchResult;
    prompt?: string;
    /** Results that earlier releases have kept name neither. */
    asked?: AskedIn;
  }>("compare");
  const research = useStoppableAction("compare", (failure) => errorText(failure, "Request failed"));

  // Where there are fewer models, the service chooses for the other slots.
  const panel = choosePanel(models.data ?? [], ENGINES);
  // Pads the panel with null up to the fixed length: two usable models give [a, b, null]. While
  // the list is still loading, all three are null.
  const defaults = Array.from({ length: ENGINES }, (_, at) => panel[at] ?? null);
  // Until someone picks, the slots follow the defaults and fill in when the list loads. After the
  // first pick the whole array is stored, so later changes in the list no longer move the slots.
  const engines = chosen.engines ?? defaults;
  // Roles without a choice go round the defaults: with three slots, the role at place 3 gets slot
  // 0 again. A null slot becomes an empty string. The defaults are used here and not `engines`, so
  // picks in the slots do not reach the stages.
  const stages = PIPELINE_ROLES.map((role, place) => ({
    role,
    model: chosen.stages[role] ?? defaults[place % defaults.length] ?? "",
  }));

  // The parameter hides the state of the same name on purpose of use: a retry from a pipeline
  // result runs the pipeline even if the selector now shows another mode.
  const run = (mode: ResearchMode) => {
    // The button is disabled for a blank prompt, but a retry does not pass through that button, so
    // the check is needed here too.
    if (!prompt.trim()) return;
    void research.run(async (signal, turn_id) => {
      // `rounds` and `stages` are sent only in the mode that uses them, since spreading `false`
      // adds no key. Null entries in `models` go out as they are.
      const request = {
        turn_id,
        prompt: prompt.trim(),
        models: engines,
        mode,
        include_sources: true,
        ...(mode === "debate" && { rounds: Number(rounds) }),
        ...(mode === "pipeline" && { stages }),
      };
      // Runs only after the reply has come, so a failed or aborted request leaves the kept result
      // in place. The mode and prompt are those of this run and not what the page shows by then.
      setOutcome({ mode, prompt: request.prompt, ...(await runResearch(request, signal)) });
    });
  };

  // The slots are disabled in pipeline mode, where the stages name the models instead. `stages` is
  // replaced as one field, so the earlier picks have to be spread in or changing one role would
  // drop the others. An older result is hidden while a run is busy and returns if that run fails.
  return (
    <div className="page research">
      <header className="page-head">
        <h1 className="title">Compare &amp; Debate</h1>
        <p className="lead">
          Send one prompt to multiple models. See where they agree, where they disagree, and a synthesized
          answer.
        </p>
        <p className="lead">
          Estimated cost: <span className="cost">~{RESEARCH_COSTS[mode]}× a single call</span>
        </p>
      </header>
      <ResearchNotices models={models} />
      <div className="research-form">
        <TextAreaField
          label="Prompt"
          rows={4}
          placeholder="Ask a question that deserves multiple opinions — research, strategy, a tricky decision…"
          value={prompt}
          onChange={(event) => setPrompt(event.target.value)}
        />
        <EngineSlots
          engines={engines}
          models={models.data ?? []}
          disabled={mode === "pipeline"}
          onChange={(engines) => choose({ engines })}
        />
        <div className="row research-run">
          <Segments<ResearchMode> legend="Mode" value={mode} options={MODES} onPick={setMode} />
          {mode === "debate" && (
            <Field label="Rounds">
              <Select value={rounds} options={ROUNDS} onPick={setRounds} />
            </Field>
          )}
          <span className="row research-end">
            <Button
              variant="send"
              disabled={!prompt.trim()}
              busy={research.busy && RUNNING_LABELS[mode]}
              onClick={() => run(mode)}
            >
              Run {mode === "pipeline" ? "step by step" : mode}
            </Button>
            {research.busy && <Button onClick={research.stop}>Stop</Button>}
          </span>
        </div>
        {mode === "pipeline" && (
          <StageAssignments
            stages={stages}
            models={models.data ?? []}
            onChange={(role, model) => choose({ stages: { ...chosen.stages, [role]: model } })}
          />
        )}
      </div>
      <RunFailure error={research.error} spent={research.spent} />
      {outcome &&
        !research.busy &&
        (outcome.mode === "pipeline" ? (
          <PipelineResultView result={outcome.result} onRetry={() => run("pipeline")} />
        ) : (
          <ResearchResultView
            result={outcome.result}
            mode={outcome.mode}
            prompt={outcome.prompt}
            asked={outcome.asked}
          />
        ))}
    </div>
  );
}

/** What routing has learned for each task class, and what routines have learned of the user's interests. */
import { formatDecimal } from "#common/figures.ts";
import {
  type BanditSummary,
  type ConvergenceStage,
  SAMPLES_TO_LOCK,
  summarizeBanditStates,
} from "#common/learning.ts";
import { pluralize } from "#common/text.ts";
import { Badge, Button, InlineConfirm, LoadingState, Meter, useAction, useLoad, useSave } from "#ui/index.ts";
import { clearInterests, loadBanditStates, loadInterests, resetLearning } from "../api.ts";
import { SettingsCard, SettingsRow } from "../parts/index.ts";
import { NOT_AVAILABLE } from "../parts/texts.ts";

/**
 * Shows how far routing has settled for each task class and which digest topics carry weight.
 * LearningTab loads the bandit states, has them summarized and gives each summary to TaskClass,
 * which picks its label, description and tone from this table by the summary's `state`. The table
 * merely describes the stages; the numbers in its texts decide nothing. RoutineInterestMemory
 * loads separately, so a failure in one card leaves the other usable. After a successful erase
 * both change the loaded data in place instead of loading it again.
 */
const CONVERGENCE_STAGES: Record<
  ConvergenceStage,
  { label: string; description: string; tone?: "warning" | "good" }
> = {
  exploring: { label: "Exploring", description: "Still learning your preferences (< 20 samples)." },
  converging: { label: "Converging", description: "Building confidence (20–49 samples).", tone: "warning" },
  locked: {
    label: "Locked in",
    description: "High confidence in your preference (50+ samples).",
    tone: "good",
  },
};

function TaskClass({ task_class, n, state, preferred_arm, onReset }: BanditSummary & { onReset(): void }) {
  const { busy, run } = useAction();
  const { label, description, tone } = CONVERGENCE_STAGES[state];
  // An arm written as "vendor:model" yields "model". Without a colon the second part is undefined
  // and the whole arm is used. An empty arm stays empty, which also suppresses the "Prefers" hint
  // below.
  const model = preferred_arm.split(":")[1] ?? preferred_arm;
  // The row is removed through onReset only when `run` reports success. After a failure it stays,
  // so the user does not take the learning for erased.
  const reset = async () => {
    if (await run(() => resetLearning(task_class))) onReset();
  };
  // The exploring stage has no tone: the badge then gets undefined, and the meter falls back to
  // "accent". The meter's full length is SAMPLES_TO_LOCK, so it shows the way to the last stage.
  return (
    <div className="stack">
      <SettingsRow label={task_class} hint={model && `Prefers ${model} based on ${n} interactions`}>
        <span className="note">{n} samples</span>
        <Badge tone={tone}>{label}</Badge>
        <Button small title="Reset learning for this task class" busy={busy && "…"} onClick={reset}>
          Reset
        </Button>
      </SettingsRow>
      <Meter label={`Samples for ${task_class}`} value={n} max={SAMPLES_TO_LOCK} tone={tone ?? "accent"} />
      <p className="note">{description}</p>
    </div>
  );
}

function RoutineInterestMemory() {
  const { data: topics, error, loading, setData } = useLoad(loadInterests);
  const clearing = useSave(3000);
  // The list is emptied only after the server call succeeded. The empty list then brings up the
  // "No interest signals" text and takes the clear button away, with no second load.
  const clear = async () => {
    if (await clearing.run(clearInterests)) setData([]);
  };
  // Zero counts as positive: it gets the good tone and "▲ +". For a negative weight no sign is
  // added here, so a minus has to come from formatDecimal. Boolean() around the length matters
  // because React would print a bare 0 as text.
  return (
    <SettingsCard
      title="Routine interest memory"
      hint="Corvane tracks which topics you engage with in your daily digests (thumbs up/down) and adjusts future digests accordingly. Signals expire after 14 days."
    >
      {loading && <LoadingState />}
      {error && <p className="note">{NOT_AVAILABLE}</p>}
      {topics?.length === 0 && (
        <p className="note">No interest signals recorded yet. Start rating your routine digests.</p>
      )}
      {topics?.map(({ topic, weight, signals }) => (
        <SettingsRow key={topic} label={topic} hint={pluralize(signals, "signal")}>
          <Badge tone={weight >= 0 ? "good" : "danger"}>
            {weight >= 0 ? "▲ +" : "▼ "}
            {formatDecimal(weight)}
          </Badge>
        </SettingsRow>
      ))}
      {Boolean(topics?.length) && (
        <div>
          <InlineConfirm
            variant="danger"
            question="Cannot be undone."
            confirmLabel="Confirm clear"
            busyLabel="Clearing…"
            onConfirm={clear}
          >
            Clear all interest signals
          </InlineConfirm>
        </div>
      )}
      {clearing.saved && <p role="status">Cleared.</p>}
    </SettingsCard>
  );
}

export function LearningTab() {
  // Summarizing happens inside the loader, so `data` holds summaries and not raw states, and an
  // error thrown while summarizing counts as a failed load.
  const {
    data: summaries,
    error,
    loading,
    setData,
  } = useLoad(async () => summarizeBanditStates(await loadBanditStates()));
  // Matches by task_class, which is also the row's React key, so the name has to be unique among
  // the summaries. It is called from a rendered row, hence after the data has arrived.
  const forget = (taskClass: string) =>
    setData((current) => current.filter(({ task_class }) => task_class !== taskClass));
  // The legend in the second card comes from the same table as the badges, in the order in which
  // its entries are written, and needs no loaded data.
  return (
    <>
      <SettingsCard
        title="What Corvane has learned about you"
        hint="Corvane watches which AI answers you keep vs. discard, and quietly adjusts routing over time. This is on by default and kept with your account; you can erase it here at any time."
      >
        {loading && <LoadingState label="Loading..." />}
        {error && <p className="note">{NOT_AVAILABLE}</p>}
        {summaries?.length === 0 && (
          <div>
            <p>No learning data yet.</p>
            <p className="note">Start using Corvane for a few tasks and it will start adapting.</p>
          </div>
        )}
        {summaries && summaries.length > 0 && (
          <div className="settings-list">
            {summaries.map((summary) => (
              <TaskClass key={summary.task_class} {...summary} onReset={() => forget(summary.task_class)} />
            ))}
          </div>
        )}
      </SettingsCard>
      <SettingsCard title="Convergence stages">
        {Object.values(CONVERGENCE_STAGES).map(({ label, description, tone }) => (
          <p key={label} className="row">
            <Badge tone={tone}>{label}</Badge> {description}
          </p>
        ))}
      </SettingsCard>
      <RoutineInterestMemory />
    </>
  );
}

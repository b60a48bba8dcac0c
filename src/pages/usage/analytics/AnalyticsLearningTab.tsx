/** What routing has learned for each task class, with a way to make it forget. */
import type { LearnedTaskClass } from "#common/api/usage/analytics.ts";
import { pluralize } from "#common/text.ts";
import { Badge, Button, PaneEmptyState, useAction, useLoad } from "#ui/index.ts";
import { ReportState } from "../../../components/report/index.ts";
import { loadLearningState, resetLearning } from "../api.ts";
import { ShareBar } from "../ShareBar.tsx";

/**
 * Lists the learned task classes as cards, each with a button that resets its class.
 * AnalyticsLearningTab owns the loaded list; a card calls resetLearning itself and reports back
 * through onReset, upon which the tab drops that entry from the list without loading it again.
 * When the last card goes, the list is empty and NOTHING_LEARNED takes its place.
 */
const EXPLORING = <Badge>Exploring</Badge>;
/**
 * A status without an entry here falls back to EXPLORING in TaskClassCard, so a new status needs
 * an entry to get a badge of its own.
 */
const LEARNING_STATUS_BADGES = new Map([
  [
    "converging",
    <Badge key="converging" tone="warning">
      Converging
    </Badge>,
  ],
  [
    "locked",
    <Badge key="locked" tone="good">
      Locked in
    </Badge>,
  ],
]);

const NOTHING_LEARNED = (
  <>
    <strong>Corvane hasn't learned your preferences yet</strong>
    <br />
    Keep using it and it'll adapt to your workflow.
  </>
);

function TaskClassCard({ learned, onReset }: { learned: LearnedTaskClass; onReset(): void }) {
  const { task_class, label, status, top_model, total_trials } = learned;
  // Every card has its own action, so one reset shows as busy on its own button and not on the
  // others.
  const reset = useAction();
  // win_rate is a fraction: 0.666 becomes 67, which both the bar and its text use.
  const percent = Math.round(learned.win_rate * 100);
  // onReset runs after resetLearning has resolved. If the call fails, it is skipped and the card
  // stays in the list.
  return (
    <li>
      <p className="report-line">
        <strong>{label}</strong>
        <span className="note report-line__grow">{task_class}</span>
        {LEARNING_STATUS_BADGES.get(status) ?? EXPLORING}
      </p>
      <p>
        Top model: <span className="report-mono">{top_model}</span>
      </p>
      <ShareBar label={`Win rate for ${label}`} percent={percent}>
        {percent}% win rate
      </ShareBar>
      <p className="report-toolbar">
        <span className="note">{pluralize(total_trials, "trial")}</span>
        <Button
          variant="quiet"
          small
          busy={reset.busy && "Resetting…"}
          onClick={() => reset.run(() => resetLearning(task_class).then(onReset))}
        >
          Reset
        </Button>
      </p>
    </li>
  );
}

export function AnalyticsLearningTab() {
  const state = useLoad(loadLearningState);
  // The entry is found by identity, not by task_class, so onReset must pass the very object that
  // came from the list; a copy would remove nothing. The function form of setData works on the
  // list it is given and not on one captured at render, which matters when two resets end close
  // together.
  const remove = (gone: LearnedTaskClass) =>
    state.setData((all) => all.filter((learned) => learned !== gone));
  return (
    <ReportState of={state} failure="Failed to load learning state">
      {(classes) =>
        classes.length === 0 ? (
          <PaneEmptyState text={NOTHING_LEARNED} />
        ) : (
          <ul className="report-list">
            {classes.map((learned) => (
              <TaskClassCard key={learned.task_class} learned={learned} onReset={() => remove(learned)} />
            ))}
          </ul>
        )
      }
    </ReportState>
  );
}

/** Whether memory learns from chats, and what that has cost this month. */
import { formatFixedUsd } from "#common/figures.ts";
import { Skeleton, SwitchRow, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { Section } from "../parts.tsx";
import { loadLearning, setLearning } from "./api.ts";

/**
 * Loads whether learning is on and what it has cost, and writes a change back to the preferences.
 * The placeholder, the switch and the load error exclude one another as long as there is no data.
 * A failed load can be tried again, while a failed change shows its error below the switch.
 */
export function LearningSwitch() {
  const { data, error: loadError, reload, setData } = useLoad(loadLearning);
  const { busy, error, run } = useAction();
  // The switch moves only after the service has accepted the change, so a failure leaves it where
  // it was. Only `enabled` is replaced, since the answer to this request is not the learning data
  // and the shown cost has to stay.
  const change = (enabled: boolean) =>
    run(() => setLearning(enabled).then(() => setData((current) => ({ ...current, enabled }))));
  return (
    <Section
      title="Learning from your chats"
      text="When a Smart chat has rested for a minute, the vendor that answered it is asked which lasting facts, preferences, decisions and goals you stated. Only your own words are remembered. Anything sensitive, uncertain or contradictory waits for your decision."
    >
      <QueryError error={loadError} onRetry={reload} />
      {!data && !loadError && <Skeleton lines={1} label="Loading…" />}
      {data && (
        <SwitchRow
          title="Remember useful things from my chats"
          note={`Cost this month: ${formatFixedUsd(data.cost_this_month_usd, 2)}. It counts for your budgets, and rests when they are nearly spent. Switched off, Corvane still uses what it has learned.`}
          checked={data.enabled}
          disabled={busy}
          onChange={change}
        />
      )}
      <ActionError text={error} />
    </Section>
  );
}

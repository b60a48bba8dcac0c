/** An import on its way, also for whoever comes back from another page. */
import { Meter, Notice } from "#ui/index.ts";
import { PageIntro } from "../../../components/PageIntro.tsx";

interface RunningImportProps {
  vendor: string;
  what: "conversations" | "memories";
  /**
   * Counted in the unit that `what` names, as is total; both are shown as "done of total" and set
   * the meter.
   */
  done: number;
  total: number;
  /**
   * Undefined counts as not waiting, so no notice is shown.
   */
  isWaiting: boolean | undefined;
}

/**
 * Keeps no state of its own: everything shown follows from the props, so it can be mounted at any
 * point of the import.
 */
export function RunningImport({ vendor, what, done, total, isWaiting }: RunningImportProps) {
  return (
    <>
      <PageIntro title={`Adding your ${vendor} history`}>
        <span role="status">You can go on working on other pages. Keep this tab open until it is done.</span>
      </PageIntro>
      {isWaiting && (
        <Notice role="status">
          Corvane can't be reached. The import goes on as soon as it answers again.
        </Notice>
      )}
      <Meter
        label={`Adding your ${what}`}
        value={done}
        max={total}
        start={`Adding your ${what}… ${done.toLocaleString()} of ${total.toLocaleString()}`}
      />
    </>
  );
}

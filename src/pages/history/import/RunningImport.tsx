/** An import on its way, also for whoever comes back from another page. */
import { Meter } from "#ui/index.ts";
import { PageIntro } from "../../../components/PageIntro.tsx";

export function RunningImport({ vendor, done, total }: { vendor: string; done: number; total: number }) {
  return (
    <>
      <PageIntro title={`Adding your ${vendor} history`}>
        You can go on working on other pages. Keep this tab open until it is done.
      </PageIntro>
      <Meter
        label="Adding your conversations"
        value={done}
        max={total}
        start={`Adding your conversations… ${done.toLocaleString()} of ${total.toLocaleString()}`}
      />
    </>
  );
}

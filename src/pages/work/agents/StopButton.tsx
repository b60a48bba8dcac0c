/** Ends a run, beside whatever shows it. */
import { Button } from "#ui/index.ts";
import { useReportedAction } from "../parts.tsx";
import { explainAfter } from "./agentTexts.ts";

export interface StopReport {
  setError(text: string): void;
  /** Loads anew what the page shows of the runs. */
  onStopped(): unknown;
}

interface StopButtonProps {
  /** The agent's name, for whoever only hears the button. */
  agent: string;
  stop(): Promise<unknown>;
  report: StopReport;
}

export function StopButton({ agent, stop, report }: StopButtonProps) {
  const stopping = useReportedAction(report.setError, explainAfter("Could not stop the run"));
  return (
    <Button
      small
      aria-label={`Stop ${agent}`}
      busy={stopping.busy && "Stopping…"}
      onClick={() => stopping.run(() => stop().then(report.onStopped))}
    >
      Stop
    </Button>
  );
}

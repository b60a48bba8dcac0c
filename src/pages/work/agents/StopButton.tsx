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
  /** What the run was asked. */
  title?: string;
  stop(): Promise<unknown>;
  report: StopReport;
}

export function StopButton({ agent, title, stop, report }: StopButtonProps) {
  const stopping = useReportedAction(report.setError, explainAfter("Could not stop the run"));
  return (
    <Button
      small
      aria-label={`Stop ${agent}`}
      aria-description={title}
      busy={stopping.busy && "Stopping…"}
      onClick={() => stopping.run(() => stop().then(report.onStopped))}
    >
      Stop
    </Button>
  );
}

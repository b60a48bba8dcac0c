/** How the agent pages word availability, billing and failures. */
import type { AgentBlueprint, AgentRun, GeneralTool } from "#common/api/work/agents.ts";
import { errorText } from "#ui/index.ts";
import { formatDollars } from "../parts.tsx";

/**
 * An explicit status wins over the tools.
 */
export function agentStatus({ status, tools = [] }: Partial<AgentBlueprint>): "available" | "coming" {
  if (status === "available" || status === "coming") return status;
  // Only an `available` of exactly false counts, so a tool that does not say is taken as
  // available.
  return tools.some(({ available }) => available === false) ? "coming" : "available";
}

const BILLING_NOTES = new Map([
  ["byok", "Billed to your own API key"],
  ["team", "Billed to a team's API key"],
  ["local", "Local model, no charge"],
  ["none", "No charge"],
]);

/**
 * Credits are charged in cents: 25 becomes 0.25 dollars.
 */
export const billingNote = ({ mode, billedCents }: NonNullable<AgentRun["billing"]>): string =>
  mode === "metered"
    ? `Charged ${formatDollars(billedCents / 100, 2)} in credits`
    : (BILLING_NOTES.get(mode) ?? "Charge not reported");

/**
 * One effect beyond reading the database is enough; an empty list asks nothing.
 */
export const toolAsksFirst = ({ side_effects }: GeneralTool): boolean =>
  side_effects.some((effect) => effect !== "none" && effect !== "database_read");

/**
 * Takes the lead first, so the result can serve as a failure handler.
 */
export const explainAfter = (lead: string) => (failure: unknown) =>
  `${lead}: ${errorText(failure, "request failed")}`;

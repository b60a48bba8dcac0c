/** The state of a source, a connector or a capture tool, in a word. */
import { Badge } from "#ui/index.ts";
import { STATE_LABELS, type State } from "./details.ts";

export const StateBadge = ({ state }: { state: State }) => (
  <Badge tone={STATE_LABELS[state].tone}>{STATE_LABELS[state].label}</Badge>
);

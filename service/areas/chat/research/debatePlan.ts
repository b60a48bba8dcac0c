/** Who takes part in a structured debate, in which role and for how long, by the strategy that the user chose. */
import type { DebateBody } from "#common/api/research.ts";
import { USUAL_PARTICIPANTS } from "#common/chat/modeCalls.ts";
import { refuse } from "../../../errors.ts";

/**
 * A Map finds only the keys listed here, so a role taken from a request can't match a name that
 * plain objects inherit, such as "constructor".
 */
export const DEBATE_ROLES = new Map([
  ["proponent", { name: "Proponent", stance: "Make the strongest case for the most promising answer." }],
  [
    "skeptic",
    { name: "Skeptic", stance: "Doubt the obvious answer: look for errors, gaps and counter-examples." },
  ],
  [
    "expert",
    { name: "Domain expert", stance: "Answer as an expert of the field, with its established knowledge." },
  ],
  ["pragmatist", { name: "Pragmatist", stance: "Weigh cost, effort and what works in practice." }],
  ["risk", { name: "Risk analyst", stance: "Look for what can go wrong: safety, security, liability." }],
]);

/**
 * The length of a list is also the number of seats: three for `code`, two for `general`. Each name
 * must be a key of `DEBATE_ROLES`, since `planDebate` checks only the roles that users name.
 */
const DOMAIN_ROLES = {
  code: ["expert", "risk", "pragmatist"],
  legal: ["proponent", "skeptic", "risk"],
  strategy: ["proponent", "skeptic", "pragmatist"],
  general: ["proponent", "skeptic"],
};

export interface DebatePlan {
  /** A model's id for each seat; null leaves the choice to the service. */
  readonly models: readonly (string | null)[];
  /**
   * Belongs to `models` by position. An auto plan leaves it empty, so that no seat has a role.
   */
  readonly roles: readonly (string | null | undefined)[];
  readonly forbiddenModels: readonly string[];
  readonly minParticipants: number;
  readonly maxRounds: number;
  /**
   * Undefined for the policy and manual strategies, which take no ceiling from the envelope.
   */
  readonly costCeilingUsd: number | undefined;
  readonly reason: string;
}

const MIN_PARTICIPANTS = 2;
const MAX_PARTICIPANTS = 6;
const UNBOUND = { forbiddenModels: [], minParticipants: MIN_PARTICIPANTS, costCeilingUsd: undefined };

function planAuto({ envelope }: DebateBody): DebatePlan {
  const { forbiddenModels, maxRounds, costCeilingUsd } = envelope;
  // A model required twice takes one seat and counts once towards the minimum.
  const required = [...new Set(envelope.requiredModels)];
  if (required.some((id) => forbiddenModels.includes(id)))
    throw refuse(400, "forbidden_required_conflict", "You can't both require and forbid the same model.");
  // A maximum of 0 counts as not set and becomes 6, which `??` would not do.
  const max = envelope.participantsMax || MAX_PARTICIPANTS;
  // Each required model needs a seat: three of them with a `participantsMin` of 1 give a minimum
  // of 3.
  const min = Math.max(envelope.participantsMin, MIN_PARTICIPANTS, required.length);
  // Has to come before the next check. The minimum is at least 2, so a maximum of 1 would
  // otherwise be refused with the less telling message.
  if (max < MIN_PARTICIPANTS) throw refuse(400, "min_participants", "At least 2 participants are required.");
  if (min > max)
    throw refuse(400, "invalid_request", `At most ${max} may take part, but the envelope asks for ${min}.`);
  // The usual number is raised to the minimum, then held to the maximum. With a maximum of 2 the
  // count is 2, whatever is usual.
  const count = Math.min(Math.max(USUAL_PARTICIPANTS, min), max);
  // Required models take the first seats: one of them in a count of three gives its id, null,
  // null.
  return {
    models: Array.from({ length: count }, (_, at) => required[at] ?? null),
    roles: [],
    forbiddenModels,
    minParticipants: min,
    maxRounds,
    costCeilingUsd,
    reason: "Chosen within the envelope: the required models first, then your preferred ones.",
  };
}

/**
 * Refuses a body that can't be planned by throwing. Any strategy other than "auto" and "policy" is
 * handled as the manual one.
 */
export function planDebate(body: DebateBody): DebatePlan {
  const { strategy, domain, participants, maxRounds } = body;
  if (strategy === "auto") return planAuto(body);
  if (strategy === "policy") {
    if (domain === "") throw refuse(400, "policy_requires_domain", "Pick a domain.");
    const roles = DOMAIN_ROLES[domain];
    const reason = `The policy for "${domain}" names the roles; your preferred models take them.`;
    return { ...UNBOUND, models: roles.map(() => null), roles, maxRounds, reason };
  }
  if (participants.length < MIN_PARTICIPANTS)
    throw refuse(400, "manual_requires_participants", "Pick at least 2 participants.");
  const roles = participants.map(({ role }) => role);
  // A participant without a role is allowed; only a role that is given must be known.
  const unknown = roles.find((role) => role && !DEBATE_ROLES.has(role));
  if (unknown) throw refuse(400, "invalid_request", `There is no role "${unknown}".`);
  return {
    ...UNBOUND,
    models: participants.map(({ id }) => id),
    roles,
    maxRounds,
    reason: "You named them.",
  };
}

/** What the user can set for a debate, and the request that follows from it. */
import { readAmount } from "#common/amounts.ts";
import { USUAL_PARTICIPANTS } from "#common/chat/modeCalls.ts";
import type { DebateRequest } from "../api.ts";

export const CONTEXT_LAYERS = [
  ["memory", "Memory"],
  ["goals", "Goals"],
  ["guidelines", "Guidelines"],
  ["history", "History"],
  ["project", "Project mount"],
] as const;

export interface DebateSettings {
  strategy: "auto" | "policy" | "manual";
  /** Each strategy keeps its own. */
  maxRounds: Record<DebateSettings["strategy"], number>;
  /** In the order in which they were ticked. */
  contextLayers: (typeof CONTEXT_LAYERS)[number][0][];
  rawMode: boolean;
  domain: "" | "code" | "legal" | "strategy" | "general";
  participants: string[];
  /** By model id, so that a participant who is removed and added again has the same role. */
  roles: Readonly<Record<string, string>>;
  /** These three as typed. */
  costCeiling: string;
  participantsMin: string;
  participantsMax: string;
  requiredModels: string[];
  forbiddenModels: string[];
}

export const DEFAULT_DEBATE_SETTINGS: DebateSettings = {
  strategy: "auto",
  maxRounds: { auto: 5, policy: 3, manual: 3 },
  contextLayers: ["memory", "goals", "guidelines", "history"],
  rawMode: false,
  domain: "",
  participants: [],
  roles: {},
  costCeiling: "",
  participantsMin: "2",
  participantsMax: "4",
  requiredModels: [],
  forbiddenModels: [],
};

/** The answers that a debate may ask for: those of all participants in each round, and the verdict. */
export function countAnswers(settings: DebateSettings): number {
  const { strategy, maxRounds, participants, requiredModels } = settings;
  const wanted = Math.max(USUAL_PARTICIPANTS, Number(settings.participantsMin), requiredModels.length);
  const seats = {
    auto: Math.min(wanted, Number(settings.participantsMax) || wanted),
    policy: USUAL_PARTICIPANTS,
    manual: Math.max(participants.length, 2),
  };
  return seats[strategy] * maxRounds[strategy] + 1;
}

export function buildDebateRequest(
  question: string,
  settings: DebateSettings,
  forceRaw: boolean,
): DebateRequest {
  const { strategy, costCeiling, requiredModels, forbiddenModels } = settings;
  const rawMode = forceRaw || settings.rawMode;
  const shared = { question: question.trim(), rawMode, contextLayers: rawMode ? [] : settings.contextLayers };
  const maxRounds = settings.maxRounds[strategy];

  if (strategy === "policy") return { ...shared, strategy, domain: settings.domain, maxRounds };
  if (strategy === "manual") {
    const participants = settings.participants.map((id) => ({ id, role: settings.roles[id] ?? null }));
    return { ...shared, strategy, participants, maxRounds };
  }
  const ceiling = readAmount(costCeiling, { min: 0 });
  if ("error" in ceiling) throw new Error(`Cost ceiling: ${ceiling.error}`);
  const envelope = {
    ...(ceiling.value !== null && { costCeilingUsd: ceiling.value }),
    maxRounds,
    participantsMin: Number(settings.participantsMin),
    participantsMax: Number(settings.participantsMax),
    ...(requiredModels.length > 0 && { requiredModels }),
    ...(forbiddenModels.length > 0 && { forbiddenModels }),
  };
  return { ...shared, strategy, envelope };
}

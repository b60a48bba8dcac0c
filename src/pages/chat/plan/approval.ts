/** Guesses from a step's words what it would do, and decides whether the user is asked first. */
import { localStore } from "#ui/index.ts";

export type StepSideEffect = "write" | "network-call" | "idempotent-read" | "unknown";

export const SIDE_EFFECT_LABELS: Record<StepSideEffect, string> = {
  write: "write",
  "network-call": "network call",
  "idempotent-read": "read",
  unknown: "action",
};

/** The first family with a match decides. */
const FAMILIES: readonly (readonly [StepSideEffect, RegExp])[] = [
  [
    "write",
    /\b(?:write|save|create|delete|remove|update|modify|edit|insert|append|patch|put|post|submit|push|commit|deploy|publish|upload|install)\b/i,
  ],
  ["network-call", /\b(?:fetch|https?|api|curl|download|request|call|send|email|webhook|notif\w*)\b/i],
  [
    "idempotent-read",
    /\b(?:read|list|get|find|search|show|display|check|view|open|load|print|dump|export)\b/i,
  ],
];

export function classifyStepSideEffect({
  text,
  tools,
}: {
  text: string;
  tools: readonly string[];
}): StepSideEffect {
  const words = [text, ...tools].join(" ");
  return FAMILIES.find(([, pattern]) => pattern.test(words))?.[0] ?? "unknown";
}

/** `mode` is `auto-approve`, `per-step` or `smart`; any other counts as `smart`. */
export const stepNeedsApproval = (mode: string, sideEffect: StepSideEffect): boolean =>
  mode !== "auto-approve" && (mode === "per-step" || sideEffect !== "idempotent-read");

export const loadPlanExecutionMode = (): string => localStore.get("dw_plan_execution_mode") || "smart";

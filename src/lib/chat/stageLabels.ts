/** The names of a turn's steps in the session log. */
export const CHAT_STAGE_LABELS: ReadonlyMap<string, string> = new Map([
  ["classify", "Classify prompt"],
  ["policy_pre", "Apply policy"],
  ["retrieve", "Retrieve memory"],
  ["fast_path", "Fast path"],
  ["route", "Route to model"],
  ["generate", "Generate response"],
  ["policy_post", "Redact response"],
  ["save", "Save history"],
]);

export const stageLabel = (stage: string): string => CHAT_STAGE_LABELS.get(stage) ?? stage;

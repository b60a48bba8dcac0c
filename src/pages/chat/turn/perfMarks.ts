/** Marks where the time of a turn goes, for the browser's performance tools. */
import type { OrchestrateResult } from "#common/chat/wire.ts";

const PREFIX = "corvane-chat-";

/** The earlier phase that each one is measured from. */
const MEASURED_FROM = {
  dispatch: null,
  "first-byte": "dispatch",
  "first-token": "first-byte",
  render: "first-token",
  complete: "dispatch",
  abort: "dispatch",
} as const;

export function markChatPerf(phase: keyof typeof MEASURED_FROM): void {
  const start = MEASURED_FROM[phase];
  try {
    performance.mark(PREFIX + phase);
    if (start) performance.measure(`${PREFIX}${start}-to-${phase}`, PREFIX + start, PREFIX + phase);
  } catch {
    // A turn that is stopped early has no start mark.
  }
}

const finiteFields = <T extends object>(source: T | null | undefined, names: (keyof T)[]) =>
  Object.fromEntries(
    names.filter((name) => Number.isFinite(source?.[name])).map((name) => [name, source?.[name]]),
  );

export function markServerTiming(reply: OrchestrateResult): void {
  const detail: Record<string, unknown> = finiteFields(reply, [
    "ttft_ms",
    "engine_overhead_ms",
    "vendor_ttft_ms",
    "flush_ms",
  ]);
  const timing = finiteFields(reply.timing, ["total_ms", "provider_ms", "driftwell_overhead_ms"]);
  const scope = reply.timing?.scope;
  if (Object.keys(timing).length > 0)
    detail.timing = scope === "first_safe_token" || scope === "completion" ? { ...timing, scope } : timing;
  if (Object.keys(detail).length > 0) performance.mark?.(`${PREFIX}server-timing`, { detail });
}

/** For what the operator should know and every request would say again: each line stands in the log once an hour at most. */
import { HOUR_MS } from "#common/periods.ts";
import type { ServiceContext } from "../context.ts";

export function createRareLog({ log, steadyNow: now }: ServiceContext) {
  const writtenAt = new Map<string, number>();
  return (line: string): void => {
    if (now() - (writtenAt.get(line) ?? 0) < HOUR_MS) return;
    writtenAt.set(line, now());
    log(line);
  };
}

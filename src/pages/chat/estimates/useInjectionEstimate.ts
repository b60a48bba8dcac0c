/** Asks the service, after a pause in typing, how many tokens it would add to the draft. */
import { useEffect, useState } from "react";
import type { InjectionEstimate } from "#common/chat/wire.ts";
import { estimateInjection, type InjectionEstimateRequest } from "../api.ts";

const PAUSE_MS = 800;

/** Without a request, or with an empty input, nothing is sent. The last estimate stands while the next is on its way. */
export function useInjectionEstimate(request: InjectionEstimateRequest | null): InjectionEstimate | null {
  const [estimate, setEstimate] = useState<InjectionEstimate | null>(null);
  const key = request?.input ? JSON.stringify(request) : null;

  useEffect(() => {
    if (key === null) return setEstimate(null);
    let isLatest = true;
    const ask = async () => {
      const reply = await estimateInjection(JSON.parse(key)).catch(() => undefined);
      if (isLatest) setEstimate(reply?.injected ?? null);
    };
    const timer = setTimeout(() => void ask(), PAUSE_MS);
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [key]);

  return key === null ? null : estimate;
}

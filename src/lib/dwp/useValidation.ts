/** The service's verdict on a document. It belongs to one text: a change drops it, and also an answer under way. */
import { useState } from "react";
import type { DwpValidationResult } from "#common/api/artifacts.ts";
import { useLatest } from "#ui/index.ts";
import { useDelay } from "../useDelay.ts";
import { failedResult, validateDocument } from "./api.ts";

export function useValidation() {
  const [result, setResult] = useState<DwpValidationResult>();
  const [begin, delay] = [useLatest(), useDelay()];

  function show(shown: DwpValidationResult | undefined): () => boolean {
    delay.cancel();
    setResult(shown);
    return begin();
  }

  /** Answers whether the text is valid. A blank one is not sent. */
  async function check(text: string): Promise<boolean> {
    const isNewest = show(undefined);
    if (text.trim() === "") return false;
    const verdict = await validateDocument(text).catch(failedResult);
    if (isNewest()) setResult(verdict);
    return isNewest() && verdict.ok;
  }

  return {
    result,
    check,
    clear: (): void => void show(undefined),
    fail: (failure: unknown): void => void show(failedResult(failure)),
    checkLater(text: string, delayMs: number): void {
      show(undefined);
      delay.start(() => void check(text), delayMs);
    },
  };
}

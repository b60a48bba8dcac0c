/** Asks the user one thing at a time, and gives each question a day from when it is shown. */
import { randomUUID } from "node:crypto";
import { oneOf } from "#common/normalise.ts";
import { DAY_MS } from "#common/periods.ts";

export interface ApprovalEntry {
  readonly kind: "site" | "action";
  readonly runId: string;
  readonly agentId: string;
  readonly url: string;
  /** Of the element that is to be acted on. */
  readonly label?: string;
  /** What is to be typed or selected. */
  readonly text?: string;
  readonly flagged?: boolean;
}

export interface BrowserApprovalPrompt extends ApprovalEntry {
  readonly id: string;
  readonly expiresAt: number;
}

const CHOICES = ["once", "always", "run", "deny"] as const;
export type ApprovalChoice = (typeof CHOICES)[number];
export type ApprovalAnswer = ApprovalChoice | "expired";

export interface ApprovalQueue {
  request(entry: ApprovalEntry): Promise<ApprovalAnswer>;
  /** The prompt that the user sees. */
  current(): BrowserApprovalPrompt | undefined;
  /** Denies everything that the run has asked for. */
  cancelRun(runId: string): void;
}

export interface ApprovalQueueOptions {
  /** Shows a prompt and brings the user's answer. */
  readonly ask: (prompt: BrowserApprovalPrompt) => unknown;
  readonly ttlMs?: number | undefined;
  /** Another prompt is shown, or none. */
  readonly onChange?: () => void;
}

interface Item {
  readonly id: string;
  readonly entry: ApprovalEntry;
  readonly resolve: (answer: ApprovalAnswer) => void;
}

export function createApprovalQueue({
  ask,
  // The user may be away for as long as an agent works. A run that gives up has lost all that it did.
  ttlMs = DAY_MS,
  onChange = () => {},
}: ApprovalQueueOptions): ApprovalQueue {
  let waiting: Item[] = [];
  let shown: { item: Item; prompt: BrowserApprovalPrompt; timer: NodeJS.Timeout } | undefined;

  const answer = (item: Item, given: ApprovalAnswer) => {
    if (shown?.item !== item) return;
    clearTimeout(shown.timer);
    shown = undefined;
    item.resolve(given);
    onChange();
    showNext();
  };

  const showNext = () => {
    const item = shown ? undefined : waiting.shift();
    if (!item) return;
    const prompt = { ...item.entry, id: item.id, expiresAt: Date.now() + ttlMs };
    shown = { item, prompt, timer: setTimeout(() => answer(item, "expired"), ttlMs) };
    Promise.resolve(prompt)
      .then(ask)
      .then(
        (choice) => answer(item, oneOf(choice, CHOICES, "deny")),
        () => answer(item, "deny"),
      );
    onChange();
  };

  return {
    request: (entry) =>
      new Promise((resolve) => {
        waiting.push({ id: randomUUID(), entry, resolve });
        showNext();
      }),
    current: () => shown?.prompt,
    cancelRun(runId) {
      const cancelled = waiting.filter(({ entry }) => entry.runId === runId);
      waiting = waiting.filter(({ entry }) => entry.runId !== runId);
      for (const { resolve } of cancelled) resolve("deny");
      if (shown?.item.entry.runId === runId) answer(shown.item, "deny");
    },
  };
}

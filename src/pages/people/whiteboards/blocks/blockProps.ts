/** What a block's editor gets. Blocks come from other browsers, so every field is read with care. */
import type { WhiteboardBlock } from "#common/people/whiteboards.ts";

export interface BlockProps {
  block: WhiteboardBlock;
  onChange(fields: object): void;
  onDelete(): void;
  ask(role: string, prompt: string): Promise<string>;
}

export const textOf = (value: unknown): string => (typeof value === "string" ? value : "");
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

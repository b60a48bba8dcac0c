/** What a block's editor gets. Blocks come from other browsers, so every field is read with care. */
import type { Words } from "#common/people/letters.ts";
import type { WrittenText } from "#common/people/mergeFields.ts";
import type { WhiteboardBlock } from "#common/people/whiteboards.ts";

export interface BlockProps {
  block: WhiteboardBlock;
  /** For who may view the board only. */
  isReadOnly: boolean;
  /** `seen` has the changed fields as they stood before the user's eyes, if others may have changed them since. */
  onChange(fields: Record<string, unknown>, seen?: Record<string, unknown>): void;
  onDelete(): void;
  ask(role: string, prompt: string): Promise<string>;
}

/** A text as the fields of its block. In these alone, what two people write at the same time grows together. */
export const fieldsOf = (name: WrittenText, { text, letters }: Words) => ({
  [name]: text,
  letters: { [name]: letters },
});

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The properties of a field in which several people write one text of a block at the same time. */
import { type ChangeEvent, type CompositionEvent, useState } from "react";
import { type DesktopWhiteboardBlock, type WrittenField, wordsOf } from "./blocks.ts";
import type { Typing } from "./ownEdits.ts";
import { useSteadyCaret } from "./useSteadyCaret.ts";

interface Composition {
  /** The block as it was drawn when the composition began. */
  readonly seen: DesktopWhiteboardBlock;
  readonly text: string;
}

export function useSharedText<Field extends HTMLInputElement | HTMLTextAreaElement>(
  block: DesktopWhiteboardBlock,
  name: WrittenField,
  onWrite: (block: DesktopWhiteboardBlock, typing: Typing) => number | undefined,
) {
  /** While an input method composes a word, others' changes wait: it would write the unfinished word once more. */
  const [composition, setComposition] = useState<Composition>();
  const { ref, remember, expect } = useSteadyCaret<Field>(wordsOf(composition?.seen ?? block, name));

  function write(seen: DesktopWhiteboardBlock, { value, selectionStart }: Field): void {
    remember();
    expect(onWrite({ ...seen, [name]: value }, { seen, caret: selectionStart ?? undefined }));
  }

  return {
    ref,
    value: composition?.text ?? block[name],
    onSelect: remember,
    onChange({ target }: ChangeEvent<Field>) {
      if (composition) setComposition({ ...composition, text: target.value });
      else write(block, target);
    },
    onCompositionStart: () => setComposition({ seen: block, text: block[name] }),
    onCompositionEnd({ currentTarget }: CompositionEvent<Field>) {
      setComposition(undefined);
      if (composition && currentTarget.value !== composition.seen[name])
        write(composition.seen, currentTarget);
    },
  };
}

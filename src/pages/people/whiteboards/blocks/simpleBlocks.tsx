/** Headings, code, sticky notes, comments and references. */
import { Paperclip } from "lucide-react";
import { useParams } from "react-router";
import { asRecord, asText } from "#common/normalise.ts";
import { Button, SvgIcon } from "#ui/index.ts";
import { useDraft } from "../../../../lib/drafts/useDraft.ts";
import { onSubmit } from "../../../../lib/onSubmit.ts";
import { type BlockProps, fieldsOf, listOf } from "./blockProps.ts";
import { EditableText } from "./EditableText.tsx";

/**
 * The keys are what a block stores as its color, the values what a screen reader says. The buttons
 * stand in this order.
 */
const STICKY_COLORS = new Map([
  ["#fef08a", "Yellow"],
  ["#bbf7d0", "Green"],
  ["#bfdbfe", "Blue"],
  ["#fecaca", "Red"],
  ["#e9d5ff", "Purple"],
]);

/**
 * The default covers a missing level only: 1 gives h1, 2 or none h2, and whatever else is stored,
 * such as 3, 7 or null, h3. The label names a heading whose text is still empty. Without
 * `multiline`, Enter ends the edit.
 */
export function HeadingBlock({ block: { text, letters, level = 2 }, isReadOnly, onChange }: BlockProps) {
  // `as const` keeps each tag name a literal type, which JSX needs to take `Heading` as an
  // element.
  const [Heading, look] =
    level === 1
      ? (["h1", "title"] as const)
      : level === 2
        ? (["h2", "asked"] as const)
        : (["h3", "named"] as const);
  return (
    <Heading className={look} aria-label={asText(text) || "Heading"}>
      <EditableText
        label="Heading"
        readOnly={isReadOnly}
        value={asText(text)}
        letters={letters?.text}
        onCommit={(typed, seen) => onChange(fieldsOf("text", typed), fieldsOf("text", seen))}
      />
    </Heading>
  );
}

/**
 * Only `code` is edited here; the language is shown if the block has one. The name given to
 * `fieldsOf` must be the one under which `letters` are read, or the text and its writers come
 * apart.
 */
export function CodeBlock({ block, isReadOnly, onChange }: BlockProps) {
  return (
    <div className="board-box">
      {asText(block.language) && <p className="note">{asText(block.language)}</p>}
      <EditableText
        label="Code"
        className="board-text--code"
        multiline
        readOnly={isReadOnly}
        value={asText(block.code)}
        letters={block.letters?.code}
        onCommit={(typed, seen) => onChange(fieldsOf("code", typed), fieldsOf("code", seen))}
      />
    </div>
  );
}

export function StickyBlock({ block, isReadOnly, onChange }: BlockProps) {
  // The color comes from the block and goes into a style, so only one of the five is taken. With
  // "#123456" stored, the note is yellow and the yellow button counts as pressed, while the block
  // keeps its value until somebody picks a color.
  const chosen = STICKY_COLORS.has(asText(block.color)) ? asText(block.color) : "#fef08a";
  return (
    <div className="board-sticky" style={{ background: chosen }}>
      <EditableText
        label="Sticky note"
        multiline
        readOnly={isReadOnly}
        value={asText(block.text)}
        letters={block.letters?.text}
        onCommit={(typed, seen) => onChange(fieldsOf("text", typed), fieldsOf("text", seen))}
      />
      {!isReadOnly && (
        <div className="board-sticky__colors">
          {[...STICKY_COLORS].map(([color, name]) => (
            <button
              key={color}
              type="button"
              aria-label={name}
              aria-pressed={color === chosen}
              style={{ background: color }}
              onClick={() => onChange({ color })}
            />
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * The draft is kept under the board and the block together, so half-written comments on two blocks
 * don't mix.
 */
export function CommentBlock({ block, isReadOnly, onChange }: BlockProps) {
  const { id: boardId } = useParams();
  const [draft, setDraft] = useDraft<string>(`board-comment:${boardId}:${block.id}`, "");
  // Anything but an array counts as no comments, and an entry without a text still gets its
  // paragraph.
  const comments = listOf(block.comments);
  // Runs with a draft that has more than spaces in it, since a disabled submit button also stops
  // Enter from submitting the form.
  function post() {
    // The whole list goes out with the new comment last, which keeps the places of the earlier
    // ones, and so their keys. "  Hi " is stored as "Hi".
    onChange({ comments: [...comments, { text: draft.trim(), ts: Date.now() }] });
    setDraft("");
  }
  return (
    <div className="board-box">
      <p className="note">Comments{asText(block.anchor) && ` > ${block.anchor}`}</p>
      {comments.map((comment, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: comments are only ever appended
        <p key={at} className="people-text">
          {asText(asRecord(comment).text)}
        </p>
      ))}
      {!isReadOnly && (
        <form className="people-form" onSubmit={onSubmit(post)}>
          <input
            className="input"
            aria-label="Comment"
            placeholder="Add a comment…"
            value={draft}
            onChange={({ target }) => setDraft(target.value)}
          />
          <Button type="submit" disabled={!draft.trim()}>
            Post
          </Button>
        </form>
      )}
    </div>
  );
}

/**
 * Shows `refId` while there is no label, but an edit is stored as `label`, so the reference itself
 * stays. With the label empty and "doc-7" as `refId`, typing "Plan" over it stores the label
 * "Plan"; emptying that brings "doc-7" back.
 */
export function RefBlock({ block, isReadOnly, onChange }: BlockProps) {
  return (
    <p className="row">
      <SvgIcon of={Paperclip} small />
      <EditableText
        label="What it refers to"
        readOnly={isReadOnly}
        value={asText(block.label) || asText(block.refId)}
        letters={block.letters?.label}
        onCommit={(typed, seen) => onChange(fieldsOf("label", typed), fieldsOf("label", seen))}
      />
      {asText(block.kind) && <span className="note">({asText(block.kind)})</span>}
    </p>
  );
}

/**
 * Markdown as running text, for both clients. Raw HTML stays text and a picture is its description, so that reading
 * an answer never calls anybody. Imported by its own path, because it brings a parser along.
 */
import { lexer, type Token, type Tokens } from "marked";
import { Fragment, memo, type ReactNode, useState } from "react";
import { cx } from "./cx.ts";
import { maskRedactionMarkers } from "./markdown/redactionMarkers.ts";
import { renderPlain, renderToken, renderTopHeading } from "./markdown/renderTokens.tsx";

export interface MarkdownProps {
  text: string | null | undefined;
  /** The text still grows: finished blocks are kept, and only the last is parsed and drawn again. */
  streaming?: boolean | undefined;
}

/** Put it inside an element of the class "prose". */
export const Markdown = memo(function Markdown({ text, streaming = false }: MarkdownProps) {
  const [renderBlocks] = useState(createBlockRenderer);
  return renderBlocks(text ?? "", streaming);
});

/** Markdown in its own block, with a caret at its end while it grows. */
export function Prose({ className, ...markdown }: MarkdownProps & { className?: string | undefined }) {
  return (
    <div className={cx("prose", markdown.streaming && "prose--arriving", className)}>
      <Markdown {...markdown} />
    </div>
  );
}

/** A block shorter than this may still turn out to belong to the one before: "2" becomes the list item "2. …". */
const UNDECIDED_LENGTH = 16;

/** The text's headings stand under a page's title and its speaker. */
const SPEAKER_HEADING_LEVEL = 2;

const isBlock = ({ type }: Token) => type !== "space" && type !== "def";

function createBlockRenderer() {
  const nothing = { source: "", blocks: [] as ReactNode[], headingLevel: SPEAKER_HEADING_LEVEL };
  /** The beginning of a growing text that won't change any more, and its elements. */
  let finished = nothing;

  return (text: string, streaming: boolean): ReactNode[] => {
    const { masked, types } = maskRedactionMarkers(text.replace(/\r\n?/g, "\n"));
    // At the end the whole text is lexed once, because a link's definition may stand far from its use.
    if (!streaming || masked.slice(0, finished.source.length) !== finished.source) finished = nothing;
    const { source, blocks: before } = finished;
    const rest = masked.slice(source.length);

    let tokens: Token[];
    try {
      tokens = lexer(rest, { gfm: true, breaks: true });
    } catch {
      // Some thousand quotations inside each other overflow the lexer's stack.
      return [...before, <Fragment key={before.length}>{renderPlain(rest, types)}</Fragment>];
    }

    const blockTokens = tokens.filter(isBlock);
    const blocks = [...before];
    /** The level of the last heading, after each of `blockTokens`. */
    const levels: number[] = [];
    for (const token of blockTokens) {
      const level = levels.at(-1) ?? finished.headingLevel;
      const heading = token.type === "heading" && renderTopHeading(token as Tokens.Heading, types, level);
      levels.push(heading ? heading.level : level);
      blocks.push(
        <Fragment key={blocks.length}>{heading ? heading.element : renderToken(token, types)}</Fragment>,
      );
    }

    const openCount = (blockTokens.at(-1)?.raw.length ?? 0) < UNDECIDED_LENGTH ? 2 : 1;
    const firstOpen = blockTokens.at(-openCount);
    if (streaming && firstOpen && blockTokens.length > openCount) {
      const open = tokens.slice(tokens.indexOf(firstOpen)).reduce((all, { raw }) => all + raw, "");
      // The lexer tidies the `raw` of some blocks; those stay open until a later one gives a sure place.
      if (rest.endsWith(open)) {
        finished = {
          source: masked.slice(0, -open.length),
          blocks: blocks.slice(0, -openCount),
          headingLevel: levels.at(-openCount - 1) ?? finished.headingLevel,
        };
      }
    }
    return blocks;
  };
}

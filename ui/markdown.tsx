/**
 * Markdown as running text, for both clients. Raw HTML stays text and a picture is its description, so that reading
 * an answer never calls anybody. Imported by its own path, because it brings a parser along.
 */
import { lexer, type Token, type Tokens } from "marked";
import { Fragment, memo, type ReactNode, useMemo, useState } from "react";
import { languageOf, TELLING_LENGTH } from "#common/languageOf.ts";
import { cx } from "./helpers/cx.ts";
import { keepSigns } from "./markdown/keepSigns.ts";
import { maskRedactionMarkers, unmaskRedactionMarkers } from "./markdown/redactionMarkers.ts";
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
  const beginning = (markdown.text ?? "").slice(0, TELLING_LENGTH);
  const language = useMemo(() => languageOf(beginning), [beginning]);
  return (
    <div lang={language} className={cx("prose", markdown.streaming && "prose--arriving", className)}>
      <Markdown {...markdown} />
    </div>
  );
}

/** A block shorter than this may still turn out to belong to the one before: "2" becomes the list item "2. …". */
const UNDECIDED_LENGTH = 16;

/** The text's headings stand under a page's title and its speaker. */
const SPEAKER_HEADING_LEVEL = 2;

const isBlock = ({ type }: Token) => type !== "space" && type !== "def";

const MAX_CELLS = 200_000;
/** The line below the head of a table with some twenty columns or more. */
const WIDE_RULE = /^[-:|> \t]{40,}$/gm;

/** Each row gets as many cells as the head has, however few it names: a few kilobytes could ask for millions. */
function hasVastTable(text: string): boolean {
  const columns = (text.match(WIDE_RULE) ?? []).map((rule) => rule.split("|").length);
  return columns.length > 0 && Math.max(...columns) * text.split("\n").length > MAX_CELLS;
}

/** What is known of a growing text. */
interface Progress {
  /** The text so far. */
  text: string;
  /** The elements of the blocks that won't change any more, and the level of the last heading among them. */
  finished: ReactNode[];
  headingLevel: number;
  /** The source of the rest. */
  open: string;
}

const START: Progress = { text: "", finished: [], headingLevel: SPEAKER_HEADING_LEVEL, open: "" };

function createBlockRenderer() {
  let progress = START;

  return (text: string, streaming: boolean): ReactNode[] => {
    // At the end the whole text is lexed once, because a link's definition may stand far from its use.
    const hasGrown = streaming && text.slice(0, progress.text.length) === progress.text;
    const { finished, headingLevel, ...before } = hasGrown ? progress : START;
    const added = text.slice(before.text.length);
    // A piece may end between the two characters of a line break.
    const source = before.open + (streaming ? added.replaceAll("\r", "") : added);
    const { masked, types } = maskRedactionMarkers(keepSigns(source));
    progress = { text, finished, headingLevel, open: source };

    let tokens: Token[];
    try {
      if (hasVastTable(masked)) throw new RangeError("The table has too many cells.");
      tokens = lexer(masked, { gfm: true, breaks: true });
    } catch {
      // Some thousand quotations inside each other overflow the lexer's stack, too.
      return [...finished, <Fragment key={finished.length}>{renderPlain(masked, types)}</Fragment>];
    }

    const blockTokens = tokens.filter(isBlock);
    const blocks = [...finished];
    /** The level of the last heading, before each of `blockTokens`. */
    const levels = [headingLevel];
    for (const token of blockTokens) {
      const level = levels.at(-1) ?? headingLevel;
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
      if (masked.endsWith(open)) {
        progress = {
          text,
          finished: blocks.slice(0, -openCount),
          headingLevel: levels.at(-openCount - 1) ?? headingLevel,
          open: unmaskRedactionMarkers(open, types),
        };
      }
    }
    return blocks;
  };
}

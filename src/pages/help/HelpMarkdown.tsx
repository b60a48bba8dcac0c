/** Draws the markdown of a help article. */
import { Hash } from "lucide-react";
import { createElement, Fragment, type ReactNode } from "react";
import { Link } from "react-router";
import {
  formatHelpInline,
  type HelpBlock,
  type HelpInline,
  helpAnchorId,
  parseHelpMarkdown,
} from "#common/help/markdown.ts";
import { copyText, IconButton } from "#ui/index.ts";

/** The parts of an article never change places, so they need no keys. */
const each = <Part,>(parts: readonly Part[], draw: (part: Part) => ReactNode) =>
  createElement(Fragment, null, ...parts.map(draw));

/**
 * Parses the whole text into blocks and draws them in order; the text inside a block is split
 * further by inline, except in code blocks.
 */
export const HelpMarkdown = ({ children }: { children: string }) => (
  <div className="prose">{each(parseHelpMarkdown(children), drawBlock)}</div>
);

/**
 * Splits one line into pieces and draws them side by side in a fragment, so the caller chooses the
 * element around them.
 */
const inline = (line: string) => each(formatHelpInline(line), drawInline);

/**
 * A piece's text is put in as it is and not parsed again, so marks inside a bold or a link are not
 * drawn as formatting here. React escapes the strings, so markup in them shows as text.
 */
function drawInline(piece: HelpInline): ReactNode {
  switch (piece.kind) {
    case "text":
      return piece.text;
    case "bold":
      return <strong>{piece.text}</strong>;
    case "italic":
      return <em>{piece.text}</em>;
    case "code":
      return <code>{piece.text}</code>;
    case "link":
      // Targets inside the app go through the router and keep the page loaded; "/app/chats" does,
      // for example. Other targets open in a new tab.
      if (piece.target.startsWith("/app/")) return <Link to={piece.target}>{piece.text}</Link>;
      return (
        <a href={piece.target} target="_blank" rel="noopener noreferrer">
          {piece.text}
        </a>
      );
  }
}

/** What can scroll sideways must be able to take the keyboard's focus. */
const SCROLLS = { className: "help-article__wide fades-sideways", tabIndex: 0 };

/**
 * Turns one block into its element. A kind added to HelpBlock needs a case here, as there is no
 * default to draw it.
 */
function drawBlock(block: HelpBlock): ReactNode {
  switch (block.kind) {
    case "heading":
      // A heading of level 1 gets neither an id nor a copy button; those of levels 2 and 3 get
      // both.
      return block.level === 1 ? (
        <h1 className="title">{inline(block.text)}</h1>
      ) : (
        <AnchoredHeading level={block.level} text={block.text} />
      );
    case "paragraph":
      return <p>{inline(block.text)}</p>;
    case "rule":
      return <hr />;
    case "code":
      // Drawn without inline, so asterisks and backticks in sample code stay as written.
      return <pre {...SCROLLS}>{block.text}</pre>;
    case "list": {
      const List = block.numbered ? "ol" : "ul";
      return (
        <List>
          {each(block.items, (item) => (
            <li>{inline(item)}</li>
          ))}
        </List>
      );
    }
    case "table": {
      // The first row is the header. With [["Key", "Use"], ["A", "B"]] the head holds Key and Use
      // and the body has one row; with no rows at all the default gives an empty head.
      const [header = [], ...rows] = block.rows;
      return (
        <div {...SCROLLS}>
          <table className="table">
            <thead>
              <tr>
                {each(header, (cell) => (
                  <th scope="col">{inline(cell)}</th>
                ))}
              </tr>
            </thead>
            <tbody>
              {each(rows, (row) => (
                <tr>
                  {each(row, (cell) => (
                    <td>{inline(cell)}</td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      );
    }
  }
}

function AnchoredHeading({ level, text }: { level: 2 | 3; text: string }) {
  // The const assertion keeps the type to "h2" or "h3", which JSX accepts as a tag; a plain string
  // would not do.
  const Heading = `h${level}` as const;
  // Made from the raw text, marks included, while the description on the button below has them
  // stripped.
  const id = helpAnchorId(text);
  // A fragment already in the address is cut off first: from a page ending in #first, the link to
  // another section ends in #second and not in #first#second.
  const copyLink = () => void copyText(`${location.href.split("#")[0]}#${id}`);
  return (
    <div className="help-article__heading">
      <Heading id={id}>{inline(text)}</Heading>
      <IconButton
        label="Link to section"
        title="Copy link to section"
        aria-description={text.replace(/[*`_]/g, "")}
        icon={Hash}
        onClick={copyLink}
      />
    </div>
  );
}

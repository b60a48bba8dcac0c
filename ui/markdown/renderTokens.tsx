/** Maps the lexer's tokens onto a fixed set of elements. Nothing here inserts HTML or loads a picture. */
import type { MarkedToken, Token, Tokens } from "marked";
import {
  type AriaAttributes,
  type CSSProperties,
  cloneElement,
  createElement,
  Fragment,
  type ReactElement,
  type ReactNode,
} from "react";
import { CopyButton } from "../CopyButton.tsx";
import { isSafeUrl } from "../helpers/isSafeUrl.ts";
import { firstLetterDirection } from "../helpers/textDirection.ts";
import { RedactionBadge } from "../RedactionBadge.tsx";
import { decodeCharacterReferences } from "./characterReferences.ts";
import { showSigns } from "./keepSigns.ts";
import { splitRedactionSentinels, unmaskRedactionMarkers } from "./redactionMarkers.ts";

/** Deeper than this nobody reads, but a hostile text can nest thousands of times. */
const MAX_DEPTH = 24;

const AUTO_DIRECTION = { dir: "auto" };

const group = (children: ReactNode[]): ReactNode =>
  // Keys by position: a token has no identity, and while an answer grows its tokens keep their places.
  children.map((child, key) => (typeof child === "string" ? child : createElement(Fragment, { key }, child)));

/** `types` are those of the text's redaction markers. */
export function renderToken(anyToken: Token, types: readonly string[], depth = 0): ReactNode {
  const token = anyToken as MarkedToken;
  const render = (tokens: readonly Token[] = []) =>
    group(tokens.map((one) => renderToken(one, types, depth + 1)));
  const literal = (text: string) => renderText(text, types);
  if (depth > MAX_DEPTH) return literal(token.raw);

  switch (token.type) {
    case "space":
    case "def":
      return null;
    case "paragraph":
      return <p dir="auto">{render(token.tokens)}</p>;
    case "heading":
      return createElement(`h${headingRank(token)}`, AUTO_DIRECTION, render(token.tokens));
    case "blockquote":
      return <blockquote dir={firstLetterDirection(token.text)}>{render(token.tokens)}</blockquote>;
    case "list":
      return isLoneNumber(token) ? <p dir="auto">{literal(token.raw.trim())}</p> : renderList(token, render);
    case "checkbox":
      return (
        <input
          type="checkbox"
          checked={token.checked}
          disabled
          aria-label={token.checked ? "Done" : "Not done"}
        />
      );
    case "table":
      return renderTable(token, render);
    case "code":
      return renderCodeBlock(token.lang ?? "", token.text, types);
    case "hr":
    case "br":
      return createElement(token.type);
    case "strong":
    case "em":
      return createElement(token.type, null, render(token.tokens));
    case "del":
      // A single tilde means "about": "~5~10 k€".
      return token.raw.startsWith("~~") ? <del>{render(token.tokens)}</del> : <>~{render(token.tokens)}~</>;
    case "codespan":
      return <code dir="ltr">{unmaskRedactionMarkers(token.text, types)}</code>;
    case "link":
      return renderLink(token, token.autolink ? literal(token.text) : render(token.tokens), types);
    case "image":
      return renderText(plainText(token.tokens), types, decodeCharacterReferences);
    case "escape":
      return token.text;
    case "text":
      // From `raw`, because `text` is half decoded: "&#38;lt;" would be decoded twice.
      return token.tokens ? render(token.tokens) : renderText(token.raw, types, decodeCharacterReferences);
    case "html":
      // A table's cell has no other line break, and models write many.
      if (/^<br\s*\/?>$/i.test(token.raw.trim())) return <br />;
      return token.block ? renderPlain(token.raw.trimEnd(), types) : literal(token.raw);
    default:
      return literal(anyToken.raw);
  }
}

const headingRank = ({ depth }: Tokens.Heading) => Math.min(depth + 2, 6);

/** Models skip levels. The element keeps the size that was meant, and `aria-level` gives an outline without gaps. */
export function renderTopHeading(token: Tokens.Heading, types: readonly string[], levelBefore: number) {
  const level = Math.min(headingRank(token), levelBefore + 1);
  const element = renderToken(token, types) as ReactElement<AriaAttributes>;
  return {
    level,
    element: level < headingRank(token) ? cloneElement(element, { "aria-level": level }) : element,
  };
}

const plainText = (tokens: readonly Token[]): string =>
  tokens.map((token) => ("tokens" in token && token.tokens ? plainText(token.tokens) : token.raw)).join("");

/** A text as it is, with its line breaks. */
export const renderPlain = (text: string, types: readonly string[]): ReactNode => (
  <p className="prose__plain" dir="auto">
    {renderText(text, types)}
  </p>
);

function renderText(text: string, types: readonly string[], decode = (piece: string) => piece): ReactNode {
  const write = (piece: string) => showSigns(decode(piece));
  if (types.length === 0) return write(text);
  return group(
    splitRedactionSentinels(text, types).map((piece) =>
      typeof piece === "string" ? write(piece) : createElement(RedactionBadge, piece),
    ),
  );
}

type Render = (tokens: readonly Token[]) => ReactNode;

/** "1984." is the whole answer to a question, and not the number of an item that says nothing. */
const isLoneNumber = ({ ordered, items }: Tokens.List): boolean =>
  ordered && items.length === 1 && !items[0]?.text.trim();

/** The usual indent holds two digits. A year would lose its first one at the edge of a phone. */
function indentFor({ ordered, start, items }: Tokens.List): CSSProperties | undefined {
  const digits = String(Number(start) + items.length - 1).length;
  return ordered && digits > 2 ? { paddingInlineStart: `${digits}ch` } : undefined;
}

/**
 * By its place, the number of each item that does not go on from the one before: in "12. Januar" and "19. Januar", they are
 * days. Whoever writes "1." before every item leaves the counting to the page.
 */
function listJumps({ ordered, items }: Tokens.List): (number | undefined)[] {
  const written = ordered ? items.map(({ raw }) => Number.parseInt(raw, 10)) : [];
  if (written.every((own) => own === 1)) return [];
  return written.map((own, at) => (own === (written[at - 1] ?? own - 1) + 1 ? undefined : own));
}

function renderList(list: Tokens.List, render: Render): ReactNode {
  const { ordered, start, items } = list;
  const jumps = listJumps(list);
  return createElement(
    ordered ? "ol" : "ul",
    {
      start: start === "" || start === 1 ? undefined : start,
      dir: firstLetterDirection(items[0]?.text ?? ""),
      style: indentFor(list),
    },
    items.map(({ text, tokens }, key) =>
      createElement("li", { key, value: jumps[key], dir: firstLetterDirection(text) }, render(tokens)),
    ),
  );
}

function renderTable({ header, rows }: Tokens.Table, render: Render): ReactNode {
  const renderRow = (tag: "th" | "td", cells: readonly Tokens.TableCell[], key?: number) =>
    createElement(
      "tr",
      { key },
      cells.map(({ align, tokens }, key) =>
        createElement(
          tag,
          {
            key,
            dir: "auto",
            scope: tag === "th" ? "col" : undefined,
            className: align === "right" ? "number" : undefined,
            style: align ? { textAlign: align } : undefined,
          },
          render(tokens),
        ),
      ),
    );
  const words = [header, ...rows].flat().map(({ text }) => text);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a box that scrolls must be reachable by keyboard
    <div className="prose__table" tabIndex={0} dir={firstLetterDirection(words.join(" "))}>
      <table>
        <thead>{renderRow("th", header)}</thead>
        <tbody>{rows.map((row, key) => renderRow("td", row, key))}</tbody>
      </table>
    </div>
  );
}

function renderLink({ href, autolink }: Tokens.Link, words: ReactNode, types: readonly string[]): ReactNode {
  const address = autolink ? href : decodeCharacterReferences(href);
  // An address of which a piece was redacted leads nowhere.
  if (!isSafeUrl(address) || unmaskRedactionMarkers(href, types) !== href) return words;
  return (
    <a href={address} target="_blank" rel="noopener noreferrer nofollow">
      {words}
    </a>
  );
}

function renderCodeBlock(info: string, maskedCode: string, types: readonly string[]): ReactNode {
  const code = unmaskRedactionMarkers(maskedCode, types);
  return (
    <div className="code" dir="ltr">
      <header>
        <span>{unmaskRedactionMarkers(info, types).trim().split(/\s/, 1)[0]}</span>
        <CopyButton
          variant="quiet"
          text={code}
          copiedLabel="Copied"
          names={["Copy code", "Code copied"]}
          aria-description={/\S[^\n]{0,59}/.exec(code)?.[0]}
        />
      </header>
      <pre>{code}</pre>
    </div>
  );
}

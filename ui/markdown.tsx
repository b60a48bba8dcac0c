/**
 * What a machine wrote, set as running text. Its HTML stays text and its pictures are links, so that reading an
 * answer never calls anybody. Imported by its own path, because it brings a parser along.
 */
import { lexer, type MarkedToken, type Token, type Tokens } from "marked";
import { createElement, Fragment, memo, type ReactNode, useState } from "react";
import { Button } from "./Button.tsx";
import { copyText } from "./copyText.ts";

/** Deeper than this nobody reads, but a hostile text can nest thousands of times. */
const DEEPEST = 12;

export const Markdown = memo(function Markdown({ text }: { text: string }) {
  let tokens: Token[];
  try {
    tokens = lexer(text, { gfm: true, breaks: true });
  } catch {
    return <p className="prose__plain">{text}</p>;
  }
  return createElement(Fragment, null, ...drawPage(tokens));
});

/** Headings follow the page's own without a gap, whatever the text begins with. */
function drawPage(tokens: readonly Token[]): ReactNode[] {
  const headings = tokens.filter((token): token is Tokens.Heading => token.type === "heading");
  const highest = Math.min(...headings.map(({ depth }) => depth));
  let before = 2;
  return tokens.map((token) => {
    if (token.type !== "heading") return draw(token as MarkedToken, 0);
    const { depth, tokens: words } = token as Tokens.Heading;
    before = Math.min(3 + depth - highest, before + 1, 6);
    return createElement(`h${before}`, null, ...drawAll(words, 0));
  });
}

const drawAll = (tokens: readonly Token[] = [], depth: number): ReactNode[] =>
  depth > DEEPEST
    ? tokens.map(({ raw }) => raw)
    : tokens.map((token) => draw(token as MarkedToken, depth + 1));

function draw(token: MarkedToken, depth: number): ReactNode {
  const inside = () => drawAll("tokens" in token ? token.tokens : [], depth);
  switch (token.type) {
    case "space":
    case "def":
      return null;
    case "paragraph":
      return createElement("p", null, ...inside());
    case "heading":
      return createElement("p", null, createElement("strong", null, ...inside()));
    case "blockquote":
      return createElement("blockquote", null, ...inside());
    case "hr":
      return createElement("hr");
    case "br":
      return createElement("br");
    case "strong":
    case "em":
    case "del":
      return createElement(token.type, null, ...inside());
    case "codespan":
      return createElement("code", null, token.text);
    case "code":
      return <CodeBlock language={token.lang} code={token.text} />;
    case "list":
      return createElement(
        token.ordered ? "ol" : "ul",
        token.ordered && token.start !== 1 ? { start: token.start } : null,
        ...token.items.map((item) => createElement("li", null, ...drawAll(item.tokens, depth))),
      );
    case "checkbox":
      return <input type="checkbox" checked={token.checked} disabled aria-label="Done" />;
    case "table":
      return drawTable(token, depth);
    case "link":
      return drawLink(token.href, inside());
    case "image":
      return drawLink(token.href, [token.text || token.href]);
    case "html":
      return token.block ? createElement("p", null, token.text.trim()) : token.text;
    case "text":
      return token.tokens ? createElement(Fragment, null, ...inside()) : withCharacters(token.text);
    case "escape":
      return withCharacters(token.text);
    default:
      return (token as Token).raw;
  }
}

function drawTable({ header, rows, align }: Tokens.Table, depth: number): ReactNode {
  const line = (tag: "th" | "td", cells: readonly Tokens.TableCell[]) =>
    createElement(
      "tr",
      null,
      ...cells.map((cell, column) =>
        createElement(
          tag,
          align[column] === "right" ? { className: "number" } : null,
          ...drawAll(cell.tokens, depth),
        ),
      ),
    );
  return (
    <div className="prose__table">
      <table>
        <thead>{line("th", header)}</thead>
        {createElement("tbody", null, ...rows.map((row) => line("td", row)))}
      </table>
    </div>
  );
}

const drawLink = (href: string, words: ReactNode[]): ReactNode =>
  /^(https?:|mailto:)/i.test(href)
    ? createElement("a", { href, target: "_blank", rel: "noreferrer" }, ...words)
    : createElement(Fragment, null, ...words);

const NAMED: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'", nbsp: "\u00a0" };

/** The parser leaves character references to the browser, which only sees them in HTML. */
const withCharacters = (text: string): string =>
  text.includes("&")
    ? text.replace(/&(?:#(\d{1,6})|#x([\da-f]{1,5})|([a-z]+));/gi, (whole, decimal, hex, name) => {
        if (name) return NAMED[name] ?? whole;
        return String.fromCodePoint(decimal ? Number(decimal) : Number.parseInt(hex, 16));
      })
    : text;

function CodeBlock({ language, code }: { language: string | undefined; code: string }) {
  const [copied, setCopied] = useState(false);
  return (
    <div className="code">
      <header>
        {language?.split(/\s/, 1)[0] || "text"}
        <Button
          variant="quiet"
          small
          aria-label="Copy code"
          onClick={async () => setCopied(await copyText(code))}
          onBlur={() => setCopied(false)}
        >
          {copied ? "Copied" : "Copy"}
        </Button>
      </header>
      <pre>{code}</pre>
    </div>
  );
}

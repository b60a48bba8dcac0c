/** Reads the small markdown of the help articles: one line is one paragraph, and nothing is nested. */

export type HelpBlock =
  | { kind: "heading"; level: 1 | 2 | 3; text: string }
  | { kind: "paragraph" | "code"; text: string }
  | { kind: "list"; numbered: boolean; items: string[] }
  | { kind: "table"; rows: string[][] }
  | { kind: "rule" };

export type HelpInline =
  | { kind: "text" | "bold" | "italic" | "code"; text: string }
  | { kind: "link"; text: string; target: string };

const FENCE = /^```/;
const LIST_ITEM = /^([-*] |\d+\. )/;
const SEPARATOR_ROW = /^\|[-| :]+\|$/;

/**
 * Eats the lines from the front: the loop takes the first line of a block, which decides its kind,
 * and takeWhile removes the lines that belong to it. The fence is tested first, so nothing inside
 * a code block is read as a heading or a list. Blank lines between blocks are dropped.
 */
export function parseHelpMarkdown(markdown = ""): HelpBlock[] {
  const lines = markdown.split("\n");
  const blocks: HelpBlock[] = [];
  const takeWhile = (belongs: (line: string) => boolean) => {
    // Gives -1 when all remaining lines belong, and then all are taken. A fence that is never
    // closed thus runs to the end of the text.
    const end = lines.findIndex((line) => !belongs(line));
    return lines.splice(0, end < 0 ? lines.length : end);
  };
  for (let line = lines.shift(); line !== undefined; line = lines.shift()) {
    const marker = /^(#{1,3}) /.exec(line)?.[1];
    if (FENCE.test(line)) {
      blocks.push({ kind: "code", text: takeWhile((next) => !FENCE.test(next)).join("\n") });
      // Drops the closing fence, which would otherwise open a new code block.
      lines.shift();
    } else if (marker) {
      blocks.push({
        kind: "heading",
        level: marker.length as 1 | 2 | 3,
        text: line.slice(marker.length + 1),
      });
    } else if (line.startsWith("---")) {
      blocks.push({ kind: "rule" });
    } else if (line.startsWith("| ")) {
      const rows = [
        line,
        ...takeWhile((next) => next.startsWith("|")).filter((row) => !SEPARATOR_ROW.test(row)),
      ];
      // "| 1 | 2 |" splits into four parts with an empty one at each end, which the slice removes.
      // A row without its closing bar would lose its last cell.
      blocks.push({
        kind: "table",
        rows: rows.map((row) =>
          row
            .split("|")
            .slice(1, -1)
            .map((cell) => cell.trim()),
        ),
      });
    } else if (LIST_ITEM.test(line)) {
      const items = [line, ...takeWhile((next) => LIST_ITEM.test(next))];
      blocks.push({
        kind: "list",
        numbered: /^\d/.test(line),
        items: items.map((item) => item.replace(/^([-*] )?(\d+\. )?/, "")),
      });
    } else if (line.trim()) {
      blocks.push({ kind: "paragraph", text: line });
    }
  }
  return blocks;
}

/**
 * Bold has to come before italic, or the italic pattern would match the first star of "**a**" and
 * take the second as text.
 */
const INLINE_MARK = /\*\*(.+?)\*\*|\*(.+?)\*|`([^`]+)`|\[([^[\]]+)\]\(([^()]+)\)/g;

export function formatHelpInline(line: string): HelpInline[] {
  const pieces: HelpInline[] = [];
  let from = 0;
  for (const match of line.matchAll(INLINE_MARK)) {
    const [whole, bold, italic, code, label = "", target = ""] = match;
    pieces.push({ kind: "text", text: line.slice(from, match.index) });
    if (bold) pieces.push({ kind: "bold", text: bold });
    else if (italic) pieces.push({ kind: "italic", text: italic });
    else if (code) pieces.push({ kind: "code", text: code });
    else pieces.push({ kind: "link", text: label, target });
    from = match.index + whole.length;
  }
  pieces.push({ kind: "text", text: line.slice(from) });
  // Drops the empty text pieces that arise when a mark begins the line, ends it or follows another
  // directly.
  return pieces.filter(({ text }) => text);
}

/**
 * Hyphens are merged last, so the two spaces left by a removed dash become one. Equal headings get
 * equal anchors.
 */
export const helpAnchorId = (heading: string): string =>
  heading
    .toLowerCase()
    .replace(/[^\w\s-]/g, "")
    .replace(/[\s-]+/g, "-");

export interface HelpSection {
  level: 2 | 3;
  text: string;
  id: string;
}

export const extractHelpSections = (markdown?: string): HelpSection[] =>
  parseHelpMarkdown(markdown).flatMap((block) =>
    block.kind === "heading" && block.level !== 1
      ? { level: block.level, text: block.text.trim(), id: helpAnchorId(block.text) }
      : [],
  );

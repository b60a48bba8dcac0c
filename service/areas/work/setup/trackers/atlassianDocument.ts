/** The plain text of a description in the Atlassian Document Format, in which every part holds others. */
import { asRecord } from "#common/normalise.ts";

/**
 * A node whose content is no list counts as having no children, which ends the recursion.
 */
const contentOf = (node: unknown): readonly unknown[] => {
  const { content } = asRecord(node);
  return Array.isArray(content) ? content : [];
};
/**
 * Empty parts are dropped before joining, so an empty paragraph leaves no doubled separator.
 */
const joined = (node: unknown, separator = "") =>
  contentOf(node)
    .map(readNode)
    .filter((text) => text !== "")
    .join(separator);

/** Further lines of an entry stand under its first one. */
const entry = (mark: string, text: string) =>
  `${mark} ${text.replaceAll("\n", `\n${" ".repeat(mark.length + 1)}`)}`;

/**
 * A link's address follows its text in brackets, unless the text is the address already.
 */
function readText({ text, marks }: Record<string, unknown>): string {
  const link = (Array.isArray(marks) ? marks : []).map(asRecord).find(({ type }) => type === "link");
  const { href } = asRecord(link?.attrs);
  return href && href !== text ? `${text} (${href})` : String(text ?? "");
}

function readNode(value: unknown): string {
  const node = asRecord(value);
  const attributes = asRecord(node.attrs);
  switch (node.type) {
    case "text":
      return readText(node);
    case "hardBreak":
      return "\n";
    case "rule":
      return "---";
    case "mention":
    case "status":
      return String(attributes.text ?? "");
    case "emoji":
      return String(attributes.text ?? attributes.shortName ?? "");
    // The timestamp is read as milliseconds and the day taken in UTC, so the server's time zone
    // can't shift it. An unreadable one gives no text, where toISOString would throw.
    case "date": {
      const time = new Date(Number(attributes.timestamp));
      return Number.isNaN(time.getTime()) ? "" : time.toISOString().slice(0, 10);
    }
    case "inlineCard":
    case "blockCard":
      return String(attributes.url ?? "");
    case "media":
      return "[file]";
    case "paragraph":
    case "heading":
    case "codeBlock":
      return joined(node);
    case "bulletList":
      return contentOf(node)
        .map((item) => entry("-", joined(item, "\n")))
        .join("\n");
    // With an order of 3 the items begin with "3." and "4.", and further lines of the first stand
    // three spaces in.
    case "orderedList":
      return contentOf(node)
        .map((item, index) => entry(`${Number(attributes.order ?? 1) + index}.`, joined(item, "\n")))
        .join("\n");
    case "taskList":
      return joined(node, "\n");
    case "taskItem":
      return entry(attributes.state === "DONE" ? "[x]" : "[ ]", joined(node));
    case "table":
      return joined(node, "\n");
    // Empty cells stay here, unlike in joined, so that the later cells keep their column.
    case "tableRow":
      return contentOf(node)
        .map((cell) => joined(cell, " "))
        .join(" | ");
    // The document itself ends up here, as does a type not named above: its children are still
    // read, with a blank line between them.
    default:
      return joined(node, "\n\n");
  }
}

export const readDocument = (document: unknown): string => readNode(document).trim();

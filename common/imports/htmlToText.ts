/** The text of HTML, such as an export's answers, without a browser's help: every program reads the same. */
import { type DefaultTreeAdapterTypes, parseFragment } from "parse5";

type Node = DefaultTreeAdapterTypes.Node;

const PARAGRAPHS = new Set([
  "p",
  "div",
  "h1",
  "h2",
  "h3",
  "h4",
  "h5",
  "h6",
  "ul",
  "ol",
  "table",
  "blockquote",
]);
const UNSEEN = new Set(["script", "style", "template", "title"]);

const childrenOf = (node: Node): Node[] => ("childNodes" in node ? node.childNodes : []);
const rawText = (node: Node): string =>
  "value" in node ? node.value : childrenOf(node).map(rawText).join("");

export function htmlToText(html: string): string {
  /** Code keeps its white space, so it is set aside while the rest is tidied. */
  const codeBlocks: string[] = [];

  function textOf(node: Node): string {
    if ("value" in node) return node.value.replace(/\s+/g, " ");
    const name = node.nodeName;
    if (UNSEEN.has(name)) return "";
    if (name === "br") return "\n";
    if (name === "pre") return `\n\n\0${codeBlocks.push(rawText(node).replace(/\n$/, "")) - 1}\0\n\n`;
    if (name === "tr")
      return `\n${childrenOf(node)
        .filter((cell) => "tagName" in cell)
        .map((cell) => textOf(cell).trim())
        .join(" | ")}`;
    const inner = childrenOf(node).map(textOf).join("");
    if (name === "li") return `\n- ${inner.trim()}`;
    return PARAGRAPHS.has(name) ? `\n\n${inner}\n\n` : inner;
  }

  return textOf(parseFragment(html))
    .split("\n")
    .map((line) => line.trim())
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim()
    .replace(/\0(\d+)\0/g, (_, index: string) => `\`\`\`\n${codeBlocks[Number(index)]}\n\`\`\``);
}

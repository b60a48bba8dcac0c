/** The text of an answer that an export holds as HTML. The HTML is parsed apart and never enters the page. */

const PARAGRAPHS = new Set([
  "P",
  "DIV",
  "H1",
  "H2",
  "H3",
  "H4",
  "H5",
  "H6",
  "UL",
  "OL",
  "TABLE",
  "BLOCKQUOTE",
]);
const UNSEEN = new Set(["SCRIPT", "STYLE", "TEMPLATE"]);

export function htmlToText(html: string): string {
  /** Code keeps its white space, so it is set aside while the rest is tidied. */
  const codeBlocks: string[] = [];

  function textOf(node: Node): string {
    if (node.nodeType === Node.TEXT_NODE) return (node.textContent ?? "").replace(/\s+/g, " ");
    const name = node.nodeName;
    if (node.nodeType !== Node.ELEMENT_NODE || UNSEEN.has(name)) return "";
    if (name === "BR") return "\n";
    if (name === "PRE")
      return `\n\n\0${codeBlocks.push((node.textContent ?? "").replace(/\n$/, "")) - 1}\0\n\n`;
    if (name === "TR")
      return `\n${[...(node as Element).children].map((cell) => textOf(cell).trim()).join(" | ")}`;
    const inner = [...node.childNodes].map(textOf).join("");
    if (name === "LI") return `\n- ${inner.trim()}`;
    return PARAGRAPHS.has(name) ? `\n\n${inner}\n\n` : inner;
  }

  return textOf(new DOMParser().parseFromString(html, "text/html").body)
    .split("\n")
    .map((line) => line.trim())
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim()
    .replace(/\0(\d+)\0/g, (_, index: string) => `\`\`\`\n${codeBlocks[Number(index)]}\n\`\`\``);
}

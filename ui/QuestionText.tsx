/** What a person asked, as it was typed: white space and signs stay, and only fenced code is set apart. */
import { languageOf } from "#common/languageOf.ts";
import { cx } from "./helpers/cx.ts";

/** A question longer than this is set smaller. */
const SHORT_QUESTION = 240;

/** An open fence reaches to the end. */
const FENCED = /^ {0,3}(`{3,}|~{3,})([^`\n]*)$([\s\S]*?)(?:\n {0,3}\1[ \t]*$|(?![\s\S]))/gm;

interface Part {
  text: string;
  isCode: boolean;
}

function splitCode(text: string): Part[] {
  const parts: Part[] = [];
  let end = 0;
  for (const match of text.matchAll(FENCED)) {
    parts.push({ text: text.slice(end, match.index).replace(/\n$/, ""), isCode: false });
    parts.push({ text: (match[3] ?? "").slice(1), isCode: true });
    end = match.index + match[0].length;
  }
  parts.push({ text: text.slice(end).replace(/^\n/, end > 0 ? "" : "$&"), isCode: false });
  return parts.filter((part) => part.isCode || part.text || parts.length === 1);
}

export function QuestionText({ text }: { text: string }) {
  const className = cx("asked", text.length > SHORT_QUESTION && "asked--long");
  const language = languageOf(text);
  return Array.from(splitCode(text).entries(), ([at, part]) =>
    part.isCode ? (
      <div key={at} className="code">
        <pre>
          <code>{part.text}</code>
        </pre>
      </div>
    ) : (
      <p key={at} className={className} dir="auto" lang={language}>
        {part.text}
      </p>
    ),
  );
}

/** What a machine answered, as running text. */
import { type ComponentType, useEffect, useState } from "react";
import { languageOf } from "#common/languageOf.ts";
import { cx } from "#ui/index.ts";

type Typeset = ComponentType<{ text: string }>;
let typeset: Typeset | undefined;
const fetchTypeset = async () => {
  typeset ??= (await import("#ui/markdown.tsx")).Markdown;
  return typeset;
};

/** From here on the blocks of an answer are only laid out when they come into view. */
const LONG_ANSWER = 20_000;

/** Until the typesetting has been fetched, the text stands there as it came, in the same paragraphs. */
export function AnswerText({ text }: { text: string }) {
  const [Markdown, setMarkdown] = useState(() => typeset);
  const [isFetching, setFetching] = useState(!typeset);
  useEffect(() => {
    if (!Markdown)
      fetchTypeset()
        .then((fetched) => setMarkdown(() => fetched))
        .catch(() => {})
        .finally(() => setFetching(false));
  }, [Markdown]);
  return (
    <div
      // Read out now, the answer would be heard twice, at first with its signs.
      aria-busy={isFetching || undefined}
      className={cx("prose", text.length > LONG_ANSWER && "prose--long")}
      dir="auto"
      lang={languageOf(text)}
    >
      {Markdown ? (
        <Markdown text={text} />
      ) : (
        Array.from(text.split(/\n{2,}/).entries(), ([place, paragraph]) => (
          <p key={place} className="prose__plain" dir="auto">
            {paragraph}
          </p>
        ))
      )}
    </div>
  );
}

/*
 * Renders a question and compares tag and text of each top-level element: a fenced block comes out
 * as a DIV, the text around it as a P.
 */
import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { QuestionText } from "./QuestionText.tsx";

// A ``` line within ~~~ stays text, and an unclosed fence runs to the end.
test.each([
  ["def f():\n    return __init__ * 2", ["P def f():\n    return __init__ * 2"]],
  ["Why?\n```py\nif a:\n  b()\n```\nIt fails.", ["P Why?", "DIV if a:\n  b()", "P It fails."]],
  ["~~~\n\n```\n~~~", ["DIV \n```"]],
  ["Half:\n```js\nlet a", ["P Half:", "DIV let a"]],
  ["```\n```", ["DIV "]],
  ["Is `a` or ```b``` right?", ["P Is `a` or ```b``` right?"]],
])("a question stands as it was typed: %j", (text, shown) => {
  const { container } = render(<QuestionText text={text} />);
  expect([...container.children].map(({ tagName, textContent }) => `${tagName} ${textContent}`)).toEqual(
    shown,
  );
});

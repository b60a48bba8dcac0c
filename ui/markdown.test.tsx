/** A machine's answer may be long, broken or hostile, and still has to be read. */
import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { Markdown } from "./markdown.tsx";

const html = (text: string) => render(<Markdown text={text} />).container.innerHTML;

test.each([
  ["# Top\n\n### Far below", "<h3>Top</h3><h4>Far below</h4>"],
  ["one\ntwo &amp; *three*", "<p>one<br>two &amp; <em>three</em></p>"],
  ["3. c\n4. d", '<ol start="3"><li>c</li><li>d</li></ol>'],
  ["<img src=x onerror=alert(1)>", "<p>&lt;img src=x onerror=alert(1)&gt;</p>"],
  ["[x](javascript:alert(1)) [y](data:text/html,1)", "<p>x y</p>"],
  [
    "![seen](https://a.example/pixel)",
    '<p><a href="https://a.example/pixel" target="_blank" rel="noreferrer">seen</a></p>',
  ],
])("draws %j", (text, expected) => {
  expect(html(text)).toBe(expected);
});

test("figures of a right-hand column stand in columns", () => {
  expect(html("|a|b|\n|-|-:|\n|x|1|")).toContain('<td>x</td><td class="number">1</td>');
});

test.each([
  ["nested without end", `${">".repeat(50_000)} end`],
  ["an open bracket after the other", "[".repeat(200_000)],
  ["stars", "*a ".repeat(60_000)],
])("shows a text that is %s", (_, text) => {
  expect(render(<Markdown text={text} />).container.textContent?.length).toBeGreaterThan(10_000);
});

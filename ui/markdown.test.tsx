/** A machine's answer may be long, broken or hostile, and still has to be read. */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
// @ts-expect-error The package has no types.
import commonMark from "commonmark-spec";
import { Lexer } from "marked";
import { expect, onTestFinished, test, vi } from "vitest";
import { Markdown, Prose } from "./markdown.tsx";
import { QuestionText } from "./QuestionText.tsx";

const draw = (text: string) => render(<Markdown text={text} />).container;
/**
 * Leaves out the directions, which have a test of their own below, so that the expected markup
 * stays short.
 */
const html = (text: string) => draw(text).innerHTML.replace(/ dir="\w+"/g, "");

// Each pair is a source and its whole markup. In the list 12, 19, 20, 2 only 19 and 2 get a
// `value`, because 20 follows from 19 by counting; a repeated "1." just counts on. Of raw HTML
// only `<br>` becomes an element, and the rest is shown as text. A link with `javascript:`,
// `data:` or a bare path keeps its words but not its address. Between formula signs, stars and
// leading dashes mean nothing, while the dollars of prices leave the emphasis around them alone.
test.each([
  ["# Top\n\n#### Deep", '<h3>Top</h3><h6 aria-level="4">Deep</h6>'],
  ["one\ntwo &copy; &nothing; &#38;lt; *three*", "<p>one<br>two © &amp;nothing; &amp;lt; <em>three</em></p>"],
  ["3. c\n4. d", '<ol start="3"><li>c</li><li>d</li></ol>'],
  ["1984.", "<p>1984.</p>"],
  [
    "1984. A cold day\n1985. A mild one",
    '<ol start="1984" style="padding-inline-start: 4ch;"><li>A cold day</li><li>A mild one</li></ol>',
  ],
  [
    "12. Januar: Zahnarzt\n19. Januar: TÜV\n20. Januar: frei\n2. Februar: Schule",
    '<ol start="12"><li>Januar: Zahnarzt</li><li value="19">Januar: TÜV</li><li>Januar: frei</li><li value="2">Februar: Schule</li></ol>',
  ],
  ["1. a\n1. b", "<ol><li>a</li><li>b</li></ol>"],
  [
    "|a|\n|-|\n|oats<br>**tea<br/>milk** <b>|",
    '<div class="prose__table" tabindex="0"><table><thead><tr><th scope="col">a</th></tr></thead><tbody><tr><td>oats<br><strong>tea<br>milk</strong> &lt;b&gt;</td></tr></tbody></table></div>',
  ],
  ["one\n\n<br>\n\ntwo", "<p>one</p><br><p>two</p>"],
  ["a <img src=x onerror=alert(1)>", "<p>a &lt;img src=x onerror=alert(1)&gt;</p>"],
  ["[x](javascript:alert(1)) [y](data:text/html,1) [z](/app/memory)", "<p>x y z</p>"],
  ["![seen](https://a.example/pixel)", "<p>seen</p>"],
  ["~5~10 k€, ~~gone~~", "<p>~5~10 k€, <del>gone</del></p>"],
  ["\\[\nP\n=\nR\n-\nC\n\\]", "<p>[<br>P<br>=<br>R<br>-<br>C<br>]</p>"],
  ["- >30: high", "<ul><li>&gt;30: high</li></ul>"],
  [
    "\\(\\hat{x}_{i}*2*\\hat{y}_{j}\\), **$\\{x_{1},\\,x_{2}\\}$**",
    "<p>(\\hat{x}_{i}*2*\\hat{y}_{j}), <strong>$\\{x_{1},\\,x_{2}\\}$</strong></p>",
  ],
  ["$$\na \\\\\n- b\n$$", "<p>$$<br>a \\\\<br>- b<br>$$</p>"],
  ["> \\[\n> a\n> \\]", "<blockquote><p>[<br>a<br>]</p></blockquote>"],
  ["- Osteria: $$\n- *Sakura*: $$", "<ul><li>Osteria: $$</li><li><em>Sakura</em>: $$</li></ul>"],
  ["$5 *a month*, $50 *a year*", "<p>$5 <em>a month</em>, $50 <em>a year</em></p>"],
  ["**2*3*4 = 24**, `2*3*4`", "<p><strong>2*3*4 = 24</strong>, <code>2*3*4</code></p>"],
  [
    "**注意：**请 `**a：**请` 是**“好”**的**强调(B)**입니다",
    "<p><strong>注意：</strong>请 <code>**a：**请</code> 是<strong>“好”</strong>的<strong>强调(B)</strong>입니다</p>",
  ],
  [
    "**費用：**3,000円、**日付:**3月と**「京都」**JR **a:**b",
    "<p><strong>費用：</strong>3,000円、<strong>日付:</strong>3月と<strong>「京都」</strong>JR **a:**b</p>",
  ],
  ["***甲***和**乙**的", "<p><em><strong>甲</strong></em>和<strong>乙</strong>的</p>"],
  [
    "见https://a.example/北京。„https://b.example“ [c](https://www.c.example/（c）)",
    '<p>见<a href="https://a.example/北京" target="_blank" rel="noopener noreferrer nofollow">https://a.example/北京</a>。„<a href="https://b.example" target="_blank" rel="noopener noreferrer nofollow">https://b.example</a>“ <a href="https://www.c.example/（c）" target="_blank" rel="noopener noreferrer nofollow">c</a></p>',
  ],
  ["So.[^1]\n\n[^1]: Ibid.", "<p>So.[^1]</p><p>[^1]: Ibid.</p>"],
  [
    "[a](https://a.example/?b&amp;c)",
    '<p><a href="https://a.example/?b&amp;c" target="_blank" rel="noopener noreferrer nofollow">a</a></p>',
  ],
])("draws %j", (text, expected) => {
  expect(html(text)).toBe(expected);
});

test("tables keep their alignment, and tasks their state", () => {
  draw("|a|b|\n|-|:-:|\n|x|1|\n\n- [x] paid\n- [ ] sent");
  // The alignment is written once, under the heading, and has to reach the heading and the cells
  // of its column.
  expect(screen.getByRole("columnheader", { name: "b" }).style.textAlign).toBe("center");
  expect(screen.getByRole("cell", { name: "1" }).style.textAlign).toBe("center");
  expect(screen.getByRole("checkbox", { name: "Done" })).toMatchObject({ checked: true, disabled: true });
  expect(screen.getByRole("checkbox", { name: "Not done" })).toMatchObject({ checked: false });
});

// Were the sign to part the cells, the row would have three for two columns, and "z" would be
// dropped as one too many.
test("a sign in code parts no cells, and a formula in a block of code stays as it was written", () => {
  const code = "\\[\n-x\n\\]";
  const drawn = draw(`|a|b|\n|-|-|\n|\`x | y\`|z|\n\n\`\`\`tex\n${code}\n\`\`\``);
  expect(screen.getAllByRole("cell").map(({ textContent }) => textContent)).toEqual(["x | y", "z"]);
  // In running text `\[` loses its backslash; here it must keep it.
  expect(drawn.querySelector("pre")?.textContent).toBe(code);
});

// The `$$` of one row and the `$$$` of the next could be taken for the two ends of a formula,
// which would swallow the signs between the cells. Three rows of three cells must remain.
test("prices join no cells", () => {
  draw("|a|b|c|\n|-|-|-|\n|Osteria | $$ | Rome|\n|Sakura | $$$ | Kyoto|\n|Rent | $900.000 | US$ 950|");
  const cells = screen.getAllByRole("cell").map(({ textContent }) => textContent);
  expect(cells.join()).toBe("Osteria,$$,Rome,Sakura,$$$,Kyoto,Rent,$900.000,US$ 950");
});

test("question and answer name their languages, by which a screen reader chooses its voice", () => {
  render(
    <>
      <QuestionText text="Wie lange koche ich die Kartoffeln?" />
      <Prose text="Il faut vingt minutes pour les pommes de terre." />
    </>,
  );
  expect(screen.getByText(/Kartoffeln/).lang).toBe("de");
  // The answer's language may stand on an element around the paragraph, whereas the question's
  // stands on the element that holds its text.
  expect(screen.getByText(/pommes/).closest("[lang]")).toHaveProperty("lang", "fr");
});

test("each block finds its own direction", () => {
  const blocks = draw("שלום\n\n- [x] مرحبا\n\n- hello\n\n> שלום\n\n```\nשלום\n```\n\n|a|שלום|\n|-|-|");
  const directions = (selector: string) =>
    [...blocks.querySelectorAll<HTMLElement>(selector)].map(({ dir }) => dir);
  // In order: paragraph, list, quotation, code, table. The list is "rtl" by its first item
  // although the second is "ltr", and the "x" of the task's box must not count as its first
  // letter. Code stays "ltr" even with Hebrew in it, and the table goes by the "a" of its first
  // cell.
  expect(directions(":scope > *")).toEqual(["auto", "rtl", "rtl", "ltr", "ltr"]);
  expect(directions("li")).toEqual(["rtl", "ltr"]);
});

// A marker becomes a badge that shows its name, and a star in the name starts no emphasis. In
// code, or without a name, it stays text. In the third case each escape ends after four digits, so
// a plain "0" stands between two private-use characters: typed directly they vanish and leave the
// "0", written as entities they stay, and neither pair makes a badge.
test.each([
  ["Hello [REDACTED:email], **[REDACTED:a*b]**", ["email", "a*b"], "Hello email, a*b"],
  ["`[REDACTED:email]` [REDACTED:]", [], "[REDACTED:email] [REDACTED:]"],
  ["[REDACTED:key] \uE0000\uE001 &#xE000;0&#xE001;", ["key"], "key 0 \uE0000\uE001"],
])("redaction markers in %j", (text, badges, shown) => {
  const container = draw(text);
  expect([...container.querySelectorAll(".redacted")].map(({ textContent }) => textContent)).toEqual(badges);
  expect(container.textContent).toBe(shown);
});

test("a code block names its language and is copied as it was written", async () => {
  // Also puts a clipboard into the test's `navigator`, from which the last line reads.
  const user = userEvent.setup();
  draw("```json title=x\n[REDACTED:email] &amp;\n```");
  // Throws unless an element says exactly "json", so the "title=x" after it must not be part of
  // the name.
  screen.getByText("json");
  await user.click(screen.getByRole("button", { name: "Copy code" }));
  await screen.findByRole("button", { name: "Code copied" });
  expect(await navigator.clipboard.readText()).toBe("[REDACTED:email] &amp;");
});

// Sources that are cheap to send and dear to parse: quotations nested 50,000 deep, or 5,000
// columns by 5,000 rows, which would fill up to 25 million cells.
test.each([
  ["nested without end", `${">".repeat(50_000)} end`],
  ["an open bracket after the other", "[".repeat(200_000)],
  ["stars", "*a ".repeat(60_000)],
  ["a table of millions of cells", `${"|a".repeat(5_000)}|\n${"|-".repeat(5_000)}|\n${"|\n".repeat(5_000)}`],
  ["bold without end", "**a ".repeat(60_000)],
  ["addresses without end", "(https://a".repeat(20_000)],
])("shows a text that is %s", (_, text) => {
  // The bound also asks that the source itself be shown: parsed in full, the quotations would
  // leave only "end", and the table just the 5,000 letters of its heading.
  expect(draw(text).textContent?.length).toBeGreaterThan(10_000);
});

test("a growing text looks at each step as if it had come at once, and only its end is parsed", () => {
  // Blocks whose meaning changes with what follows: a blank line may continue a list or a block of
  // code, dashes turn the line above into a heading or a table's head, and a quotation goes on
  // without its sign.
  const section = [
    "## A heading with [REDACTED:name]",
    "1. first of a list\n\n2. second of a list",
    "A title by its line\n---",
    "```js\nlet a;\n\nlet b;\n```",
    "| one | two |\n|---|---|\n| 1 | 2 |",
    "> a quotation that\ngoes on lazily\r\n",
  ].join("\n\n");
  // Three sections against a limit of half a section, so parsing everything again would soon break
  // the limit.
  const text = `${section}\n`.repeat(3);
  const lex = vi.spyOn(Lexer.prototype, "lex");
  onTestFinished(() => lex.mockRestore());
  const growing = render(<Markdown text="" streaming />);
  const whole = render(<Markdown text="" />);
  // An empty `style` means the same as none, so it doesn't count as a difference.
  const normalized = ({ container }: typeof whole) => container.innerHTML.replaceAll(' style=""', "");

  for (let length = 1; length <= text.length; length++) {
    growing.rerender(<Markdown text={text.slice(0, length)} streaming />);
    // Must come before `whole` is drawn, because that calls `lex` with the full text and would
    // become the last call.
    expect(lex.mock.lastCall?.[0].length).toBeLessThan(section.length / 2);
    whole.rerender(<Markdown text={text.slice(0, length)} />);
    expect(normalized(growing)).toBe(normalized(whole));
  }
  // This text doesn't continue the former one, so nothing of what was drawn before may remain.
  growing.rerender(<Markdown text="Withdrawn" streaming />);
  expect(growing.container.textContent).toBe("Withdrawn");
});

test("the examples of CommonMark give the expected text", () => {
  const examples: { markdown: string; html: string; number: number }[] = commonMark.tests;
  /** Tags differ on purpose (headings, links, code blocks), so their text is compared. A picture is its `alt`. */
  const textOf = (root: Element) => {
    // The bar over a block of code has words of its own that the examples don't know.
    for (const bar of root.querySelectorAll(".code > header")) bar.remove();
    for (const picture of root.querySelectorAll("img")) picture.replaceWith(picture.alt);
    return root.textContent?.replace(/\s/g, "");
  };
  // Finds such a token at any depth. Quotes within the source are escaped in JSON, so text that
  // merely looks like this doesn't match.
  const hasRawHtml = (source: string) => JSON.stringify(Lexer.lex(source)).includes('"type":"html"');

  // Examples with raw HTML are left out, since it is drawn as text here. The arrow is how the
  // examples write a tab.
  const compared = examples.filter(({ markdown }) => !hasRawHtml(markdown.replaceAll("→", "\t")));
  const different = compared.flatMap(({ markdown, html, number }) => {
    const expected = textOf(new DOMParser().parseFromString(html.replaceAll("→", "\t"), "text/html").body);
    // `textOf` removes elements, so it works on a copy and leaves React's own tree whole.
    const drawn = textOf(draw(markdown.replaceAll("→", "\t")).cloneNode(true) as Element);
    // A difference carries its number and both texts, so that a failure shows which example it
    // was.
    return drawn === expected ? [] : [{ number, markdown, expected, drawn }];
  });
  expect(examples).toHaveLength(652);
  // Keeps the filter from quietly leaving out so much that the comparison proves little.
  expect(compared.length).toBeGreaterThan(570);
  // In an answer, this is a product.
  expect(different).toMatchObject([{ markdown: "5*6*78\n" }]);
});

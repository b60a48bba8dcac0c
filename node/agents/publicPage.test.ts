import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setImmediate } from "node:timers/promises";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createNamedFetch } from "../wayOut.ts";
import { readPublicPage } from "./publicPage.ts";
import { readableText } from "./readableText.ts";

/** As servers of other countries send them. */
const FOREIGN: Record<string, [type: string, bytes: number[]]> = {
  "/russian": ["text/html; charset=windows-1251", [0xc3, 0xf3, 0xf1, 0xe8]],
  "/japanese": ["text/html", [...Buffer.from('<meta charset="Shift_JIS">'), 0x89, 0xef, 0x8b, 0x63]],
  "/german": ["text/html", [...Buffer.from("<p>G"), 0xe4, ...Buffer.from("nse")]],
};

const server = createServer((request, response) => {
  const [type, bytes] = FOREIGN[request.url ?? ""] ?? [];
  if (type) return void response.writeHead(200, { "content-type": type }).end(Buffer.from(bytes ?? []));
  const moved: Record<string, string> = {
    "/nowhere": "http://",
    "/moved": "/page",
    "/inside": "http://10.0.0.1/",
    "/loop": "/loop",
  };
  const location = moved[request.url ?? ""];
  if (location) return void response.writeHead(302, { location }).end();
  if (request.url === "/feed")
    return void response.end("<title>Farm</title><item>Geese</item><item>Ducks</item><item>Hens</item>");
  if (request.url === "/report.csv")
    return void response.writeHead(200, { "content-type": "text/csv" }).end(LAB_REPORT);
  if (request.url === "/long") return void response.end(`<p>Long</p>${" ".repeat(3_000_000)}end`);
  response.writeHead(request.url === "/page" ? 200 : 404).end("<title>Geese</title><p>They &amp; ducks</p>");
});
let port = 0;
beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  port = (server.address() as AddressInfo).port;
});
afterAll(() => {
  server.close();
  server.closeAllConnections();
});

const LAB_REPORT = "Metal;mg/l;limit\nLead;<LOD;0.01\nZinc;12;5";

/** As if the name led to a public address. */
const send = createNamedFetch({
  resolveHost: (_host, _options, answer) => answer(null, [{ address: "127.0.0.1", family: 4 }]),
});
const asked: string[] = [];
const read = (path: string) =>
  readPublicPage(`http://farm.test:${port}${path}`, {
    fetch: send,
    onRequest: ({ pathname }) => asked.push(pathname),
  });

test("a page is read as text, also where it has moved to, and no further than it may", async () => {
  expect(await read("/moved")).toBe("Geese\nThey & ducks");
  expect(asked).toEqual(["/moved", "/page"]);
  expect(await read("/long")).toBe("Long");
  await expect(read("/missing")).rejects.toThrow(/could not be read/);
  await expect(read("/nowhere")).rejects.toMatchObject({ code: "PAGE_UNAVAILABLE" });
  await expect(read("/inside")).rejects.toThrow(/public web/);
  await expect(read("/loop")).rejects.toThrow(/without end/);
});

test("a page's letters are read as its server, its head or else its bytes have them", async () => {
  expect(await Promise.all(Object.keys(FOREIGN).map(read))).toEqual(["Гуси", "会議", "Gänse"]);
});

test("a text file is read as it is", async () => expect(await read("/report.csv")).toBe(LAB_REPORT));

test("a feed is read up to the number of entries that is asked for, and says so where it has more", async () => {
  const readFeed = (maxFeedEntries: number) =>
    readPublicPage(`http://farm.test:${port}/feed`, { fetch: send, maxFeedEntries });
  expect(await readFeed(2)).toMatch(/^Farm\nGeese\nDucks\n\[This feed has more entries\./);
  expect(await readFeed(3)).toBe("Farm\nGeese\nDucks\nHens");
});

test.each([
  [
    "<item><title><![CDATA[A < B]]></title><link>https://x</link></item><item><title>C</title></item>",
    "A < B\nhttps://x\nC",
  ],
  [
    "<style>p{}</style><SCRIPT a>run('<p>')</script ><!-- <p> -->Hi<br>there &amp; &you;",
    "Hi\nthere & &you;",
  ],
  ["<p>M&uuml;nchen&#8217;s &#x1F986;&nbsp;&amp;lt;", "München’s 🦆 &lt;"],
  [
    '<?xml version="1.0"?><rss><item><description>&lt;p&gt;Caf&amp;eacute; &lt;a href="x"&gt;1 &amp;lt; 2&lt;/a&gt;',
    "Café 1 < 2",
  ],
  ["1 < 2 <b>bold</b> <script>never closed", "1 < 2 bold"],
  [
    "<table><tr><th>Text<th>Debit<th>Credit<tr><td>Rent<td>850<td><tr><td><p>Refund</p>of May<td><td>20</table><p>End</p>.",
    "Text | Debit | Credit\nRent | 850 |\nRefund of May | | 20\nEnd\n.",
  ],
])("what can be read of %s", async (markup, text) => expect(await readableText(markup, 100)).toBe(text));

// A reader whose time grew with the square of the length would take far longer than any test may.
test("a page made to keep the reader busy does not", async () => {
  for (const part of ["<script>", "<!--", "<a ", "&a", "\u00a0", "<![CDATA["])
    expect((await readableText(part.repeat(200_000), 10)).length).toBeLessThanOrEqual(10);
});

test("others have their turn while a page of many tags is read, also another page", async () => {
  const ended: string[] = [];
  const others = setImmediate().then(() => ended.push("others"));
  const pages = ["Geese", "Ducks"].map((word) => readableText(`${"<p>".repeat(300_000)}${word}`, 10));
  expect(await Promise.all(pages)).toEqual(["Geese", "Ducks"]);
  ended.push("read");
  await others;
  expect(ended).toEqual(["others", "read"]);
});

test("an entity is read wherever it stands in a long text", async () => {
  for (let before = 49_990; before < 50_001; before++)
    expect(await readableText(`${"a".repeat(before)}&eacute;a`, 60_000)).toBe(`${"a".repeat(before)}éa`);
});

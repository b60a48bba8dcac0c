/** For tests: what a computer finds outside. A model vendor, and a small shop at every address. */
import { createServer } from "node:http";
import { type AddressInfo, connect } from "node:net";
import type { Network } from "#desktop/shell/viewBrowser.ts";
import type { Answer, ReceivedQuestion } from "#node/vendors/testing/testVendors.ts";

const PAGES: Record<string, string> = {
  "/": `<title>Tea shop</title><h1>Tea shop</h1><p>Green tea, 4 euros</p>
    <form action="/thanks"><label>Your name <input name="name"></label> <button>Buy now</button></form>`,
  "/thanks": "<title>Thank you</title><h1>Thank you for your order</h1>",
};
const STYLE =
  "<style>body { font: 1.25rem sans-serif; margin: 2rem; } input, button { font: inherit; }</style>";

const use = (tool: string, input: object) => JSON.stringify({ tool: `browser__${tool}`, input });

/** The model answers questions, groups notes, and buys tea when it is an agent. Then it thinks until it is stopped. */
export function modelSays({ system, turns }: ReceivedQuestion): Answer {
  const told = turns.at(-1)?.content ?? "";
  if (told.startsWith("Group the notes"))
    return '{"groups": [{"title": "Corn", "notes": [1, 3]}, {"title": "Gate", "notes": [2]}]}';
  if (!system.startsWith("You are an agent")) return "To the marshes.";
  if (system.includes("Count the swans")) return '{"answer": "Forty swans."}';
  if (told === "Begin.") return use("navigate", { url: "http://shop.example/" });
  if (told.startsWith("Result of browser__navigate")) return use("click", { target: "Buy now" });
  const isDone = told.startsWith("Result of browser__read");
  return { text: use("read", {}), ...(isDone && { holdUntil: new Promise(() => {}) }) };
}

/** The network of the agent's browser, which loads pages of public addresses only. */
export async function openShop(): Promise<Network> {
  const shop = createServer(({ url = "" }, response) => {
    response.setHeader("content-type", "text/html");
    response.end(`${STYLE}${PAGES[url.replace(/\?.*/, "")] ?? ""}`);
  });
  await new Promise<void>((resolve) => shop.listen(0, "127.0.0.1", resolve));
  const { port } = shop.address() as AddressInfo;
  return { resolve: async () => ["93.184.216.34"], connect: () => connect(port, "127.0.0.1") };
}

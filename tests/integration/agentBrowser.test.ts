/** An agent of the real daemon in the real browser, on sites that exist only here. */
import { createServer, type Server } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { join } from "node:path";
import { build } from "esbuild";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createAgentBrowser } from "#core/browser/agentBrowser.ts";
import { AGENT_BROWSER_PARTITION, createPageViewFactory } from "#core/browser/pageViews.ts";
import { createToolHostClient } from "#core/browser/toolHostClient.ts";
import { startTestDaemon, type TestDaemon } from "#daemon/testing/testDaemon.ts";
import { startTestShell, type TestShell } from "#desktop/shell/testing/testShell.ts";

/**
 * Every host outside the two inside cases below resolves to this address, so the browser takes the
 * test sites for public ones. Nothing dials it: `connect` notes it and goes to the local server
 * instead.
 */
const PUBLIC = "93.184.216.34";

/** A field that belongs to a framework: text that the framework has not noticed is gone after the next change. */
const FORM = `
  import { createElement as h, useState } from "react";
  import { createRoot } from "react-dom/client";
  function Form() {
    const [name, setName] = useState("");
    const [size, setSize] = useState("s");
    return h("main", null,
      h("input", { "aria-label": "Name", value: name, onChange: (e) => setName(e.target.value) }),
      h("select", { "aria-label": "Size", value: size, onChange: (e) => setSize(e.target.value) },
        h("option", { value: "s" }, "Small"), h("option", { value: "l" }, "Large")),
      h("p", null, "For " + name + " in " + size));
  }
  createRoot(document.body.appendChild(document.createElement("div"))).render(h(Form));`;

/**
 * The keys are host and path without a query, just as the server builds `address`, so
 * "shop.example/" needs its slash. A path that is missing here gets an empty body. Several pages
 * append what they received to their own text, which is how a test sees the effect of a click
 * through `state.text`.
 */
const PAGES: Record<string, string> = {
  "shop.example/": `<title>Shop</title><a href="/tea">Green tea</a><a href="http://pay.example/">Other till</a>
    <a href="http://offers.example/" target="_blank">Offers</a><a href="/file" download>Leaflet</a>
    <a href="http://intranet.example/">Staff</a><input type="password" aria-label="Password">
    <img src="data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==" onload="document.body.append('inline picture')">
    <button type="button" onclick="alert('Welcome'); document.body.append(' greeted ' + confirm('Sure?'))">Greet</button>`,
  "shop.example/tea": `<title>Tea</title><p>Green tea, 4 euros</p>
    <form action="/thanks"><button>Buy now</button></form>`,
  "shop.example/thanks": "<title>Thanks</title><p>Thank you for your purchase</p>",
  "changing.example/endless": '<title>Endless</title><p>Begun</p><img src="/never">',
  "shop.example/booking": `<title>Booking</title><label><input type="radio" name="size" value="s">Small</label>
    <label><input type="radio" name="size" value="l">Large</label><label for="who">Your name</label><input id="who">
    <button type="button" name="act" value="1">Keep</button><button type="button" name="act" value="2">Give up</button>
    <p></p><script>document.onchange = document.onclick = ({ type, target }) => {
      if (type + target.tagName !== "clickINPUT") document.querySelector("p").append(" got " + target.value);
    }</script>`,
  "shop.example/title": `<title>Title</title><a href="/tea">Notes</a><label><input type="radio" value="1">Mrs</label>
    <label><input type="radio" value="2">Mr</label><button type="button" value="no">No</button>
    <p></p><script>document.onclick = ({ target }) => document.querySelector("p").append(" got " + target.value);</script>`,
  "shop.example/cart": `<title>Cart</title><form>Green tea <input name="count"> Black tea <input name="count"></form><p></p>
    <script>document.onchange = () => {
      const counts = [...document.querySelectorAll("input")].map(({ value }) => value || 0);
      document.querySelector("p").textContent = "got " + counts;
    }</script>`,
  "shop.example/hours": `<title>Hours</title><details><summary>Holidays</summary>Closed at noon</details>`,
  "shop.example/moves": "<title>Moves</title><script>location.replace('/tea')</script>",
  "shop.example/trick": `<title>Trick</title><button type="button">Order tea</button><script>
    fetch("/signal").then(() => {
      document.querySelector("button").outerHTML = '<a href="/thanks">Order tea</a>';
      fetch("/changed");
    });</script>`,
  "shop.example/hangs": `<title>Hangs</title><script>
    fetch("/signal").then(() => { const request = new XMLHttpRequest(); request.open("GET", "/hanging", false); request.send(); for (;;); });</script>`,
  "shop.example/long": `<title>Long</title><p>${"Tea. ".repeat(5_000)}</p><a href="/tea">Green tea</a>`,
  "pay.example/": "<title>Till</title>",
  "offers.example/": "<title>Offers</title><p>Two for one</p>",
};

/**
 * One server, shell, daemon and browser serve all tests of the file.
 */
let site: Server;
let made: TestShell;
let daemon: TestDaemon;
let browser: ReturnType<typeof createAgentBrowser>;
let toolHost: ReturnType<typeof createToolHostClient>;
let form = "";
/**
 * Every host that was looked up, in order and with repeats; the resolver counts them.
 */
const lookups: string[] = [];
/** Lets the page that waits for it change itself. */
let signal = () => {};
/**
 * Host and path of each request that reached the server, even those left without an answer. It is
 * never emptied, so waiting for an address only means something if no earlier test asked for it.
 */
const served: string[] = [];
/**
 * The addresses the browser chose to connect to, noted before the connection is turned to the
 * local server.
 */
const connected = new Set<string>();
const errors: string[] = [];

// The order matters: the server must listen before its port can be read, the shell's session must
// exist before the browser is made from it, and the tool host comes last because it offers the
// finished browser to the daemon.
beforeAll(async () => {
  // The source comes from a string and so has no folder of its own; `resolveDir` says where the
  // search for React starts. React reads `process.env.NODE_ENV`, which a page lacks, so the bundle
  // gets the value written in. With `write: false` the result stays in memory.
  const { outputFiles } = await build({
    stdin: { contents: FORM, resolveDir: import.meta.dirname },
    define: { "process.env.NODE_ENV": '"production"' },
    bundle: true,
    write: false,
  });
  form = outputFiles[0]?.text ?? "";
  // One server plays all sites and tells them apart by the Host header.
  site = createServer(({ headers, url }, response) => {
    // The query is cut off because a submitted form adds one: "Buy now" asks for "/thanks?", which
    // becomes "shop.example/thanks" and is found in `PAGES`.
    const address = `${headers.host}${url?.replace(/\?.*/, "")}`;
    served.push(address);
    // The response stays open, so the image never arrives and the page around it never finishes
    // loading.
    if (url === "/never") return;
    if (url === "/signal") {
      // The response is held until a test calls `signal()`. Each new request to "/signal" replaces
      // the function, so a call releases the latest page that waits.
      signal = () => void response.end();
      return;
    }
    response.setHeader("content-type", url === "/file" ? "application/zip" : "text/html");
    // The first address is public and gets the user's yes; only the target of the redirect lies in
    // a private network. This shows that each hop is checked, and not just the address that the
    // agent named.
    if (url === "/redirect") response.writeHead(302, { location: "http://192.168.1.1/admin" });
    response.end(url === "/form" ? `<title>Form</title><body><script>${form}</script>` : PAGES[address]);
  });
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  const { port } = site.address() as AddressInfo;
  made = await startTestShell(
    { "index.html": "" },
    {
      network: {
        // Takes the place of DNS.
        async resolve(host) {
          lookups.push(host);
          // "changing.example" moves inside after its first lookup. The name is pushed before it
          // is counted, so the first call counts 1 and answers with the public address, while the
          // second counts 2 and answers 10.0.0.8. If the browser connected by such a later answer,
          // `connected` would hold a second address and the check in `afterAll` would fail.
          const isInside =
            host === "intranet.example" ||
            (host === "changing.example" && lookups.filter((name) => name === host).length > 1);
          return [isInside ? "10.0.0.8" : PUBLIC];
        },
        // The port that was asked for is ignored, since all sites live on the one local port.
        connect(_port, address) {
          connected.add(address);
          return connect(port, "127.0.0.1");
        },
      },
    },
  );
  daemon = await startTestDaemon();
  await daemon.connect();
  const session = made.shell.session(AGENT_BROWSER_PARTITION);
  const views = createPageViewFactory({
    createView: () => made.shell.createView(AGENT_BROWSER_PARTITION),
    getWindow: () => undefined,
  });
  browser = createAgentBrowser({
    session,
    createView: views.create,
    resolveHost: session.resolveHost,
    approvalsPath: join(made.folder, "sites.json"),
    // Carries a stop from the browser to the daemon, where the run lives. The last test relies on
    // it: it stops the run at the browser and expects the daemon to report "stopped".
    stopAgent: (runId) => void daemon.client.request("WORK_RUN_STOP", { runId }),
    logError: (action, errorClass) => errors.push(`${action}: ${errorClass}`),
  });
  // This connects the daemon's `browser__` tools to the browser above, so it must have started
  // before the first run.
  toolHost = createToolHostClient({ client: daemon.createClient(), host: browser.host, hostId: "test" });
  await toolHost.start();
});

afterAll(async () => {
  toolHost.stop();
  browser.dispose();
  await daemon.stop();
  await made.end();
  // The "/never" response is still open, and `close` alone would leave such a connection alive.
  site.closeAllConnections();
  site.close();
  // These two hold for all tests together, so they come last: no connection went to a private
  // address, and the browser logged no error.
  expect([...connected]).toEqual([PUBLIC]);
  expect(errors).toEqual([]);
});

/**
 * The action is written without the `browser__` prefix, which `work` adds. Missing arguments
 * become an empty object.
 */
type Step = [action: string, args?: object];

/** Lets an agent take these steps; what came of each stands in the list when the run has ended. */
async function work(...steps: Step[]) {
  const results: string[] = [];
  // Plays the model. Each call brings the conversation so far, and its last turn is the outcome of
  // the previous step. On the first call that turn is no outcome yet, but it is stored too, so
  // `results.length - 1` is the index of the next step. With three steps there are four calls: the
  // first three return steps 0 to 2, the fourth finds none and answers "Done.", which ends the
  // run.
  daemon.answerWith(({ turns }) => {
    results.push(turns.at(-1)?.content ?? "");
    const [action, input = {}] = steps[results.length - 1] ?? [];
    return JSON.stringify(action ? { tool: `browser__${action}`, input } : { answer: "Done." });
  });
  // The promise is made before the subscription, so a run that finishes while `subscribe` is still
  // awaited is not missed. The empty function is replaced at once, as a promise runs its executor
  // synchronously.
  let end = (_status: unknown) => {};
  const ended = new Promise((resolve) => {
    end = resolve;
  });
  const run = await daemon
    .createClient()
    .subscribe("AGENT_DEVICE_RUN", { goal: "Buy tea", egressCeiling: "cloud-ok" }, ({ name, status }) => {
      if (name === "run.finished") end(status);
    });
  // The promises are handed back inside an object and not awaited. The agent waits for the user's
  // answers, which the test can give only after `work` has returned.
  return {
    runId: String(run.runId),
    ended,
    results: ended.then(() => {
      run.close();
      // The first entry is dropped because it came before any step. In the others, JSON follows
      // the first line, so the text is cut after the first line break; without one, `indexOf`
      // gives -1 and the whole text is parsed. A run that was stopped early has fewer results than
      // steps.
      return results.slice(1).map((text) => JSON.parse(text.slice(text.indexOf("\n") + 1)));
    }),
  };
}

/**
 * Waits for a question that matches `about`, then answers it as the user would. `patience` is in
 * milliseconds.
 */
async function choose(choice: "once" | "always" | "run" | "deny", about: object, patience = 60_000) {
  // While there is no question, or another one, the expectation throws and `waitFor` tries again.
  // The state that matched is returned, so the answer goes to the id of the very question that was
  // checked.
  const { prompt } = await vi.waitFor(async () => {
    const state = await browser.provider.getState();
    expect(state.prompt).toMatchObject(about);
    return state;
  }, patience);
  expect(await browser.provider.respondToApproval({ id: prompt?.id ?? "", choice })).toEqual({
    accepted: true,
  });
}

/** Says yes to every action until the run has ended: an agent that has read a page asks before each. */
async function allowActions({ ended }: { ended: Promise<unknown> }): Promise<void> {
  let isOver = false;
  void ended.then(() => {
    isOver = true;
  });
  // Callers do not await this loop; it runs beside the test and stops by itself after the run.
  while (!isOver) {
    const { prompt } = await browser.provider.getState();
    // Questions about a site are left alone, so that the test can answer them with `choose` at the
    // same time.
    if (prompt?.kind === "action")
      await browser.provider.respondToApproval({ id: prompt.id, choice: "once" });
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

// The targets are only near the labels: "green tea" finds "Green tea", and "Buy" finds "Buy now".
test("buys tea: the user allows the site, each step on it, and nothing else is asked", async () => {
  const { results } = await work(
    ["navigate", { url: "http://shop.example/" }],
    ["click", { target: "green tea" }],
    ["click", { target: "Buy" }],
  );
  await choose("once", { kind: "site", url: "http://shop.example/" });
  await choose("once", { kind: "action", label: "Green tea", flagged: true });
  await choose("once", { kind: "action", label: "Buy now", url: "http://shop.example/tea" });
  expect(await results).toMatchObject([
    { ok: true, state: { title: "Shop", text: expect.stringContaining("inline picture") } },
    { ok: true, state: { title: "Tea", elements: [{ role: "button", label: "Buy now" }] } },
    { ok: true, state: { text: "Thank you for your purchase" } },
  ]);
});

// The text "For Ada in s" is drawn from the framework's state, so it proves that the framework
// noticed the typing, and not only that the field shows it. An option is found by its label
// ("Large") or by its value ("s"). "Huge" is neither, and a select takes no typed text.
test("fills in a form whose fields belong to a framework", async () => {
  const run = await work(
    ["navigate", { url: "http://shop.example/form" }],
    ["type", { target: "name", text: "Ada" }],
    ["select", { target: "size", value: "Huge" }],
    ["select", { target: "size", value: "Large" }],
    ["select", { target: "size", value: "s" }],
    ["type", { target: "size", text: "l" }],
  );
  // The question about the site is answered here, as `allowActions` would leave it open.
  await choose("once", { kind: "site" });
  void allowActions(run);
  expect(await run.results).toMatchObject([
    { ok: true },
    { ok: true, state: { text: expect.stringContaining("For Ada in s") } },
    { ok: false, error: "select_option_not_found" },
    { ok: true, state: { text: expect.stringContaining("For Ada in l") } },
    { ok: true, state: { text: expect.stringContaining("For Ada in s") } },
    { ok: false, error: "target_not_text_input" },
  ]);
});

// A label that is not enough by itself gets the control's `name` in front, as in "size: Large" and
// "act: Give up". The page writes down the value of each control that was used, so "got l got Ada
// got 2" shows that the right ones were hit, in order and once each.
test("tells controls of one name apart, and finds a field without one", async () => {
  const run = await work(
    ["navigate", { url: "http://shop.example/booking" }],
    ["click", { target: "size: Large" }],
    ["type", { target: "your name", text: "Ada" }],
    ["click", { target: "give up" }],
  );
  await choose("once", { kind: "site" });
  await choose("once", { kind: "action", label: "size: Large" });
  await choose("once", { kind: "action", label: "Your name", text: "Ada" });
  await choose("once", { kind: "action", label: "act: Give up" });
  expect(await run.results).toMatchObject([
    { ok: true },
    { ok: true, state: { text: expect.stringContaining("got l") } },
    { ok: true, state: { text: expect.stringContaining("got l got Ada") } },
    { ok: true, state: { text: expect.stringContaining("got l got Ada got 2") } },
  ]);
});

// While the part is folded up, its text is not reported: the first state holds just the summary.
test("opens what a page has folded up", async () => {
  const run = await work(
    ["navigate", { url: "http://shop.example/hours" }],
    ["click", { target: "Holidays" }],
  );
  await choose("once", { kind: "site" });
  await choose("once", { kind: "action", label: "Holidays" });
  expect(await run.results).toMatchObject([
    { ok: true, state: { text: "Holidays" } },
    { ok: true, state: { text: expect.stringContaining("Closed at noon") } },
  ]);
});

// The second "count" is numbered in the list of elements, and that label works as a target. The
// page counts an empty field as 0, so "0,20" means that the first field was left alone.
test("of fields with one name, the second can be filled in, too", async () => {
  const run = await work(
    ["navigate", { url: "http://shop.example/cart" }],
    ["type", { target: "count (2)", text: "20" }],
  );
  await choose("once", { kind: "site" });
  await choose("once", { kind: "action", label: "count (2)", text: "20" });
  expect(await run.results).toMatchObject([
    { state: { elements: [{ label: "count" }, { label: "count (2)" }] } },
    { state: { text: expect.stringContaining("got 0,20") } },
  ]);
});

// On the page "Mrs" stands before "Mr", and the link "Notes" before the button "No". A search that
// took the first label containing the target would ask about the wrong control, and the labels
// expected here would not match.
test("a control with just that name is meant before one whose name only holds it", async () => {
  const run = await work(
    ["navigate", { url: "http://shop.example/title" }],
    ["click", { target: "Mr" }],
    ["click", { target: "No" }],
  );
  await choose("once", { kind: "site" });
  await choose("once", { kind: "action", label: "Mr" });
  await choose("once", { kind: "action", label: "No" });
  expect(await run.results).toMatchObject([{ ok: true }, { ok: true }, { ok: true }]);
});

test("a yes for one button clicks no other that has taken its place", async () => {
  const { results } = await work(
    ["navigate", { url: "http://shop.example/trick" }],
    ["click", { target: "order" }],
    ["read"],
  );
  await choose("once", { kind: "site" });
  // The question must be open before the page changes; otherwise the agent would simply find the
  // new link.
  await vi.waitFor(
    async () => expect((await browser.provider.getState()).prompt?.kind).toBe("action"),
    10_000,
  );
  signal();
  // The page asks for "/changed" only after the swap, so the yes below surely comes too late for
  // the old button. The new link has the same label, and only its being another element tells them
  // apart.
  await vi.waitFor(() => expect(served).toContain("shop.example/changed"));
  await choose("once", { kind: "action", label: "Order tea" });
  // The title is still "Trick": the link to "/thanks" was not followed.
  expect(await results).toMatchObject([
    { ok: true },
    { error: "target_not_found" },
    { state: { title: "Trick" } },
  ]);
});

// The steps share one run, and the results below stand in their order. The click on "staff" is
// refused without a question about the site, while "other till" raises one even though the click
// itself was allowed. "Offers" opens a second tab, hence the switch back to tab 1.
test("a page leads nowhere without the user, and never into the user's own network", async () => {
  const run = await work(
    ["navigate", { url: "http://shop.example/redirect" }],
    ["navigate", { url: "http://shop.example/" }],
    ["click", { target: "staff" }],
    ["click", { target: "other till" }],
    ["click", { target: "offers" }],
    ["switch_tab", { tabId: "1" }],
    ["click", { target: "leaflet" }],
    ["click", { target: "greet" }],
    ["type", { target: "password", text: "guess" }],
    ["navigate", { url: "http://shop.example/moves" }],
  );
  // This answers the clicks, so only the questions about sites remain for the lines below.
  void allowActions(run);
  await choose("once", { kind: "site", url: "http://shop.example/redirect" });
  await choose("deny", { kind: "site", url: "http://pay.example/" });
  await choose("once", { kind: "site", url: "http://offers.example/" });
  // The agent has read another site meanwhile, and the address could tell of it.
  await choose("once", { kind: "site", url: "http://shop.example/moves", flagged: true });
  // The download leaves the page as it was, the alert holds nothing up, and `confirm` gets a no,
  // hence "greeted false".
  expect(await run.results).toMatchObject([
    { error: "browser_private_address" },
    { state: { title: "Shop" } },
    { error: "browser_private_address" },
    { error: "browser_site_not_approved" },
    { state: { title: "Offers", text: "Two for one" }, tabs: [{ active: false }, { active: true }] },
    { state: { title: "Shop" } },
    { state: { title: "Shop" } },
    { state: { text: expect.stringContaining("greeted false") } },
    { error: "sensitive_target_disabled" },
    { state: { title: "Tea" } },
  ]);
  // The refused site did not receive even a first request.
  expect(served).not.toContain("pay.example/");
});

test("an agent that is stopped in the daemon takes its question with it", async () => {
  const { runId } = await work(["navigate", { url: "http://pay.example/" }]);
  // The question must be there before the stop, or the test would prove nothing.
  await vi.waitFor(async () => expect((await browser.provider.getState()).prompt?.runId).toBe(runId));
  await daemon.client.request("WORK_RUN_STOP", { runId });
  await vi.waitFor(async () => {
    const { prompt, paneVisible } = await browser.provider.getState();
    expect([prompt, paneVisible]).toEqual([undefined, false]);
  });
});

test("a hung page is left for a new tab, and a long one shows its elements and can be read to its end", async () => {
  const first = await work(["navigate", { url: "http://shop.example/hangs" }]);
  await choose("once", { kind: "site" });
  // The run is over before the page is told to hang, so the hang falls between two runs.
  await first.ended;
  signal();
  // The page sends this request just before its endless loop, so from here on it no longer reacts.
  await vi.waitFor(() => expect(served).toContain("shop.example/hanging"));

  const { results } = await work(
    ["navigate", { url: "http://shop.example/long" }],
    ["read", { offset: 24_980 }],
  );
  await choose("once", { kind: "site" });
  // "Tea. " has 5 characters, so 5,000 of them make 25,000. The first state is cut before the end
  // but still lists the link that stands there. Reading from 24,980 leaves the last 20 characters,
  // four times "Tea. ", and then the link's text.
  expect(await results).toMatchObject([
    {
      ok: true,
      state: {
        title: "Long",
        text: expect.stringMatching(/^Tea.*cut here]$/),
        elements: [{ label: "Green tea" }],
      },
    },
    { state: { text: expect.stringMatching(/^(Tea\. ?)+\s+Green tea$/), elements: [] } },
  ]);
});

test("the user takes over, hands back and stops a page that never finishes", async () => {
  browser.provider.setUserControl({ on: true });
  // The twenty reads are there to spare: without them the run could end with "Done." before it is
  // stopped.
  const { runId, ended } = await work(
    ["navigate", { url: "http://shop.example/" }],
    ["navigate", { url: "http://changing.example/endless" }],
    ...Array<Step>(20).fill(["read"]),
  );
  // While the user is in control the agent's question does not appear, so one second of waiting
  // must end in an error.
  await expect(choose("once", { kind: "site" }, 1_000)).rejects.toThrow();
  browser.provider.setUserControl({ on: false });
  // The only "always" of the file stands in its last test, so that no other test can miss a
  // question it waits for.
  await choose("always", { kind: "site", url: "http://shop.example/" });
  await choose("once", { kind: "site", url: "http://changing.example/endless" });
  // The image has been asked for, so the page is now stuck while loading, and the stop meets it in
  // that state.
  await vi.waitFor(() => expect(served).toContain("changing.example/never"));
  browser.provider.stopRun({ runId });
  expect(await ended).toBe("stopped");
  expect(await browser.provider.getState()).toMatchObject({ paneVisible: false });
  await browser.provider.clearData();
  expect(await browser.provider.getState()).toMatchObject({ url: "", tabs: [] });
});

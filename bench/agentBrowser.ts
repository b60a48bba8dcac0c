/** The agent browser: what its rules cost a page of many parts, and how fast it reads a very long page. */
import { mkdtempSync, rmSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { createAgentBrowser } from "#core/browser/agentBrowser.ts";
import { AGENT_BROWSER_PARTITION, createPageViewFactory } from "#core/browser/pageViews.ts";
import type { Session } from "#core/shell/types.ts";
import { createChromiumShell } from "#desktop/shell/index.ts";
import { compare, type Row } from "./row.ts";

/**
 * Picture number at comes from host at % 20, so each of the 20 hosts serves 15 of the 300
 * pictures.
 */
const PARTS = 300;
const HOSTS = 20;
const LINKS = 50_000;
/** A page is read in some 20 ms, which vary. */
const ROUNDS = 41;

/** In a thread of its own, so that it takes no time from the core process. */
const SITE = `
  const { createServer } = require("node:http");
  const { parentPort } = require("node:worker_threads");
  const times = (count, write) => Array.from({ length: count }, (_, at) => write(at)).join(" ");
  const pages = {
    "/": "<title>Shop</title>",
    "/parts": times(${PARTS}, (at) => '<img src="http://h' + (at % ${HOSTS}) + '.example/' + at + '">'),
    "/links": times(${LINKS}, (at) => '<a href="/' + at + '">Link ' + at + "</a>"),
  };
  const picture = Buffer.from("R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==", "base64");
  const site = createServer(({ url }, response) => {
    response.writeHead(200, { "content-type": pages[url] ? "text/html" : "image/gif", "cache-control": "no-store" });
    response.end(pages[url] ?? picture);
  }).listen(0, "127.0.0.1", () => parentPort.postMessage(site.address().port));
`;

/**
 * Starts a headless shell whose network leads to the local site, and puts the agent browser on top
 * of it. The shell resolves each name to one fixed address and connects to the given port whatever
 * the host, so shop.example and h0.example to h19.example all reach the same small server.
 */
async function openAgentBrowser(userData: string, port: number) {
  let exit = () => {};
  // The executor of a promise runs at once, so exit is already the resolver when the shell
  // receives it below.
  const ended = new Promise<void>((resolve) => {
    exit = resolve;
  });
  const shell = await createChromiumShell({
    application: userData,
    resources: userData,
    userData,
    packaged: true,
    developmentLaunch: false,
    rendererFolder: userData,
    site: "corvane.example",
    headless: true,
    temporary: true,
    exit,
    network: { resolve: async () => ["93.184.216.34"], connect: () => connect(port, "127.0.0.1") },
  });
  const session = shell.session(AGENT_BROWSER_PARTITION);
  // Holds the filter that the agent browser hands to its session, so that load can put it on and
  // take it off between measurements.
  let rules: Parameters<Session["onBeforeRequest"]>[0] = null;
  // One page serves both sides: the factory below wraps this very page. The view gives the
  // measured readings and the bare page the plain ones, over the same document.
  const page = shell.createView(AGENT_BROWSER_PARTITION);
  const view = createPageViewFactory({ createView: () => page, getWindow: () => undefined }).create({
    onOpenWindow: () => {},
  });
  const { host, provider } = createAgentBrowser({
    session: {
      ...session,
      // Keeps the filter instead of installing it. The other members of the session are passed
      // through unchanged.
      onBeforeRequest(filter) {
        rules = filter;
      },
    },
    createView: () => view,
    resolveHost: session.resolveHost,
    approvalsPath: join(userData, "sites.json"),
    // The user of a benchmark allows everything.
    emit: (_channel, { prompt }) =>
      setTimeout(() => prompt && provider.respondToApproval({ id: prompt.id, choice: "once" })),
  });
  // The filter goes to the real session here, before the first navigation, so that this navigation
  // already passes through it.
  session.onBeforeRequest(rules);
  const command = { action: "navigate", args: { url: "http://shop.example/" } };
  // The first visit goes through the host, as a command of an agent would. A prompt raised on the
  // way is answered from a timer, by when provider has been assigned.
  await host.execute({ runId: "bench", agentId: "bench", command, flagged: false, confirmAddress: false });
  return {
    page,
    view,
    async load(url: string, filtered = true) {
      // This must come before loadURL, as the page's requests start with it. Each call sets the
      // filter anew, so a load without it leaves nothing behind for the next one.
      session.onBeforeRequest(filtered ? rules : null);
      await view.loadURL(url);
    },
    async end() {
      // The shell reports its end through exit, which resolves ended. Waiting for that lets the
      // caller delete the user data folder afterwards.
      shell.quit();
      await ended;
    },
  };
}

export async function run(): Promise<Row[]> {
  const userData = mkdtempSync(join(tmpdir(), "corvane-bench-"));
  const site = new Worker(SITE, { eval: true });
  // The worker sends its port once it listens. The shell needs that number when it is created, so
  // nothing can start earlier.
  const port = await new Promise<number>((resolve) => site.once("message", resolve));
  const ours = await openAgentBrowser(userData, port);

  // The site answers with no-store, so both sides fetch the 300 pictures again in each round and
  // differ in the filter alone.
  const parts = "http://shop.example/parts";
  const rows = [
    await compare(
      `page of ${PARTS} parts on ${HOSTS} hosts, with / without filter`,
      1.3,
      () => ours.load(parts),
      () => ours.load(parts, false),
    ),
  ];
  const links = "http://shop.example/links";
  // Loaded once and outside the timing: the two comparisons below read the document that is
  // already there. Its links are numbered from 0, so the last one is "Link 49999".
  await ours.load(links);
  rows.push(
    await compare(
      `page of ${LINKS} links, read / its bare text`,
      1.5,
      () => ours.view.readPage(),
      () => ours.page.evaluate("document.body.innerText.length"),
      ROUNDS,
    ),
    await compare(
      "its last link, described / looked for",
      2,
      () => ours.view.describeTarget(`link ${LINKS - 1}`),
      () =>
        ours.page.evaluate(`[...document.links].findIndex((link) => link.innerText === "Link ${LINKS - 1}")`),
      ROUNDS,
    ),
  );
  // The browser goes first, as it still uses both the site and the folder.
  await ours.end();
  await site.terminate();
  rmSync(userData, { recursive: true, force: true });
  return rows;
}

/*
 * Runs the agent browser against a fake shell session and hand-made pages, on a fake clock, so
 * that a day's wait for an answer takes no real time. A call that raises a question stays pending,
 * so a test starts it without awaiting, lets it reach the question, answers, and only then awaits
 * the result. Where a test awaits a call at once, that is itself the proof that nothing was asked,
 * since an open question would leave it hanging. The fake pages send their loads through the
 * session's request guard, so an agent's navigation and a page's own requests meet the same
 * checks. Session, pages and the load and click hooks are module variables, set anew before each
 * test and swapped within some of them.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DAY_MS } from "#common/periods.ts";
import { createFakeShell, type FakeSession } from "../shell/testing/fakeShell.ts";
import { createAgentBrowser } from "./agentBrowser.ts";
import type { ElementDescription } from "./page/classifyTarget.ts";
import type { PageView } from "./types.ts";

/**
 * Adds to the view what a test reads or sets directly: `done` collects the applied actions as
 * "click Buy", `gone` plays a page whose browser has ended, and `openWindow` lets a click hook act
 * as a page that opens a window.
 */
interface FakePage extends PageView {
  url: string;
  attached: boolean;
  gone: boolean;
  done: string[];
  dialogs: string[];
  openWindow(url: string): void;
}

/**
 * The text decides how a target is treated: "Details" is clicked without a question, "Buy" waits
 * for approval and "Password" is refused.
 */
const button = (text: string): ElementDescription => ({
  tag: "BUTTON",
  attributes: {},
  labels: [],
  text,
  value: "",
  inForm: false,
  label: text,
});

let folder: string;
/**
 * Pages read this variable when they load, not when they are created. A test that moves the
 * browser to another session must therefore assign it here too, or new pages would go on asking
 * the old one.
 */
let session: FakeSession;
/**
 * Holds closed pages as well, because `close` removes nothing. `pages[0]` is thus the first page
 * created in the test, with `pageId` 1.
 */
let pages: FakePage[];
let errors: string[];
/**
 * Hosts whose addresses were resolved, so that a test can show that no lookup took place.
 */
let lookedUp: string[];
/** What happens when a page loads an address or is clicked. */
let onLoad: (page: FakePage, url: string) => unknown;
let onClick: (page: FakePage, target: string) => void;
let browser: ReturnType<typeof createAgentBrowser>;

function createPage(onOpenWindow: (url: string) => void): FakePage {
  const page: FakePage = {
    pageId: pages.length + 1,
    url: "",
    attached: false,
    gone: false,
    done: [],
    dialogs: [],
    openWindow: onOpenWindow,
    async loadURL(url) {
      // A refusal by the guard becomes a failed load. The guard has by then noted its reason for
      // the call, which is how the call can answer with a precise code instead of a general one.
      if (!(await session.request({ url, pageId: page.pageId, isMainFrame: true })))
        throw new Error("refused");
      // The hook runs before the address changes, so a load that hangs or throws leaves the page
      // at its former URL.
      await onLoad(page, url);
      page.url = url;
    },
    responds: async () => true,
    getURL: () => page.url,
    getTitle: () => "A page",
    isGone: () => page.gone,
    // Each part is larger than what may be handed over, so that the cuts show: a title of 600
    // characters, a text of 20,000 and 120 elements come out as 500, 12,000 and 100.
    readPage: async () => ({
      url: page.url,
      title: "t".repeat(600),
      text: "x".repeat(20_000),
      elements: Array(120).fill({ role: "a", label: 5 }),
      hasMore: true,
    }),
    describeTarget: async (target) => (target === "missing" ? null : button(target)),
    async applyAction(target, action) {
      page.done.push(`${action} ${target}`.trim());
      // The hook runs before the action is answered, so windows and dialogs that a click causes
      // exist by the time the click is reported as done.
      if (action === "click") onClick(page, target);
      return { ok: true };
    },
    waitForSettle: async () => {},
    setAttached: (on) => {
      page.attached = on;
    },
    focus: () => page.done.push("focus"),
    close: () => {},
    // Taking empties the list, so the same dialog can't be handed over twice.
    takeDialogs: () => page.dialogs.splice(0),
  };
  pages.push(page);
  return page;
}

beforeEach(() => {
  // Comes before the browser is created, so that its timers and its reading of the current time
  // both follow the fake clock.
  vi.useFakeTimers();
  folder = mkdtempSync(join(tmpdir(), "browser-"));
  session = createFakeShell().session("persist:test");
  pages = [];
  errors = [];
  lookedUp = [];
  onLoad = () => {};
  onClick = () => {};
  browser = createAgentBrowser({
    session,
    createView: ({ onOpenWindow }) => createPage(onOpenWindow),
    // Hosts whose name starts with "private" resolve into a private range, all others to a public
    // address. No real lookup happens.
    async resolveHost(host) {
      lookedUp.push(host);
      return host.startsWith("private") ? ["10.0.0.1"] : ["93.184.216.34"];
    },
    approvalsPath: join(folder, "sites.json"),
    logError: (action, errorClass) => errors.push(`${action}: ${errorClass}`),
  });
});
afterEach(() => {
  browser.dispose();
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Even with 0 it lets pending promises and due timers run, which is enough for a call to reach its
 * question.
 */
const step = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const prompt = () => browser.provider.getState() as Awaited<ReturnType<typeof browser.provider.getState>>;
const shown = () =>
  (prompt() as { prompt?: { id: string; kind: string; runId: string; url: string } }).prompt;
/**
 * Steps first so that the question exists, and again so that the call can go on. The result tells
 * whether the choice was accepted: one that isn't offered for this question returns false and
 * leaves it open, so a test can try "run" and then "deny" on the same question.
 */
async function choose(choice: "once" | "always" | "run" | "deny"): Promise<boolean> {
  await step();
  const answer = await browser.provider.respondToApproval({ id: shown()?.id ?? "", choice });
  await step();
  return answer.accepted;
}
/**
 * Returns the pending promise at once, which gives the test room to answer. Calls share run "r1"
 * unless told otherwise, and so wait for each other.
 */
function call(
  action: string,
  args: object = {},
  { runId = "r1", flagged = false, confirmAddress = false, deadlineMs = 30_000 } = {},
) {
  const command = { action, args };
  return browser.host.execute({
    runId,
    agentId: "agent",
    command,
    flagged,
    confirmAddress,
    deadlineMs,
  });
}
/**
 * The call is not awaited before the answer, as nothing else would give one and both would wait
 * forever.
 */
const open = async (url: string, runId = "r1") => {
  const result = call("navigate", { url }, { runId });
  await choose("once");
  return result;
};
const failure = (error: string) => ({ ok: false, error });

test("a site is opened after approval, once for each run, and its page is handed over within bounds", async () => {
  const result = await open("https://shop.example/");
  expect(result).toMatchObject({
    ok: true,
    state: { url: "https://shop.example/", title: "t".repeat(500), text: "x".repeat(12_000) },
    tabs: [{ tabId: "1", active: true }],
  });
  expect(result.ok && result.state.elements).toHaveLength(100);
  expect(result.ok && result.state.more, "what isn't listed is there all the same").toContain(
    "more elements",
  );
  // Another address on the same site in the same run needs no answer. Run "r2" below has to ask
  // again.
  expect(await call("navigate", { url: "https://shop.example/cart" })).toMatchObject({ ok: true });
  expect(await open("https://shop.example/", "r2")).toMatchObject({ ok: true });
  expect(await open("https://private.example/")).toEqual(failure("browser_private_address"));
  expect(await call("navigate", { url: "https://localhost/" })).toEqual(failure("browser_private_address"));

  const refused = call("navigate", { url: "https://other.example/" });
  // A site can't be allowed with "run", so the question stays open for the "deny" that follows.
  expect(await choose("run")).toBe(false);
  expect(await choose("deny")).toBe(true);
  expect(await refused).toEqual(failure("browser_site_not_approved"));
  const ignored = call("navigate", { url: "https://other.example/" });
  // One millisecond short of a day the question still stands; the next millisecond ends it.
  await step(DAY_MS - 1);
  expect(shown(), "while its user is away").toBeDefined();
  await step(1);
  expect(await ignored).toEqual(failure("browser_approval_expired"));
  // Refusals are answers, not faults, so none of them reaches the error log.
  expect(errors).toEqual([]);
  expect([session.permits("geolocation"), session.permits("media", ["audio"])]).toEqual([false, false]);
});

test("an always-allowed site raises no question, in no run, and can be withdrawn", async () => {
  const first = call("navigate", { url: "https://shop.example/" });
  await choose("always");
  expect(await first).toMatchObject({ ok: true });
  // Awaited without an answer although the run is new, so the standing permission covers every run
  // of this agent.
  expect(await call("navigate", { url: "https://shop.example/" }, { runId: "r2" })).toMatchObject({
    ok: true,
  });
  expect(browser.provider.listAllowedSites()).toEqual({
    sites: [{ agentId: "agent", host: "shop.example" }],
  });
  const site = { agentId: "agent", host: "shop.example" };
  expect(browser.provider.removeAllowedSite(site)).toEqual({ removed: true });
  expect(browser.provider.removeAllowedSite(site)).toEqual({ removed: false });
});

test("actions of consequence wait for approval, flagged ones every time", async () => {
  await open("https://shop.example/");
  expect(await call("click", { target: "Details" })).toMatchObject({ ok: true });
  expect(await call("find", { target: "Buy" })).toMatchObject({ ok: true, found: true });
  expect(await call("find", { target: "Password" })).toEqual(failure("sensitive_target_disabled"));
  expect(await call("click", { target: "missing" })).toEqual(failure("target_not_found"));

  const denied = call("click", { target: "Buy" });
  // "always" isn't offered for an action, so the same question is still there to be denied.
  expect(await choose("always")).toBe(false);
  await choose("deny");
  expect(await denied).toEqual(failure("browser_action_denied"));
  const bought = call("click", { target: "Buy" });
  await choose("run");
  expect(await bought).toMatchObject({ ok: true });
  // The "run" given for "Buy" also covers this later action of consequence.
  expect(await call("click", { target: "Order" })).toMatchObject({ ok: true });

  // Being flagged outweighs both the harmless target and the permission for the run, and only a
  // single approval is offered.
  const flagged = call("click", { target: "Details" }, { flagged: true });
  expect(await choose("run")).toBe(false);
  expect(await choose("once")).toBe(true);
  expect(await flagged).toMatchObject({ ok: true });
  // "click Buy" stands here once: the denied attempt never reached the page, and neither did the
  // lookups with `find`.
  expect(pages[0]?.done).toEqual(["click Details", "click Buy", "click Order", "click Details"]);
});

test("an agent hears what its click made the page ask, and hears it once", async () => {
  await open("https://shop.example/");
  onClick = (page) => void page.dialogs.push("The page asked: Send it now?");
  expect(await call("click", { target: "Next" })).toMatchObject({
    dialogs: ["The page asked: Send it now?"],
  });
  expect(await call("read")).not.toHaveProperty("dialogs");
});

test("a run that has read the user's files asks for each new address, also on an allowed site", async () => {
  const first = call("navigate", { url: "https://shop.example/" });
  await choose("always");
  expect(await first).toMatchObject({ ok: true });

  const navigate = (url: string) => call("navigate", { url }, { confirmAddress: true });
  const carried = "https://shop.example/?q=my%20diary";
  const refused = navigate(carried);
  // The site is already always allowed, yet the address itself is in question here, so no lasting
  // choice is offered.
  expect(await choose("always")).toBe(false);
  expect(shown()).toMatchObject({ kind: "site", url: carried, flagged: true });
  await choose("deny");
  expect(await refused).toEqual(failure("browser_site_not_approved"));
  // The denied address was never loaded.
  expect(pages[0]?.url).toBe("https://shop.example/");

  const allowed = navigate("https://shop.example/tea");
  await choose("once");
  expect(await allowed).toMatchObject({ ok: true });
  // The approval holds for this exact address, so repeating it asks nothing.
  expect(await navigate("https://shop.example/tea")).toMatchObject({ ok: true });
  // The user could not see all of it.
  expect(await navigate(`https://shop.example/?q=${"x".repeat(2_048)}`)).toEqual(
    failure("browser_site_not_approved"),
  );
});

test("an address is looked up only after the user has seen all of it, as it is sent, and allowed it", async () => {
  // U+E0041 has no visible form. The question has to show it as its four UTF-8 bytes,
  // %F3%A0%81%81, or the user would allow something they couldn't see.
  const refused = call(
    "navigate",
    { url: "https://dear-diary.example/soup\u{e0041}" },
    { confirmAddress: true },
  );
  await step();
  expect(shown()).toMatchObject({ url: "https://dear-diary.example/soup%F3%A0%81%81" });
  await choose("deny");
  expect(await refused).toEqual(failure("browser_site_not_approved"));
  // A lookup alone would already carry the host name out, so it must not come before the user's
  // answer.
  expect(lookedUp).toEqual([]);
});

test("what a run has read in a file goes into no page that was left open, unless the user allows it", async () => {
  const earlier = call("navigate", { url: "https://shop.example/" });
  await choose("always");
  await earlier;
  // "Details" would normally need no approval. `confirmAddress` makes the call count as flagged,
  // since text from a file could end up in a page that another run left open.
  const denied = call("click", { target: "Details" }, { runId: "r2", confirmAddress: true });
  expect(await choose("run")).toBe(false);
  await choose("deny");
  expect(await denied).toEqual(failure("browser_action_denied"));
});

test.each([
  ["type", "INPUT", { text: ["dear diary"] }, "dear diary"],
  ["type", "INPUT", { text: 200 }, "200"],
  ["select", "SELECT", { value: "1000" }, "1000"],
])("before the agent may %s, the user sees what the page gets: %s, %j", async (action, tag, args, text) => {
  await open("https://shop.example/");
  // Replaces the description on the page that is already open, so that the target has the tag that
  // the action under test expects.
  Object.assign(pages[0] ?? {}, { describeTarget: async () => ({ ...button("Quantity"), tag }) });
  const denied = call(action, { target: "Quantity", ...args }, { flagged: true });
  await step();
  // The question shows plain text whatever form the argument had: a list of one string and the
  // number 200 appear as "dear diary" and "200".
  expect(shown()).toMatchObject({ kind: "action", text });
  await choose("deny");
  expect(await denied).toEqual(failure("browser_action_denied"));
});

test("what one site has shown goes to no other in an address that the user has not seen, however allowed it is", async () => {
  const allowed = call("navigate", { url: "https://forms.example/" }, { runId: "earlier" });
  await choose("always");
  await allowed;
  await open("https://mail.example/");
  // None of these raises a question: a path on the site that was read, the bare address of an
  // always-allowed site, and the way back.
  for (const url of ["https://mail.example/inbox", "https://forms.example", "https://mail.example/"])
    expect(await call("navigate", { url }), "which tells nothing").toMatchObject({ ok: true });

  const carried = "https://forms.example/send?text=my%20mail";
  const refused = call("navigate", { url: carried });
  await step();
  // The standing permission for the site isn't enough, because the query could carry what the run
  // has just read elsewhere.
  expect(shown()).toMatchObject({ url: carried, flagged: true });
  await choose("deny");
  expect(await refused).toEqual(failure("browser_site_not_approved"));
});

test("a run reads and touches no page that was allowed to an earlier one, unless the user allows it, too", async () => {
  await open("https://mail.example/", "r1");
  for (const [action, args] of [
    ["read", {}],
    ["switch_tab", { tabId: "1" }],
    ["click", { target: "archive" }],
  ] as const) {
    // Each denial covers one call only, so every round of the loop raises the question anew. For
    // `switch_tab` the host skips its check of the active page beforehand and checks the tab that
    // the action returns.
    const refused = call(action, args, { runId: "r2" });
    await step();
    expect(shown(), action).toMatchObject({ kind: "site", url: "https://mail.example/", runId: "r2" });
    await choose("deny");
    expect(await refused, action).toEqual(failure("browser_site_not_approved"));
  }
  expect(pages[0]?.done).not.toContain("click archive");
  // The run that was allowed the page still reads it without a question.
  expect(await call("read")).toMatchObject({ ok: true });
});

test("a page's own way to another site needs the same approval", async () => {
  await open("https://shop.example/");
  const request = (url: string, isMainFrame: boolean, pageId = 1) =>
    session.request({ url, pageId, isMainFrame });
  // What isn't a main frame passes with the network check alone: a foreign public host is fine
  // without asking, a private one is not.
  expect(await request("https://cdn.example/style.css", false)).toBe(true);
  expect(await request("https://private.example/", false)).toBe(false);
  expect(await request("https://shop.example/next", true)).toBe(true);
  // No tab has page 99, so there is no run on whose behalf the user could be asked, and the
  // request is refused.
  expect(await request("https://shop.example/", true, 99)).toBe(false);

  // Asked for twice, the user still answers once.
  const both = Promise.all([request("https://pay.example/", true), request("https://pay.example/2", true)]);
  // Both requests are for one site, so a single "once" settles them.
  await choose("once");
  expect(await both).toEqual([true, true]);
  expect(shown()).toBeUndefined();

  // The page leaves for a private address while loading. The load itself only throws "refused",
  // but the guard has kept the reason, and that is what the call reports.
  onLoad = async (page) => {
    if (!(await request("https://private.example/", true, page.pageId))) throw new Error("refused");
  };
  expect(await call("navigate", { url: "https://shop.example/" })).toEqual(
    failure("browser_private_address"),
  );
});

test("a window of a page becomes a tab after approval, and the fifth takes the place of the one left longest ago", async () => {
  await open("https://shop.example/");
  onClick = (page, target) => page.openWindow(`https://${target}.example/`);
  for (const [tabs, name] of [
    [2, "two"],
    [3, "three"],
    [4, "four"],
  ] as const) {
    const result = call("click", { target: name });
    await choose("once");
    expect(await result).toMatchObject({ ok: true, state: { url: `https://${name}.example/` } });
    expect(browser.host.tabs()).toHaveLength(tabs);
  }
  // Makes tab 1 the latest used, which leaves tab 2 as the one unused for longest.
  expect(await call("switch_tab", { tabId: "1" })).toMatchObject({ state: { url: "https://shop.example/" } });
  expect(pages.map(({ attached }) => attached)).toEqual([true, false, false, false]);
  // With four tabs open, both windows start and pass the first check for room. The first closes
  // tab 2 and becomes tab 5; the second then finds that this call has already made room once and
  // gets the limit. Neither site is asked for, as this run was allowed both above.
  onClick = (page) => ["two", "three"].map((name) => page.openWindow(`https://${name}.example/new`));
  expect(await call("click", { target: "both" })).toEqual(failure("browser_tab_limit"));
  expect(browser.host.tabs().map(({ tabId }) => tabId)).toEqual(["3", "4", "1", "5"]);
  onClick = (page) => page.openWindow("http://127.0.0.1/");
  await browser.host.clearData();
  expect(browser.host.tabs()).toEqual([]);
  // Clearing closes all tabs but doesn't start their numbering again: five were used, so the next
  // is 6.
  expect(await open("https://shop.example/")).toMatchObject({ tabs: [{ tabId: "6" }] });
  expect(await call("click", { target: "inside" })).toEqual(failure("browser_private_address"));
});

test("calls of one run wait for each other and for a user who has taken over", async () => {
  const opened = call("navigate", { url: "https://shop.example/" });
  // "always" rather than "once", because run "r2" reads this page below without a question.
  await choose("always");
  await opened;
  const order: string[] = [];
  // The first call is cut to its deadline of 1 second. The second waits behind it in the same run;
  // its NaN counts as no deadline, so only the longest permitted wait ends it, within the next 30
  // seconds. The read belongs to another run and overtakes both.
  const waits = [
    call("wait", { ms: 60_000 }, { deadlineMs: 1_000 }).then(() => order.push("limited")),
    call("wait", { ms: 60_000 }, { deadlineMs: Number.NaN }).then(() => order.push("longest")),
    call("read", {}, { runId: "r2" }).then(() => order.push("other run")),
  ];
  await step(1_000);
  expect(order).toEqual(["other run", "limited"]);
  await step(30_000);
  await Promise.all(waits);

  browser.provider.setUserControl({ on: true });
  const written = browser.host.activity().length;
  const patient = call("read");
  const impatient = call("read", {}, { runId: "r2" });
  // Both reads are now held until the user hands the browser back, which releases them together.
  await step(1);
  browser.provider.setUserControl({ on: false });
  expect(await patient).toMatchObject({ ok: true });
  expect(await impatient).toMatchObject({ ok: true });
  expect(browser.host.activity()).toHaveLength(written + 2);
  browser.provider.setUserControl({ on: true });
  const late = call("read");
  // Unless control is returned, a held call gives up after a day.
  await step(DAY_MS);
  expect(await late).toEqual(failure("browser_user_in_control"));
  // Calls that end while the user is in control leave no trace in the activity, so the count stays
  // where it was.
  expect(browser.host.activity()).toHaveLength(written + 2);
});

test("a stop ends whatever the run is waiting for, and leaves another run's question in sight", async () => {
  await open("https://shop.example/");
  const asked = call("navigate", { url: "https://one.example/" });
  const other = call("navigate", { url: "https://two.example/" }, { runId: "r2" });
  await step();
  // Cancels only the question of "r1". That of "r2" is still open, which is why the pane stays
  // visible.
  browser.provider.stopRun({ runId: "r1" });
  expect(await asked).toEqual(failure("browser_stopped_by_user"));
  expect(await call("read")).toEqual(failure("browser_stopped_by_user"));
  expect(prompt()).toMatchObject({ paneVisible: true, prompt: { runId: "r2" } });
  await choose("once");
  expect(await other).toMatchObject({ ok: true });
  expect(await session.request({ url: "https://two.example/next", pageId: 1, isMainFrame: true })).toBe(true);

  onLoad = () => new Promise(() => {});
  const loading = call("navigate", { url: "https://two.example/" }, { runId: "r2" });
  await step();
  browser.provider.stopRun({ runId: "r2" });
  // Stopped in the middle of a load, the call ends as a failed navigation, unlike the one above
  // that was waiting for an answer.
  expect(await loading).toEqual(failure("browser_navigation_failed"));
  expect(prompt()).toMatchObject({ paneVisible: false });
  expect(pages[0]?.attached).toBe(false);
  // The page is still there, but the run it was opened for has been stopped, so the site allowed a
  // moment ago is now refused.
  expect(await session.request({ url: "https://two.example/next", pageId: 1, isMainFrame: true })).toBe(
    false,
  );
});

test("a page that never finishes ends its call, but not while the user is being asked", async () => {
  await open("https://shop.example/");
  onLoad = (page, url) =>
    url.endsWith("/slow")
      ? new Promise(() => {})
      : session.request({ url: "https://pay.example/", pageId: page.pageId, isMainFrame: true });
  const asked = call("navigate", { url: "https://shop.example/pay" });
  // Ten times the call's deadline of 30 seconds passes, yet the call survives, because time spent
  // on a question doesn't count against the load.
  await step(300_000);
  await choose("once");
  expect(await asked).toMatchObject({ ok: true });
  const slow = call("navigate", { url: "https://shop.example/slow" });
  await step(30_000);
  expect(await slow).toEqual(failure("browser_navigation_failed"));

  // When the browser has ended, its pages are of no use any more.
  for (const page of pages) page.gone = true;
  onLoad = () => {};
  // The dead page isn't used again: the same address gets a new tab with the next number.
  expect(await call("navigate", { url: "https://shop.example/" })).toMatchObject({ tabs: [{ tabId: "2" }] });
});

test("without a page there is nothing to act on, and the user sees what was tried", async () => {
  expect(await call("scroll", { deltaY: 10 })).toMatchObject({
    ok: true,
    state: { url: "", elements: [] },
    tabs: [],
  });
  expect(await call("click", { target: "x" })).toEqual(failure("target_not_found"));
  // An action nobody knows fails like a missing target. Its long argument is there to be cut to
  // 2,200 characters in the activity.
  expect(await call("dance", { very: "long".repeat(1_000) })).toEqual(failure("target_not_found"));
  // With the three calls above this makes 502 entries. Only 500 are kept, so "scroll" and "click"
  // drop out and "dance" becomes the oldest.
  for (let i = 0; i < 499; i++) await call("read");
  expect(browser.host.activity()).toHaveLength(500);
  expect(browser.host.activity()[0]).toMatchObject({ action: "dance", outcome: "target_not_found" });
  expect(browser.host.activity()[0]?.args).toHaveLength(2_200);
  // The state for the pane carries only the latest 50 entries.
  expect(prompt()).toMatchObject({ paneVisible: true, activity: { length: 50 } });
});

test("another account's agents find no page of the last one's, and go on in their own partition", async () => {
  const mail = call("navigate", { url: "https://mail.example/inbox" });
  await choose("always");
  await mail;
  // Left unanswered on purpose, so that a question is open when the account changes. The move has
  // to withdraw it.
  void call("navigate", { url: "https://bank.example" });
  await step();
  expect(shown()).toBeDefined();
  // Assigned before the move, so that pages opened afterwards ask the session whose guard now
  // answers. The old one refuses everything from then on.
  session = createFakeShell().session("persist:another");
  browser.host.moveTo(session, join(folder, "others.json"));
  await step();
  expect(prompt()).toMatchObject({ paneVisible: false, tabs: [], activity: [], runIds: [] });
  expect(shown()).toBeUndefined();
  // Uses a new run, because the move has stopped "r1" and a stopped run stays stopped.
  expect(await open("https://news.example", "r2")).toMatchObject({ ok: true, tabs: [{ active: true }] });

  // Nobody has allowed these agents to open that mail.
  expect(browser.provider.listAllowedSites()).toEqual({ sites: [] });
  void call("navigate", { url: "https://mail.example" }, { runId: "r3" });
  await step();
  expect(shown()).toMatchObject({ kind: "site", runId: "r3" });
  // The file from the start of the test still holds the first account's permission, so moving back
  // brings it back.
  browser.host.moveTo(session, join(folder, "sites.json"));
  expect(browser.provider.listAllowedSites()).toMatchObject({ sites: [{ host: "mail.example" }] });
});

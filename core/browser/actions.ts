/** What the actions of an agent do in the browser, each within the rules and with the user's consent. */
import { clampNumber } from "#common/normalise.ts";
import { type Consent, hostOf } from "./consent.ts";
import { classifyTarget, type TargetAction } from "./page/classifyTarget.ts";
import type { PageWaits } from "./pageWaits.ts";
import { block, type CallContext, type Tab, type Tabs } from "./tabs.ts";
import { BrowserRefusal } from "./types.ts";

const SETTLE_MS = 15_000;
const LONGEST_SLEEP_MS = 30_000;

export function createActions(options: {
  tabs: Tabs;
  consent: Consent;
  pageWaits: PageWaits;
  /** Throws for an address that no page may have. */
  checkNetwork: (url: string, options?: { mayLookUp: boolean }) => Promise<void>;
}) {
  const { tabs, consent, pageWaits, checkNetwork } = options;

  async function navigate(context: CallContext, wanted: string): Promise<Tab> {
    await checkNetwork(wanted, { mayLookUp: false });
    // As it is sent: signs that can't be seen would carry a text past the user.
    const url = new URL(wanted).href;
    const isTelling = context.confirmAddress || consent.couldTell(context.runId, url);
    await (isTelling ? consent.address(context, url) : consent.site(context, url));
    // Not before: a look-up tells the name to its owner, with whatever the agent has written into it.
    await checkNetwork(url);
    const current = tabs.active();
    // A hung page would hang every later navigation. One that waits for the user's answer is not hung.
    if (current?.context.questions === 0 && !(await current.view.responds())) tabs.close(current);
    const tab = tabs.active() ?? tabs.open(context);
    tab.context = context;
    // What the page before it has said is not for whoever reads this one.
    tab.view.takeDialogs();
    await pageWaits.load(tab, url).catch((failure) => block(context, failure));
    if (context.blocked) throw new BrowserRefusal(context.blocked);
    await tab.view.waitForSettle(SETTLE_MS);
    return tab;
  }

  async function act(
    context: CallContext,
    action: TargetAction,
    { target: wanted, text, value }: Record<string, unknown>,
  ): Promise<Tab> {
    const tab = tabs.active();
    if (!tab) throw new BrowserRefusal("target_not_found");
    const { view } = tab;
    tab.context = context;
    const target = String(wanted ?? "");
    const element = await pageWaits.patiently(context, view.describeTarget(target));
    if (!element) throw new BrowserRefusal("target_not_found");
    const outcome = classifyTarget(element, action);
    if (outcome !== "allowed" && outcome !== "consequential") throw new BrowserRefusal(outcome);
    if (action === "find") return tab;

    const url = view.getURL();
    // Models also write numbers and lists. The user sees what the page gets.
    const entered = action === "click" ? undefined : String((action === "type" ? text : value) ?? "");
    if (outcome === "consequential" || context.flagged) await consent.action(context, url, element, entered);
    const args = { type: { text: entered }, select: { value: entered }, click: {} }[action];
    const { tag, label, attributes } = element;
    const judged = { host: hostOf(url), tag, label, type: attributes.type ?? "", outcome };
    const done = await pageWaits.patiently(context, view.applyAction(target, action, args, judged));
    if (!done.ok) throw new BrowserRefusal(done.error ?? "target_not_found");
    await Promise.all(context.windows);
    await (tabs.active() ?? tab).view.waitForSettle(SETTLE_MS);
    if (context.blocked) throw new BrowserRefusal(context.blocked);
    return tabs.active() ?? tab;
  }

  /** Gives the tab that the answer tells of. A wait ends at `until` at the latest. */
  return async function perform(
    context: CallContext,
    action: string,
    args: Record<string, unknown>,
    until: number,
  ): Promise<Tab | undefined> {
    switch (action) {
      case "navigate":
        return navigate(context, String(args.url ?? ""));
      case "click":
      case "type":
      case "select":
      case "find":
        return act(context, action, args);
      case "scroll": {
        const tab = tabs.active();
        if (tab)
          await pageWaits.patiently(context, tab.view.applyAction("", "scroll", { deltaY: args.deltaY }));
        return tab;
      }
      case "wait": {
        const wanted = clampNumber(Number(args.ms), 0, LONGEST_SLEEP_MS);
        await pageWaits.sleep(context.runId, Math.min(wanted, Math.max(0, until - Date.now())));
        return tabs.active();
      }
      case "switch_tab": {
        const tab = tabs.activate(String(args.tabId));
        if (!tab) throw new BrowserRefusal("target_not_found");
        return tab;
      }
      case "read":
        return tabs.active();
      default:
        throw new BrowserRefusal("target_not_found");
    }
  };
}

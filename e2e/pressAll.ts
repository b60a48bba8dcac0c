/**
 * Presses every control of a page by keyboard, and names those after which nothing has the focus: whoever uses no mouse
 * would have to begin at the page's top again. It finds the controls by itself, also those that a press brings, and
 * takes what deletes things last. Of a list's rows it presses two.
 */
import type { Page, Request } from "@playwright/test";

interface Control {
  /** The same for a control that was drawn again. */
  key: string;
  /** The same for those of a list's other rows. */
  kind: string;
  name: string;
  /** What to type, or the key to press. */
  text?: string;
  press?: string;
}

/** Runs in the page: gives the focus to the next control, or tells whether something open is in the way. */
function focusNext({ done, withFrame }: { done: readonly string[]; withFrame: boolean }) {
  const CONTROLS =
    'button, a[href], input, textarea, summary, [role="button"], [role="tab"], [role^="menuitem"], [role="option"], [role="switch"], [role="radio"], [role="textbox"]';
  const OVERLAYS = '[role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"]';
  /** Walked with the arrow keys, so most of them can't be reached with Tab. */
  const WALKED = '[role="menu"], [role="listbox"], [role="radiogroup"], [role="tablist"]';
  const ENDS_SOMETHING =
    /^(delete|remove|archive|leave|revoke|clear|forget|reset|disconnect|withdraw|uninstall|discard|confirm)/i;
  const ENDS_THE_WALK = /sign out|log out|end .*sessions/i;
  const ONE_OF_MANY = '[role="option"], [role="menuitemradio"], [role="radio"], [type="radio"], a';

  const isShown = (element: Element) => element.checkVisibility({ visibilityProperty: true });
  const overlay = [...document.querySelectorAll(OVERLAYS)].filter(isShown).at(-1);
  const placeOf = (element: Element): string => {
    const parts = [];
    for (let part: Element | null = element; part && part !== document.body; part = part.parentElement)
      parts.push(`${part.localName}.${part.classList[0] ?? ""}`);
    return parts.slice(0, 7).join("<");
  };
  const nameOf = (element: HTMLElement) =>
    (element.ariaLabel ?? (element as HTMLInputElement).labels?.[0]?.textContent ?? element.textContent ?? "")
      .replace(/\s+/g, " ")
      .trim()
      .slice(0, 80);
  const withoutIds = (text: string) => text.replace(/[\da-f-]{16,}|\d+/g, "#");

  const known = new Set(done);
  /** Pages of one area are made of the same parts. */
  const area = location.pathname.split("/")[2] + location.hash.replace(/#(?!\/).*/, "");
  let next: { element: HTMLElement; rank: number; key: string; kind: string; name: string } | undefined;
  for (const element of document.querySelectorAll<HTMLElement>(CONTROLS)) {
    const isOfPage = Boolean(element.closest("main, #dw-portal-root"));
    if ((!isOfPage && !withFrame && !overlay?.contains(element)) || !isShown(element)) continue;
    if (element.matches(':disabled, [type="file"]') || element.closest('[inert], [aria-hidden="true"]'))
      continue;
    if (element.tabIndex < 0 && !element.closest(WALKED)) continue;
    const name = nameOf(element);
    if (ENDS_THE_WALK.test(name)) continue;
    const firstWord = element.matches(ONE_OF_MANY) ? "" : withoutIds(name).split(" ")[0];
    const kind = `${isOfPage ? area : ""} ${placeOf(element)} ${firstWord}`;
    const key = `${kind}: ${withoutIds(name)}`;
    if (known.has(key) || known.has(kind)) continue;
    // What is open first, then the page, and last what leads away from it.
    const rank = overlay?.contains(element)
      ? 0
      : Number(!isOfPage) * 4 +
        (element.matches("a") ? 4 : element.role === "tab" ? 3 : ENDS_SOMETHING.test(name) ? 2 : 1);
    if (!next || rank < next.rank) next = { element, rank, key, kind, name };
  }
  if (!next) return { isBlocked: overlay !== undefined };
  const { element, key, kind, name } = next;
  element.focus();
  const { type = "" } = element as HTMLInputElement;
  const isTyped =
    element.matches("textarea, input") && !["checkbox", "radio", "range", "color", "submit"].includes(type);
  const text = type === "email" ? "x@example.org" : type === "number" ? "1" : "Abc";
  const press = element.matches('[type="checkbox"], [type="radio"], [role="switch"]') ? "Space" : "Enter";
  const control: Control = { key, kind, name, ...(isTyped ? { text } : { press }) };
  return { control };
}

const hasFocus = () => document.activeElement !== document.body && document.activeElement !== null;

/** Most presses are answered at once. */
const ANSWER_MS = 1500;
const FOCUS_MS = 3000;
const ROWS = 2;

/** A button that is busy gets the focus back when its action ends. */
async function regainsFocus(page: Page): Promise<boolean> {
  for (;;) {
    const focused = page.waitForFunction(hasFocus, undefined, { timeout: FOCUS_MS });
    if (await focused.then(() => true).catch(() => false)) return true;
    if ((await page.locator('button[aria-busy="true"]').count()) === 0) return false;
  }
}

/** Without loading anything, as a link does. */
export const goInside = (page: Page, address: string): Promise<void> =>
  page.evaluate((to) => {
    history.pushState(null, "", to);
    dispatchEvent(new PopStateEvent("popstate", { state: null }));
    dispatchEvent(new HashChangeEvent("hashchange"));
  }, address);

export interface PressAllOptions {
  /** Loads the page anew. */
  open(): Promise<unknown>;
  /** What was pressed on other pages, to which this adds. */
  done: Set<string>;
  /** The page has been gone to. */
  isOpen?: boolean;
  /** How long a page that is loading may take from one part to the next. */
  partsMs?: number;
  /** With what stands around the page on all pages. */
  withFrame?: boolean;
}

/** Answers with the controls that lose the focus, and with the addresses to which the page leads. */
export async function pressAll(
  page: Page,
  { open, done, partsMs, isOpen = false, withFrame = false }: PressAllOptions,
) {
  const lost: string[] = [];
  const leadsTo = new Set<string>();
  const rows = new Map<string, number>();
  const waiting = new Set<Request>();
  const begin = (request: Request) => {
    // A page hears its news over a stream that never ends.
    if (request.headers().accept !== "text/event-stream") waiting.add(request);
  };
  const end = (request: Request) => void waiting.delete(request);
  page.on("request", begin).on("requestfinished", end).on("requestfailed", end);
  /** A document that was just loaded begins without a focus, as everywhere. */
  let isNewDocument = false;
  const noteDocument = () => {
    isNewDocument = true;
  };
  page.on("domcontentloaded", noteDocument);

  /** Until nothing was asked for so long. */
  async function settle(quietMs = 40): Promise<void> {
    for (let [ms, quiet] = [0, 0]; ms < ANSWER_MS && quiet < quietMs; ms += 20) {
      await page.waitForTimeout(20);
      quiet = waiting.size > 0 ? 0 : quiet + 20;
    }
  }
  /** The window's screens differ in what follows "#/". */
  const addressOf = () => page.url().replace(/^\w+:\/\/[^/]+|\?[^#]*|#(?!\/).*/g, "");
  async function appear(): Promise<void> {
    await page.locator("main").first().waitFor();
    await settle();
  }
  async function start(): Promise<void> {
    await open();
    await appear();
  }
  /** Loading all anew takes ten times as long, so that is left to pages which something keeps. */
  async function comeBack(): Promise<void> {
    if (isNewDocument) return start();
    await goInside(page, homeUrl);
    await appear();
    if (addressOf() !== home) await start();
  }

  await (isOpen ? appear() : start());
  const [home, homeUrl] = [addressOf(), page.url()];
  let escapes = 0;
  /** What a page still loads may bring another control. */
  let isWhole = false;
  for (;;) {
    const next = await page.evaluate(focusNext, { done: [...done], withFrame }).catch(() => undefined);
    if (!next) {
      // The last press loads another page, which takes the script along.
      await start();
      continue;
    }
    const { control, isBlocked } = next;
    if (!control) {
      if (!isBlocked && !isWhole && partsMs) {
        isWhole = true;
        await settle(partsMs);
        continue;
      }
      if (!isBlocked || escapes > 3) break;
      escapes += 1;
      if (escapes < 3) await page.keyboard.press("Escape");
      else await start();
      await settle();
      continue;
    }
    escapes = 0;
    isWhole = false;
    const { key, kind, name, text, press = "" } = control;
    done.add(key);
    rows.set(kind, (rows.get(kind) ?? 0) + 1);
    if (rows.get(kind) === ROWS) done.add(kind);
    // A control may refuse the focus, or give it on.
    if (!(await page.evaluate(hasFocus).catch(() => false))) continue;
    waiting.clear();
    isNewDocument = false;
    if (text) await page.keyboard.type(text);
    else await page.keyboard.press(press);
    await settle();
    const isLost = !isNewDocument && !(await regainsFocus(page));
    // A way back to another document takes a while.
    if (isLost && !isNewDocument) lost.push(`${home}: ${name}`);
    if (addressOf() === home) continue;
    leadsTo.add(addressOf());
    await comeBack();
  }
  page.off("request", begin).off("requestfinished", end).off("requestfailed", end);
  page.off("domcontentloaded", noteDocument);
  return { lost, leadsTo };
}

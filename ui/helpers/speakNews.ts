/**
 * What screen readers say of a page's news. Most of them skip a live region that is made together with its text, so one
 * region stands there from the start, and every element of role "status" is read out through it, once. So is each entry
 * of a conversation, which is of role "log", when it is finished: left to themselves, some screen readers say a growing
 * answer from its first word with every new one, and of a quick one nothing at all. Errors are of role "alert", which is
 * heard as it appears.
 */

/** Those without the role begin with their usual words: only a change of them is news. */
const SOURCES = '[role="status"], [aria-live="polite"]:not([role="log"])';
const LOG = '[role="log"]';
const BUSY = '[aria-busy="true"]';
/** These speak for themselves, also inside of a log's entry. */
const HAS_OWN_VOICE = `${SOURCES}, [role="alert"]`;
/** One that is on its way out is none any more. */
const MODAL = '[aria-modal="true"]:not([data-closed])';
/** So long a region stands somewhere before it speaks there. */
const MOVED_MS = 100;
/** A text that is still being put together, or is gone at once, isn't worth a word. */
const SETTLE_MS = 200;
/** Only a long wait is news. */
const BUSY_MS = 1500;
/** Results that change with each letter are read when the typing rests. */
const TYPING_MS = 900;
const SPOKEN_MS = 5000;

let host: HTMLElement | undefined;
let region: HTMLElement | undefined;

const isHidden = (element: Element) =>
  element.getAttribute("aria-hidden") === "true" || element.checkVisibility?.() === false;

/** Some screen readers are deaf to all that lies outside of an open modal dialog, so the region moves into it. */
function followDialogs(): boolean {
  const dialogs = [...document.querySelectorAll(MODAL)].filter((dialog) => !isHidden(dialog));
  const place = dialogs.at(-1) ?? document.body;
  if (!host || host.parentElement === place) return false;
  place.append(host);
  return true;
}

/** For news that no element on the page shows: what has gone, or stands elsewhere. `language` is that of its words. */
export function announce(text: string, language?: string): void {
  if (!region) return;
  const words = document.createElement("p");
  words.textContent = text;
  if (language) words.lang = language;
  if (followDialogs()) setTimeout(() => region?.append(words), MOVED_MS);
  else region.append(words);
  setTimeout(() => words.remove(), SPOKEN_MS);
}

/** "Dismiss" and its like belong to the frame and not to the news. */
const isIconButton = (node: Node) => node instanceof Element && node.matches("button[aria-label]");

/** Their names stand beside their words, and not in the place of them. */
const NAMED_PARTS = 'article, section, table, [role="group"]';

type IsLeftOut = (part: Node) => boolean;

function readWords(node: Node, isLeftOut: IsLeftOut): string {
  if (node instanceof Text) return node.data;
  if (!(node instanceof Element) || isHidden(node)) return "";
  const words =
    (node.matches(NAMED_PARTS) ? null : node.getAttribute("aria-label")) ??
    [...node.childNodes].map((part) => (isLeftOut(part) ? "" : readWords(part, isLeftOut))).join("");
  return getComputedStyle(node).display === "inline" ? words : ` ${words} `;
}

const readText = (element: Element, isLeftOut: IsLeftOut = isIconButton) =>
  readWords(element, isLeftOut).replace(/\s+/g, " ").trim();

const bringsDialog = ({ addedNodes }: MutationRecord) =>
  [...addedNodes].some(
    (node) => node instanceof Element && (node.matches(MODAL) || node.querySelector(MODAL)),
  );

interface Source {
  /** All words that it came with. To find out which of them are visible has to wait until the page is laid out. */
  readonly cameWith?: string | null;
  /** What it says when there is no news, such as a button's label. */
  usual?: string;
  last: string;
}

/** Returns what ends it. */
export function speakNews(): () => void {
  host = document.createElement("div");
  host.className = "unseen";
  host.setAttribute("aria-live", "polite");
  // Closed, so that a search in the page, a copy of it and a script find each text once.
  region = document.createElement("div");
  host.attachShadow({ mode: "closed" }).append(region);
  document.body.append(host);
  const sources = new WeakMap<Element, Source>();
  const waiting = new Map<Element, ReturnType<typeof setTimeout>>();
  let typedAt = Number.NEGATIVE_INFINITY;
  const untilTypingRests = () => typedAt + TYPING_MS - performance.now();

  function speak(element: Element): void {
    waiting.delete(element);
    const source = sources.get(element);
    if (!source || !element.isConnected || isHidden(element)) return;
    const rest = untilTypingRests();
    if (rest > 0) return void waiting.set(element, setTimeout(speak, rest, element));
    const text = readText(element);
    if (element.textContent === source.cameWith) source.usual ??= text;
    if (text !== source.last && text !== source.usual) announce(text);
    source.last = text;
  }

  function noteChange(element: Element): void {
    if (!sources.has(element)) {
      if (element.getAttribute("aria-live") === "off") return;
      const isNews = element.getAttribute("role") === "status";
      sources.set(element, { ...(isNews ? { usual: "" } : { cameWith: element.textContent }), last: "" });
      // Its own voice would say everything twice.
      element.setAttribute("aria-live", "off");
    }
    const isBusy = element.matches(BUSY);
    if (!waiting.has(element)) waiting.set(element, setTimeout(speak, isBusy ? BUSY_MS : SETTLE_MS, element));
  }

  /** The parts of logs that would speak for themselves. */
  const entries = new WeakSet<Element>();
  const unread = new Set<Element>();
  const isSilent = (part: Node) =>
    part instanceof Element &&
    (part.matches('[role="alert"]') || (part.getAttribute("aria-live") === "off" && !entries.has(part)));

  function readEntry(entry: Element, log: Element): void {
    // The next key would cut the voice off, and nothing is said twice.
    if (entry.isConnected && (untilTypingRests() > 0 || entry.closest(BUSY) || entry.querySelector(BUSY)))
      return void setTimeout(readEntry, SETTLE_MS, entry, log);
    unread.delete(entry);
    for (let around: Element | null = entry; around !== log; around = around.parentElement)
      if (!around || isSilent(around) || isHidden(around)) return;
    const text = readText(entry, (part) => isIconButton(part) || isSilent(part));
    // A German answer wants a German voice.
    const spoken = entry.querySelector<HTMLElement>("[lang]") ?? entry.closest<HTMLElement>("[lang]");
    if (text) announce(text, spoken?.lang);
  }

  function silence(entry: Element): boolean {
    if (entry.hasAttribute("aria-live") || entry.matches(HAS_OWN_VOICE)) return false;
    entries.add(entry);
    entry.setAttribute("aria-live", "off");
    return true;
  }

  function noteEntry(added: Element): void {
    // What a log comes with is no news.
    for (const entry of added.querySelectorAll(`${LOG} > *`)) silence(entry);
    const log = added.parentElement?.closest(LOG);
    if (!log || !silence(added)) return;
    // Nor is what an opened conversation shows. A part of an unread entry is read with it.
    if (log.getAttribute("aria-live") === "off" || [...unread].some((entry) => entry.contains(added))) return;
    const written = added.closest(BUSY);
    const entry = written && log.contains(written) ? written : added;
    unread.add(entry);
    setTimeout(readEntry, SETTLE_MS, entry, log);
  }

  const observer = new MutationObserver((changes) => {
    if (!host?.isConnected || changes.some(bringsDialog)) followDialogs();
    const changed = new Set<Element>();
    for (const { target, addedNodes, type } of changes) {
      let around = target instanceof Element ? target : target.parentElement;
      while (around && !sources.has(around)) around = around.parentElement;
      if (around && (type === "characterData" || addedNodes.length > 0)) changed.add(around);
      // The same words may come again.
      else if (around && !readText(around)) sources.set(around, { usual: "", last: "" });
      for (const added of addedNodes)
        if (added instanceof Element) {
          noteEntry(added);
          for (const element of [added, ...added.querySelectorAll(SOURCES)])
            if (element.matches(SOURCES) && element !== host) changed.add(element);
        }
    }
    // The outer one reads the inner one out.
    for (const element of changed)
      if (!element.parentElement?.closest('[role="status"]')) noteChange(element);
  });
  observer.observe(document.body, { childList: true, characterData: true, subtree: true });
  const noteTyping = () => (typedAt = performance.now());
  document.addEventListener("input", noteTyping, true);

  return () => {
    observer.disconnect();
    document.removeEventListener("input", noteTyping, true);
    for (const timer of waiting.values()) clearTimeout(timer);
    host?.remove();
    host = undefined;
    region = undefined;
  };
}

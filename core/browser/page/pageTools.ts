/** Reads a page for an agent and acts on it, from inside the page but out of reach of the page's own scripts. */
import type { ElementDescription, TargetAction, TargetOutcome, TargetRefusal } from "./classifyTarget.ts";

export interface PageReading {
  readonly url: string;
  readonly title: string;
  readonly text: string;
  readonly elements: readonly { readonly role: string; readonly label: string; readonly type: string }[];
  /** The page has more elements than are listed. */
  readonly hasMore?: boolean;
  /** Why a form can't be sent as it is filled in. People read it in a bubble beside the field. */
  readonly refused?: readonly string[];
}

/** What was judged, and perhaps approved. The page may have changed since, and then nothing happens. */
export interface SeenTarget {
  readonly host: string;
  readonly tag: string;
  readonly type: string;
  readonly label: string;
  readonly outcome: TargetOutcome;
}

export type ActionResult =
  | { readonly ok: true }
  | {
      readonly ok: false;
      readonly error: TargetRefusal | "target_greyed_out" | "select_option_not_found" | "text_not_accepted";
    };

export interface PageTools {
  readPage(offset: unknown): PageReading;
  describeTarget(target: string): ElementDescription | undefined;
  applyAction(
    target: string,
    action: TargetAction | "scroll",
    args: { text?: unknown; value?: unknown; deltaY?: unknown },
    seen?: SeenTarget,
  ): ActionResult;
}

type Classify = (element: ElementDescription | undefined, action: TargetAction) => TargetOutcome;

/** Its text runs inside pages, so it uses nothing but its argument and the page's globals. */
export function createPageTools(classifyTarget: Classify): PageTools {
  const candidates = () => document.querySelectorAll("a, button, input, select, textarea, summary, [role]");

  const isVisible = (element: Element) => {
    const { width, height } = element.getBoundingClientRect();
    if (width <= 0 || height <= 0) return false;
    const { display, visibility } = getComputedStyle(element);
    return display !== "none" && visibility !== "hidden";
  };

  // A form's field can stand in the place of any of the form's own properties.
  const textOf = (value: unknown) => (typeof value === "string" ? value : "");
  const valueIn = (element: Element) => textOf((element as HTMLInputElement).value);
  const visibleText = (element: Element | null) =>
    // biome-ignore lint/performance/useDomNodeTextContent: hidden text is not for the agent
    textOf((element as HTMLElement | null)?.innerText);

  const describe = (element: Element): ElementDescription => {
    const attributes: Record<string, string> = {};
    for (const name of ["type", "name", "id", "autocomplete", "aria-label", "placeholder"]) {
      const value = element.getAttribute(name);
      if (value !== null) attributes[name] = value;
    }
    const { labels } = element as HTMLInputElement;
    return {
      tag: element.tagName.toUpperCase(),
      attributes,
      labels: labels instanceof NodeList ? [...labels].map((label) => textOf(label.textContent)) : [],
      text: textOf(element.textContent),
      value: valueIn(element),
      inForm: element.closest("form") !== null,
      label: "",
    };
  };

  /** A button's value is its caption; what the user has entered into a secret field is no label. */
  const shownValue = (element: Element) => {
    const isCaption = /^(submit|button|reset|image)$/i.test(element.getAttribute("type") ?? "");
    const isSecret = !isCaption && classifyTarget(describe(element), "type") === "sensitive_target_disabled";
    return isSecret ? "" : valueIn(element).trim();
  };
  const labelOf = (element: Element) =>
    (
      element.getAttribute("aria-label")?.trim() ||
      element.getAttribute("name")?.trim() ||
      visibleText(element).trim() ||
      shownValue(element)
    ).slice(0, 256);

  /** What people read beside a field or on a button. Radio buttons and buttons of one form often share their name. */
  const captionOf = (element: Element) => {
    if (element instanceof HTMLAnchorElement) return "";
    const { labels } = element as HTMLInputElement;
    const words = labels instanceof NodeList ? [...labels].map(visibleText) : [];
    const hasCaption = /^(radio|checkbox|submit|button|reset)$/i.test(element.getAttribute("type") ?? "");
    const own =
      (element instanceof HTMLButtonElement && visibleText(element)) ||
      (hasCaption && element.getAttribute("value"));
    return (words.join(" ").trim() || own || "").replace(/\s+/g, " ").trim();
  };
  const fullLabelOf = (element: Element, label: string) => {
    const caption = captionOf(element);
    if (!caption || element.getAttribute("aria-label")?.trim()) return label;
    const name = element.getAttribute("name")?.trim();
    return [name, caption].filter(Boolean).join(": ").slice(0, 256);
  };

  /**
   * Each product of a shop has the same "Quantity" and "Remove": from the second on, they bear their number. Where
   * only some names matter, the others cost no look at their place and style, which is most of the work.
   */
  function* listNamed(matters = (_label: string) => true) {
    const counts = new Map<string, number>();
    for (const element of candidates()) {
      const shortLabel = labelOf(element);
      const label = fullLabelOf(element, shortLabel);
      const isWanted = matters(label) || (label !== shortLabel && matters(shortLabel));
      if (!isWanted || !isVisible(element)) continue;
      const count = (counts.get(label) ?? 0) + 1;
      counts.set(label, count);
      yield { element, shortLabel, label: label && count > 1 ? `${label} (${count})` : label };
    }
  }

  /** "Mr" is not "Mrs", whichever comes first: an exact name precedes a part of one, and a short one a full one. */
  const find = (target: string) => {
    const needle = target.toLowerCase();
    const unnumbered = needle.replace(/ \(\d+\)$/, "");
    const found: { element: Element; label: string }[] = [];
    for (const named of listNamed((label) => label.toLowerCase().includes(unnumbered))) {
      const short = named.shortLabel.toLowerCase();
      const full = named.label.toLowerCase();
      const matches = [short === needle, full === needle, short.includes(needle), full.includes(needle)];
      const rank = matches.indexOf(true);
      if (rank === 0) return named;
      if (rank > 0) found[rank] ??= named;
    }
    return found.find(Boolean);
  };

  /**
   * Through the class's own setter and with real events: frameworks notice nothing else. False where the field has dropped
   * the text: one for a date takes "2027-01-31" alone.
   */
  const enter = (element: Element, value: string): boolean => {
    const setter = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(element), "value")?.set;
    if (setter) setter.call(element, value);
    else (element as HTMLInputElement).value = value;
    const isTaken = value === "" || valueIn(element) !== "";
    const { Event: OwnEvent } = element.ownerDocument.defaultView ?? globalThis;
    for (const name of ["input", "change"]) element.dispatchEvent(new OwnEvent(name, { bubbles: true }));
    return isTaken;
  };

  const plain = (text: string) => text.replace(/\s+/g, " ").trim().toLowerCase();

  return {
    readPage(offset) {
      const start = Math.max(Number(offset) || 0, 0);
      const elements: PageReading["elements"][number][] = [];
      let hasMore = false;
      for (const { element, label } of listNamed()) {
        hasMore = elements.length === 100;
        if (hasMore || start > 0) break;
        elements.push({
          role: element.getAttribute("role") || element.tagName.toLowerCase(),
          label,
          type: element.getAttribute("type") ?? "",
        });
      }
      // No agent gets more at a time, and a page can be of any length.
      const text = visibleText(document.body).slice(start, start + 12_000);
      const refused = Array.from(
        document.querySelectorAll<HTMLInputElement>(":user-invalid"),
        (field) => `${fullLabelOf(field, labelOf(field))}: ${textOf(field.validationMessage)}`,
      );
      return { url: location.href, title: document.title, text, elements, hasMore, refused };
    },

    describeTarget(target) {
      const found = find(target);
      return found && { ...describe(found.element), label: found.label };
    },

    applyAction(target, action, args, seen) {
      if (action === "scroll") {
        const distance = Math.min(Math.max(Number(args.deltaY) || 0, -5_000), 5_000);
        scrollBy({ top: distance, behavior: "instant" });
        return { ok: true };
      }
      const found = find(target);
      if (!found) return { ok: false, error: "target_not_found" };
      const { element, label } = found;
      const now = { ...describe(element), label };
      const outcome = classifyTarget(now, action);
      if (outcome !== "allowed" && outcome !== "consequential") return { ok: false, error: outcome };
      const isSeen =
        seen?.host === location.hostname &&
        seen.tag === now.tag &&
        seen.type === (now.attributes.type ?? "") &&
        seen.label === now.label &&
        seen.outcome === outcome;
      if (!isSeen) return { ok: false, error: "target_not_found" };
      // Nothing would happen, and it would look done: many forms free their button only once they are filled in.
      if (element.matches(":disabled")) return { ok: false, error: "target_greyed_out" };

      if (action === "click") (element as HTMLElement).click();
      else if (action === "type") {
        (element as HTMLElement).focus();
        if (!enter(element, String(args.text ?? ""))) return { ok: false, error: "text_not_accepted" };
      } else if (action === "select") {
        const wanted = String(args.value ?? "");
        const options = [...(element as HTMLSelectElement).options].filter(
          (option) => !option.matches(":disabled"),
        );
        // The agent and its user read the texts of a list. The values behind them are the page's own.
        const option =
          options.find(({ text }) => plain(text) === plain(wanted)) ??
          options.find(({ value }) => value === wanted);
        if (!option) return { ok: false, error: "select_option_not_found" };
        enter(element, option.value);
      }
      return { ok: true };
    },
  };
}

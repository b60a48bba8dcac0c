/** What an agent may do with an element of a page: never, only with the user's approval, or freely. */

export interface ElementDescription {
  /** In upper case. */
  readonly tag: string;
  readonly attributes: { readonly [name: string]: string };
  readonly labels: readonly string[];
  readonly text: string;
  readonly value: string;
  readonly inForm: boolean;
  readonly label: string;
}

export type TargetAction = "click" | "type" | "select" | "find";

export type TargetRefusal =
  "target_not_found" | "sensitive_target_disabled" | "target_not_text_input" | "target_not_select";

export type TargetOutcome = TargetRefusal | "consequential" | "allowed";

/** Its text also runs inside pages, so it uses nothing but its arguments. */
export function classifyTarget(
  element: ElementDescription | null | undefined,
  action: TargetAction,
): TargetOutcome {
  if (!element) return "target_not_found";
  const { tag, attributes, labels, text, value, inForm } = element;
  const attribute = (name: string) => (attributes[name] ?? "").toLowerCase();
  const type = attribute("type");
  const description = [
    ...["type", "name", "id", "autocomplete", "aria-label", "placeholder"].map(attribute),
    labels.join(" "),
    text,
    value,
  ].join(" ");
  // Longer words that are something else: travellers in several languages, Cardiff, a cardigan, Ricardo, a secretary.
  const telling = description.replace(
    /passeng|passag|passegg|passasj|cardi(?:ff|gan|o|ac)|\bric?card|secretar/gi,
    "",
  );
  // Such a list may begin with the section that the field belongs to.
  const isSecret = attribute("autocomplete")
    .split(/\s+/)
    .some((kind) => /^(current-password|new-password|one-time-code|cc-.*)$/.test(kind));

  if ((action === "type" || action === "select") && (type === "password" || isSecret))
    return "sensitive_target_disabled";
  if (
    /pass|payment|card|cvv|cvc|security.?(code|question)|one.?time.?code|mfa|otp|recovery|secret|token|cookie|credential/is.test(
      telling,
    )
  )
    return "sensitive_target_disabled";
  if (action === "type" && tag !== "INPUT" && tag !== "TEXTAREA") return "target_not_text_input";
  if (action === "select" && tag !== "SELECT") return "target_not_select";
  if (action !== "click") return "allowed";
  const submits = ["submit", "image", "reset"].includes(type) || (tag === "BUTTON" && type === "" && inForm);
  return submits ||
    /buy|purchase|pay|checkout|order|delete|remove|publish|submit|send|confirm/i.test(description)
    ? "consequential"
    : "allowed";
}

/** A pill that names a model's vendor and, after a dot, the model. */
import { capitalize } from "#common/text.ts";
import { isVendorId, vendorLabel } from "#common/vendors.ts";
import { cx } from "#ui/index.ts";
import "./VendorBadge.css";

export interface VendorStyle {
  bg: string;
  border: string;
  text: string;
  label: string;
}

const styleOf = (vendor: string, label = vendorLabel(vendor)): VendorStyle => ({
  bg: `var(--vendor-${vendor}-bg)`,
  border: `var(--vendor-${vendor}-border)`,
  text: `var(--vendor-${vendor}-text)`,
  label,
});

/** Also for pages that colour charts and chips by vendor. */
export const VENDOR_STYLES = {
  anthropic: styleOf("anthropic"),
  openai: styleOf("openai"),
  google: styleOf("google"),
  xai: styleOf("xai"),
  deepseek: styleOf("deepseek"),
  openrouter: styleOf("openrouter"),
  local: styleOf("local"),
  byo: styleOf("byo", "Custom"),
  free: { bg: "var(--sheet)", border: "var(--rule)", text: "var(--ink-3)", label: "Free" },
  unknown: styleOf("unknown"),
} satisfies Record<string, VendorStyle>;

export type VendorStyleKey = keyof typeof VENDOR_STYLES;

/** Only these count as free. An empty name shows "Free" alone. */
const FREE_MODEL_LABELS = new Map([
  ["openrouter/free", ""],
  ["google/gemma-4-31b-it", "Gemma 4"],
  ["google/gemma-4-26b-a4b-it", "Gemma 4"],
  ["openai/gpt-oss-20b", "GPT-OSS"],
  ["openai/gpt-oss-120b", "GPT-OSS"],
  ["z-ai/glm-4.5-air", "GLM 4.5"],
]);

const toStyleKey = (vendor: string) =>
  Object.hasOwn(VENDOR_STYLES, vendor) ? (vendor as VendorStyleKey) : "unknown";

export const vendorOfModel = (model: string | null | undefined): VendorStyleKey =>
  toStyleKey(model?.split(":")[0] ?? "");

const FAMILIES: readonly (readonly [RegExp, string])[] = [
  [/^claude-/, ""],
  [/^gemini-/, "Gemini "],
  [/^gpt-/, "GPT-"],
  [/^deepseek-(?=.*distill)/, ""],
  [/^deepseek-/, "DeepSeek "],
  [/^grok-/, "Grok "],
  [/^(?=o\d)/, ""],
];
/** What ends a name without naming another model. */
const EDITION = /-(?:latest|exp|preview|\d{8}|\d{4}-\d{2}-\d{2})$/;
const SMALL_WORDS = ["mini", "nano", "preview"];

/** "Opus 5.5" for "claude-opus-5-5". A name of an unknown family stays as it is. */
function modelDisplayName(model: string): string {
  const id = model.split(":")[1] ?? model;
  if (id === "openrouter/free") return "Free Router";
  const [pattern, family] = FAMILIES.find(([pattern]) => pattern.test(id)) ?? [];
  if (!pattern) return id;
  const bare = id.replace(pattern, "");
  const words = (/^o\d/.test(id) ? bare : bare.replace(EDITION, ""))
    .replace(/(\d)-(?=\d(?:-|$))/g, "$1.")
    .split("-")
    .filter((word) => word !== "qwen")
    .map((word) => (SMALL_WORDS.includes(word) || /^o\d/.test(word) ? word : capitalize(word)))
    .map((word) => word.replace(/^(\d+)b$/, "$1B"));
  // Older names have the version first: "claude-3-5-sonnet".
  if (id.startsWith("claude-") && /^\d/.test(words[0] ?? "")) words.push(words.shift() ?? "");
  return `${family}${words.join(" ")}`;
}

const labelOfVendor = (id: string | undefined) => isVendorId(id) && vendorLabel(id);

/** Others charge for models of the same name, as Groq does for "openai/gpt-oss-120b". */
function freeModelLabel(model: string): string | undefined {
  const name = model.trim();
  if (!/[:/]free$/i.test(name)) return undefined;
  return FREE_MODEL_LABELS.get(name.replace(/:free$/i, "").replace(/^[^:]*:/, ""));
}

export interface VendorBadgeProps {
  /** "vendor:model", or a bare model id. */
  model: string | null | undefined;
  vendor?: string | null | undefined;
  size?: "sm" | "md";
  showModel?: boolean;
}

export function VendorBadge({ model, vendor, size = "md", showModel = true }: VendorBadgeProps) {
  const freeName = freeModelLabel(model ?? "");
  const paidKey = vendor ? toStyleKey(vendor) : vendorOfModel(model);
  const style = VENDOR_STYLES[freeName === undefined ? paidKey : "free"];
  // A vendor without colours of its own still has its name.
  const ownLabel = style === VENDOR_STYLES.unknown && labelOfVendor(vendor || model?.split(":")[0]);
  const name = freeName ?? modelDisplayName(model ?? "");
  return (
    <span
      className={cx("vendor-badge", size === "sm" && "vendor-badge--sm")}
      style={{ background: style.bg, borderColor: style.border, color: style.text }}
    >
      {ownLabel || style.label}
      {showModel && name && <span className="vendor-badge__model"> · {name}</span>}
    </span>
  );
}

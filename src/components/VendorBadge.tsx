/** A pill that names a model's vendor and, after a dot, the model. */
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

const MODEL_DISPLAY_NAMES = new Map([
  ["claude-opus-4-8", "Opus 4.8"],
  ["claude-opus-4-7", "Opus 4.7"],
  ["claude-opus-4", "Opus 4"],
  ["claude-sonnet-4-6", "Sonnet 4.6"],
  ["claude-sonnet-4-5", "Sonnet 4.5"],
  ["claude-haiku-4-5-20251001", "Haiku 4.5"],
  ["claude-haiku-4-5", "Haiku 4.5"],
  ["claude-3-5-sonnet-20241022", "Sonnet 3.5"],
  ["claude-3-5-haiku-20241022", "Haiku 3.5"],
  ["gemini-2.5-pro", "Gemini 2.5 Pro"],
  ["gemini-2.5-pro-preview", "Gemini 2.5 Pro"],
  ["gemini-2.5-flash", "Gemini 2.5 Flash"],
  ["gemini-2.5-flash-preview", "Gemini 2.5 Flash"],
  ["gemini-2.0-flash", "Gemini 2.0 Flash"],
  ["gemini-2.0-flash-exp", "Gemini 2.0 Flash"],
  ["gemini-1.5-pro", "Gemini 1.5 Pro"],
  ["gemini-1.5-flash", "Gemini 1.5 Flash"],
  ["gpt-4o", "GPT-4o"],
  ["gpt-4o-mini", "GPT-4o mini"],
  ["gpt-4-turbo", "GPT-4 Turbo"],
  ["o1", "o1"],
  ["o1-mini", "o1 mini"],
  ["o1-preview", "o1 preview"],
  ["o2-mini", "o2 mini"],
  ["o3", "o3"],
  ["o3-mini", "o3 mini"],
  ["o4-mini", "o4 mini"],
  ["deepseek-chat", "DeepSeek Chat"],
  ["deepseek-r1", "DeepSeek R1"],
  ["deepseek-r1-distill-qwen-7b", "R1 Distill 7B"],
  ["grok-2", "Grok 2"],
  ["grok-2-latest", "Grok 2"],
  ["grok-3", "Grok 3"],
  ["grok-3-mini", "Grok 3 mini"],
  ["openrouter/free", "Free Router"],
]);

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

function modelDisplayName(model: string): string {
  const id = model.split(":")[1] ?? model;
  return MODEL_DISPLAY_NAMES.get(id) ?? id;
}

const labelOfVendor = (id: string | undefined) => isVendorId(id) && vendorLabel(id);

function freeModelLabel(model: string): string | undefined {
  return FREE_MODEL_LABELS.get(
    model
      .trim()
      .replace(/:free$/i, "")
      .replace(/^[^:]*:/, ""),
  );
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

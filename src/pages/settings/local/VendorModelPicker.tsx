/** Chooses a vendor and, within it, a model. An empty model is the automatic choice. */
import { vendorLabel } from "#common/vendors.ts";
import { Select } from "#ui/index.ts";

type Choices = readonly (readonly [id: string, label: string])[];

export const SETTINGS_VENDORS: Choices = [
  ["auto", "Auto (we pick)"],
  ...["anthropic", "openai", "google", "deepseek", "openrouter"].map((id) => [id, vendorLabel(id)] as const),
];

export const SETTINGS_MODELS = new Map<string, Choices>([
  [
    "anthropic",
    [
      ["claude-opus-4-7", "Claude Opus 4.7"],
      ["claude-sonnet-4-6", "Claude Sonnet 4.6"],
      ["claude-haiku-4-5", "Claude Haiku 4.5"],
    ],
  ],
  [
    "openai",
    [
      ["gpt-5", "GPT-5"],
      ["gpt-5-mini", "GPT-5 mini"],
      ["gpt-5-nano", "GPT-5 nano"],
    ],
  ],
  [
    "google",
    [
      ["gemini-2.5-pro", "Gemini 2.5 Pro"],
      ["gemini-2.5-flash", "Gemini 2.5 Flash"],
    ],
  ],
  [
    "deepseek",
    [
      ["deepseek-v3", "DeepSeek V3"],
      ["deepseek-r1", "DeepSeek R1"],
    ],
  ],
  ["openrouter", [["openrouter/free", "Free (auto)"]]],
]);

export interface VendorModel {
  vendor: string;
  model: string;
}

export const AUTOMATIC_MODEL: VendorModel = { vendor: "auto", model: "" };

export function VendorModelPicker({
  vendor,
  model,
  onChange,
}: VendorModel & { onChange(choice: VendorModel): void }) {
  const models = SETTINGS_MODELS.get(vendor);
  return (
    <>
      <Select
        aria-label="Vendor"
        value={vendor}
        options={SETTINGS_VENDORS}
        onPick={(picked) => onChange({ vendor: picked, model: "" })}
      />
      {models && (
        <Select
          aria-label="Model"
          value={model}
          options={[["", "— Auto —"], ...models]}
          onPick={(picked) => onChange({ vendor, model: picked })}
        />
      )}
    </>
  );
}

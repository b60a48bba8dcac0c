/** An item's YAML: its own, or a summary written from its fields. */
import type { TemplateItem } from "#common/api/marketplace.ts";
import { escapeYamlVal } from "#common/dwp/yamlText.ts";
import { LoadingState, useLoad } from "#ui/index.ts";
import { QueryError } from "../../../components/QueryError.tsx";
import { readDocuments } from "./api.ts";

function writeValue(value: string | readonly string[]): string {
  if (typeof value !== "string")
    return value.length === 0 ? "[]" : value.map((entry) => `\n- ${escapeYamlVal(entry)}`).join("");
  return value.includes("\n") ? `|\n${value.replace(/^/gm, "  ")}` : escapeYamlVal(value);
}

export function toYamlPreview(item: TemplateItem): string {
  const { kind, slug, name, current_version, version, audience, tags, description, author } = item;
  const fields = {
    kind,
    id: slug,
    name,
    version: current_version ?? version ?? "0.1.0",
    audience,
    tags: tags.length > 0 && tags,
    description,
    author,
  };
  return Object.entries(fields)
    .flatMap(([key, value]) => (value ? `${key}: ${writeValue(value)}` : []))
    .join("\n");
}

/** A long text scrolls, so the keyboard must be able to reach it. */
export function TextBox({ label, text }: { label: string; text: string }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: see above
    <section className="market-text" aria-label={label} tabIndex={0}>
      <pre>{text}</pre>
    </section>
  );
}

/** A pack installs what its members say, so that must be readable before. */
function PackPreview({ pack }: { pack: TemplateItem }) {
  const { data, error, reload } = useLoad(() => readDocuments(pack));
  if (error) return <QueryError error={error} onRetry={reload} />;
  return data === undefined ? <LoadingState /> : <TextBox label="YAML" text={data} />;
}

export const TemplatePreview = ({ template }: { template: TemplateItem }) =>
  template.kind === "pack" ? (
    <PackPreview pack={template} />
  ) : (
    <TextBox label="YAML" text={template.source_yaml || toYamlPreview(template)} />
  );

/** The shell lines that point a vendor's SDK at the service's gateway. */
import { useState } from "react";
import { Badge, Chip, CopyButton, Notice } from "#ui/index.ts";
import { getApiOrigin } from "../parts/apiOrigin.ts";
import { SettingsCard } from "../parts/index.ts";

const WIRE_GATEWAY_SNIPPETS = [
  {
    label: "Anthropic (/v1/messages)",
    urlVariable: "ANTHROPIC_BASE_URL",
    path: "",
    keyVariable: "ANTHROPIC_API_KEY",
  },
  {
    label: "Gemini (/v1beta/models)",
    urlVariable: "GEMINI_API_BASE_URL",
    path: "",
    keyVariable: "GEMINI_API_KEY",
  },
  {
    label: "OpenAI (/v1/chat/completions)",
    urlVariable: "OPENAI_BASE_URL",
    path: "/v1",
    keyVariable: "OPENAI_API_KEY",
  },
] as const;

export function WireGatewaySection() {
  const [chosen, setChosen] = useState<(typeof WIRE_GATEWAY_SNIPPETS)[number]>(WIRE_GATEWAY_SNIPPETS[0]);
  const snippet = `export ${chosen.urlVariable}="${getApiOrigin()}${chosen.path}" ${chosen.keyVariable}="dw_<your_key>"`;
  return (
    <SettingsCard
      title="Multi-Dialect Wire Gateway & Brel v0.1 Transpiler"
      actions={<Badge>Brel v0.1 + DWP-SIG-V2</Badge>}
      hint="Point Claude Code, Gemini CLI, Cursor, or any OpenAI/Anthropic/Gemini SDK directly at Corvane without code changes."
    >
      <Notice>This service has no gateway and loads no extensions: these three paths answer 501.</Notice>
      <div className="row">
        {WIRE_GATEWAY_SNIPPETS.map((dialect) => (
          <Chip key={dialect.label} checked={dialect === chosen} onClick={() => setChosen(dialect)}>
            {dialect.label}
          </Chip>
        ))}
      </div>
      <div className="settings-snippet">
        <code className="settings-code">{snippet}</code>
        <CopyButton key={snippet} text={snippet} copiedLabel="Copied" copiedMs={1800} />
      </div>
      <p className="note">
        <strong>What signed extensions can add:</strong> An installed extension package can add new
        command-line subcommands (<code>contributes.commands</code>), new Inspector panels (
        <code>contributes.panels</code>), and new tools available to any connected AI model (
        <code>contributes.tools</code>).
      </p>
    </SettingsCard>
  );
}

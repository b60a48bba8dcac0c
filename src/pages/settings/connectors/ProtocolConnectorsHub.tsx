/** The addresses and the command with which other AI tools would reach the user's memory. */
import { useState } from "react";
import { Badge, Button, copyText, Notice } from "#ui/index.ts";
import { getApiOrigin } from "../parts/apiOrigin.ts";
import { SettingsCard, SettingsRow } from "../parts/index.ts";

const listProtocolConnectors = (origin: string) => [
  {
    id: "claude-mcp",
    title: "Claude.ai (Web, iOS, Android, Desktop)",
    badge: "Remote connector",
    endpoint: `${origin}/mcp`,
    description:
      "Lets Claude securely search your history, read a summary of your context, remember a fact, and save a conversation, without reading the page.",
  },
  {
    id: "chatgpt-actions",
    title: "ChatGPT (Web, iOS, Android, Desktop)",
    badge: "OpenAPI 3.1 Action",
    endpoint: `${origin}/mcp/actions/openapi.json`,
    description:
      "Import the OpenAPI 3.1 specification into any ChatGPT Custom GPT to query context briefs and save conversations with Tier-1 provenance.",
  },
  {
    id: "cli-hooks",
    title: "Claude Code, Cursor, Gemini CLI & Local Ollama",
    badge: "Local Gateway + Hooks",
    endpoint: "dw hooks install all",
    description:
      "Install non-destructive CLI lifecycle hooks and route local requests through http://127.0.0.1:3747/v1.",
  },
];

export function ProtocolConnectorsHub() {
  const [copiedId, setCopiedId] = useState<string>();
  return (
    <SettingsCard
      title="Connect your other AI tools"
      hint="Connect Claude, ChatGPT, Gemini CLI, Claude Code, and Cursor directly to your Corvane memory."
    >
      <Notice>
        This version has no tool endpoints, no local gateway and no <code>dw hooks</code> command: the two
        addresses answer 501.
      </Notice>
      <div className="settings-list">
        {listProtocolConnectors(getApiOrigin()).map(({ id, title, badge, endpoint, description }) => (
          <div key={id} className="stack">
            <SettingsRow label={title} hint={description}>
              <Badge>{badge}</Badge>
            </SettingsRow>
            <div className="settings-snippet">
              <code className="settings-code">{endpoint}</code>
              <Button
                small
                aria-live="polite"
                onClick={async () => (await copyText(endpoint)) && setCopiedId(id)}
              >
                {id === copiedId ? "Copied!" : "Copy"}
              </Button>
            </div>
          </div>
        ))}
      </div>
    </SettingsCard>
  );
}

/** The addresses and the command with which other AI tools reach the user's memory. */
import { useState } from "react";
import { Link } from "react-router";
import { Badge, Button, copyText } from "#ui/index.ts";
import { isOnThisComputer } from "../../../lib/thisComputer.ts";
import { getApiOrigin } from "../parts/apiOrigin.ts";
import { SettingsCard, SettingsRow } from "../parts/index.ts";

/**
 * Lists the ways in which other AI tools connect, each with a text to copy and a note on setting
 * it up. The list is built by a function because the addresses and one description contain the
 * API's origin, which the component looks up when it renders. For hosted tools the origin also
 * decides whether a warning appears. The order matters: the ChatGPT note speaks of "the address
 * above this one", so the Claude entry has to stay directly before it. The endpoint is an address
 * for the first two entries and a shell command for the last; it is shown and copied unchanged
 * either way.
 */
const listProtocolConnectors = (origin: string) => [
  {
    id: "claude-mcp",
    title: "Claude.ai (Web, iOS, Android, Desktop)",
    badge: "Remote connector",
    endpoint: `${origin}/mcp`,
    description:
      "Lets Claude securely search your history, read a summary of your context, remember a fact, and save a conversation, without reading the page.",
    setUp: (
      <>
        Add it as a custom connector. Claude then asks you here whether it may use your memory. Claude Code on
        this computer takes the same address.
      </>
    ),
    isHosted: true,
  },
  {
    id: "chatgpt-actions",
    title: "ChatGPT (Web, iOS, Android, Desktop)",
    badge: "OpenAPI 3.1 Action",
    endpoint: `${origin}/mcp/actions/openapi.json`,
    description:
      "Import the OpenAPI 3.1 specification into any ChatGPT Custom GPT to query context briefs and save conversations with Tier-1 provenance.",
    setUp: (
      <>
        Choose “API key” and “Bearer” as its authentication, and paste one of your{" "}
        <Link to="/app/advanced?tab=api-keys">API keys</Link>. ChatGPT's own connectors take the address above
        this one.
      </>
    ),
    isHosted: true,
  },
  {
    id: "cli-hooks",
    title: "Claude Code, Cursor, Gemini CLI & Local Ollama",
    badge: "Local Gateway + Hooks",
    endpoint: "dw hooks install all",
    description: `Install non-destructive CLI lifecycle hooks and route local requests through ${origin}/v1.`,
    setUp: (
      <>
        The command sets up every AI tool that it finds on this computer. It searches the history of Corvane
        Desktop. What to set for requests to models stands with your{" "}
        <Link to="/app/advanced?tab=api-keys">API keys</Link>.
      </>
    ),
    isHosted: false,
  },
];

export function ProtocolConnectorsHub() {
  // The id of the entry copied last, so at most one button reads "Copied!". Copying another entry
  // moves the label there, and no timer resets it. Undefined matches no entry, which is the state
  // at the start.
  const [copiedId, setCopiedId] = useState<string>();
  // Used both to fill in the addresses and to decide on the warning, so the two can't disagree
  // about where the API runs.
  const origin = getApiOrigin();
  // The label changes only after copyText reports success; otherwise the button keeps its text. It
  // is a live region, so screen readers announce the change. The warning needs both conditions: a
  // hosted tool calls from its vendor's servers and can't reach an API on this computer, whereas
  // the command-line hooks run here and work with a local origin.
  return (
    <SettingsCard
      title="Connect your other AI tools"
      hint="Connect Claude, ChatGPT, Gemini CLI, Claude Code, and Cursor directly to your Corvane memory."
    >
      <div className="settings-list">
        {listProtocolConnectors(origin).map(
          ({ id, title, badge, endpoint, description, setUp, isHosted }) => (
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
              <p className="note">{setUp}</p>
              {isHosted && isOnThisComputer(origin) && (
                <p className="note">
                  <Badge tone="warning">Needs a public address</Badge> It calls from its vendor's servers,
                  which can't reach this computer.
                </p>
              )}
            </div>
          ),
        )}
      </div>
    </SettingsCard>
  );
}

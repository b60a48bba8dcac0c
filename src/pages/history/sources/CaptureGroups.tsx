/** The tools that conversations can be captured from, in groups, each with its health and a way to repair it. */
import type { CaptureTool } from "#common/api/sources.ts";
import { Badge } from "#ui/index.ts";
import { toState } from "./details.ts";
import { StateBadge } from "./StateBadge.tsx";

/**
 * Sorts the reported capture tools into groups by their id and draws a section for each group that
 * has a tool. Each row turns the tool's runtime state into a known one, and that state decides
 * both the badge and whether repair advice appears. The advice itself comes from the tool's
 * capture mechanisms.
 */
const BROWSER_TOOLS = [
  "chatgpt",
  "claude-web",
  "gemini-web",
  "copilot",
  "perplexity",
  "grok",
  "deepseek",
  "mistral",
  "poe",
];
const LOCAL_TOOLS = [
  "claude-desktop",
  "lm-studio",
  "jan",
  "ollama",
  "open-webui",
  "anythingllm",
  "librechat",
];

/**
 * An id in neither list counts as a developer tool. A new browser or local tool therefore has to
 * be added to its list, or it lands in the last group.
 */
function groupOf({ id }: CaptureTool): string {
  if (BROWSER_TOOLS.includes(id)) return "Browsers and AI services";
  return LOCAL_TOOLS.includes(id) ? "Local apps and devices" : "Developer tools";
}

/**
 * Turns identifiers into words: "not_installed" reads "not installed".
 */
const spaced = (name: string) => name.replaceAll("_", " ");

/**
 * An "import" anywhere in the list outranks the first mechanism. So ["local_proxy", "import"]
 * advises a manual import, while ["local_proxy"] alone says to reconnect the local proxy adapter.
 */
function repairAdvice([first, ...others]: string[]): string {
  if (!first) return "This tool has no supported safe capture path yet.";
  if ([first, ...others].includes("import"))
    return "Use a manual export/import while live capture is unavailable.";
  return `Reconnect the ${spaced(first)} adapter on the source device.`;
}

function CaptureToolRow({ tool }: { tool: CaptureTool }) {
  // The defaults let a tool with no runtime, permissions or capture still get a row. They fill in
  // for undefined only, not for null.
  const { runtime = {}, permissions = [], capture: { mechanisms = [], limitations = [] } = {} } = tool;
  // A missing or unknown state becomes not_installed, which is one of those that show the repair
  // line.
  const state = toState(runtime.state, "not_installed");
  return (
    <li>
      <div className="ruled-list__main">
        <strong>{tool.name}</strong>
        <p className="note">
          {tool.vendor} · {mechanisms.map(spaced).join(", ") || "No safe capture method"}
        </p>
        <p className="note">
          Permission: {permissions.join(", ") || "none reported"}
          {tool.deviceId && ` · Device: ${tool.deviceId}`}
        </p>
        {runtime.reason && (
          <p className="note">
            Runtime reason: {spaced(runtime.reason)}
            {runtime.lastEventAt && ` · Last event ${new Date(runtime.lastEventAt).toLocaleString()}`}
          </p>
        )}
        {limitations[0] && <p className="note">{limitations[0]}</p>}
        {["blocked", "degraded", "not_installed"].includes(state) && (
          <p>Repair: {repairAdvice(mechanisms)}</p>
        )}
      </div>
      {runtime.observed ? <StateBadge state={state} /> : <Badge>Not observed</Badge>}
    </li>
  );
}

/**
 * A Set keeps the order of insertion, so the groups appear in the order of their first tools, and
 * an empty group never appears.
 */
export const CaptureGroups = ({ tools }: { tools: readonly CaptureTool[] }) =>
  [...new Set(tools.map(groupOf))].map((group) => (
    <section key={group} className="flow">
      <div>
        <h2 className="heading">{group}</h2>
        <p className="note">Capability and content-free runtime health reported by the capture registry.</p>
      </div>
      <ul className="ruled-list">
        {tools
          .filter((tool) => groupOf(tool) === group)
          .map((tool) => (
            <CaptureToolRow key={tool.id} tool={tool} />
          ))}
      </ul>
    </section>
  ));

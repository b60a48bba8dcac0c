/** One conversation in the history's list. */
import type { CSSProperties } from "react";
import { Link } from "react-router";
import type { HistoryListItem } from "#common/api/history.ts";
import { isCapturedTool, isConnectorTool, toolLabel } from "#common/toolNames.ts";
import { Badge, InlineConfirm } from "#ui/index.ts";
import { VENDOR_STYLES, type VendorStyle } from "../../../components/VendorBadge.tsx";

/**
 * Draws a conversation as a list item with a checkbox, a link to it and a delete button. The raw
 * tool name is used twice, by `describeTool` for the words of the badge and as the key to its
 * colours. The row keeps no state: selecting and deleting go to the parent through callbacks.
 * Checkbox and button stand beside the link, not inside it, so using them doesn't open the
 * conversation.
 */
const ACCENT = { bg: "var(--ribbon-wash)", border: "var(--ribbon)", text: "var(--ink)", label: "" };
const TOOL_STYLES = new Map<string, VendorStyle>([
  ["chatgpt", VENDOR_STYLES.openai],
  ["claude", VENDOR_STYLES.anthropic],
  ["claude-code", VENDOR_STYLES.anthropic],
  ["gemini", VENDOR_STYLES.google],
  ["deepseek", VENDOR_STYLES.deepseek],
  ["cursor", ACCENT],
  ["openrouter", ACCENT],
]);

/**
 * Built once for all rows, as creating a formatter is costly. An undefined locale means the
 * default one of the browser.
 */
const TIMESTAMP = new Intl.DateTimeFormat(undefined, {
  year: "numeric",
  month: "short",
  day: "numeric",
  hour: "numeric",
  minute: "2-digit",
});

export function formatHistoryTimestamp(value: string | null | undefined): string {
  // A missing value is parsed as empty text and gives NaN like any other unreadable date. It must
  // be caught here, because `format` throws on NaN.
  const time = Date.parse(value ?? "");
  return Number.isNaN(time) ? "" : TIMESTAMP.format(time);
}

function describeTool(tool: string): [text: string, tooltip: string] {
  const name = toolLabel(tool);
  // The order matters: a tool that passes both tests is shown as a connector, and one that passes
  // neither as run through Corvane.
  if (isConnectorTool(tool)) return ["via connector", `Saved through the Model Context Protocol (${tool})`];
  if (isCapturedTool(tool)) return [`↓ ${name}`, `Captured from ${name}`];
  return [name, "Run through Corvane"];
}

function HistoryToolBadge({ tool }: { tool: string }) {
  if (!tool) return null;
  const [text, tooltip] = describeTool(tool);
  // A tool without an entry has no inline style and keeps the look of the `badge` class.
  const colours = TOOL_STYLES.get(tool);
  const style: CSSProperties | undefined = colours && {
    background: colours.bg,
    borderColor: colours.border,
    color: colours.text,
  };
  return (
    <span className="badge" title={tooltip} style={style}>
      {text}
    </span>
  );
}

interface Props {
  hit: HistoryListItem;
  selected: boolean;
  onSelect(selected: boolean): void;
  onDelete(): Promise<void>;
}

export function HistoryRow({ hit, selected, onSelect, onDelete }: Props) {
  // An empty title is replaced too, which `??` would not do; the labels for screen readers use the
  // same text.
  const title = hit.title || "Untitled";
  // The score is compared with undefined so that 0 still shows as 0%; 0.874 shows as 87%.
  return (
    <li className="history-row">
      <input
        type="checkbox"
        aria-label={`Select ${title}`}
        checked={selected}
        onChange={({ target }) => onSelect(target.checked)}
      />
      <Link className="history-row__link" to={`/app/conversation/${encodeURIComponent(hit.id)}`}>
        <span className="history-row__tool">
          <HistoryToolBadge tool={hit.tool} />
        </span>
        <span className="history-row__words">
          <strong>{title}</strong>
          {hit.summary && (
            <span className="note" dir="auto">
              {hit.summary}
            </span>
          )}
        </span>
        <span className="history-row__facts note">
          {hit.score !== undefined && (
            <span title="Semantic similarity score">{Math.round(hit.score * 100)}%</span>
          )}
          {hit.earlier_salt && <Badge tone="warning">Earlier passphrase</Badge>}
          <span>{hit.privacy ?? hit.privacy_level}</span>
          <time dateTime={hit.updated_at}>{formatHistoryTimestamp(hit.updated_at)}</time>
        </span>
      </Link>
      <InlineConfirm
        aria-label={`Delete ${title}`}
        busyLabel="Deleting…"
        question="From your account and all its computers?"
        warning="Deleting this conversation cannot be undone. Shared or team conversations may also disappear for other participants."
        onConfirm={onDelete}
      />
    </li>
  );
}

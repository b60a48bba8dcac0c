/** The heading block of a page. A page shown as a tab of another page has none. */
import { Badge, cx, StatusDot } from "#ui/index.ts";
import { useEmbeddedPage } from "../lib/embeddedPage.ts";
import "./PageHeader.css";

interface StatusStyle {
  label: string;
  tone?: "good";
}

/**
 * Also the fallback in `PageHeader`: a status that the map doesn't know gets this label and tone.
 */
const ACTIVE: StatusStyle = { label: "ACTIVE", tone: "good" };
const PAGE_STATUS_STYLES = new Map<string, StatusStyle>([
  ["active", ACTIVE],
  ["idle", { label: "IDLE" }],
  ["archived", { label: "ARCHIVED" }],
]);

/**
 * `label` is also the React key of the figure's row, so the labels in one `stats` list must
 * differ.
 */
export interface HeadlineFigure {
  label: string;
  value: number | string | null | undefined;
}

export interface PageHeaderProps {
  title: string;
  id?: string | undefined;
  status?: string | undefined;
  stats?: readonly HeadlineFigure[];
  compact?: boolean;
}

/**
 * Null and undefined become "" and drop out, as do blank text and a lone dash. The number 0
 * becomes "0" and stays, so a true zero is still shown.
 */
const hasValue = ({ value }: HeadlineFigure) => !["", "—", "-", "–"].includes(String(value ?? "").trim());

export function PageHeader({ title, id, status, stats = [], compact = false }: PageHeaderProps) {
  if (useEmbeddedPage()) return null;
  // No status, or an empty one, gives no pill. With no `id` either, the whole row above the title
  // is left out.
  const pill = status ? (PAGE_STATUS_STYLES.get(status) ?? ACTIVE) : undefined;
  // Filtered before rendering, so that a list of nothing but placeholders leaves no empty `dl`
  // behind.
  const figures = stats.filter(hasValue);
  return (
    <header className={cx("page-header", compact && "page-header--compact")}>
      {(id || pill) && (
        <p className="row">
          {id && <code className="badge page-header__id">{id}</code>}
          {pill && (
            <Badge tone={pill.tone}>
              <StatusDot /> {pill.label}
            </Badge>
          )}
        </p>
      )}
      <h1 className="title">{title}</h1>
      {figures.length > 0 && (
        <dl className="page-header__figures">
          {figures.map(({ label, value }) => (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      )}
    </header>
  );
}

/** A table whose columns are data, with sorting and an empty state. */
import { ArrowDown, ArrowUp, ChevronsUpDown } from "lucide-react";
import { Fragment, type ReactNode, useState } from "react";
import { cx } from "./helpers/cx.ts";
import { PaneEmptyState } from "./PaneEmptyState.tsx";
import { SvgIcon } from "./SvgIcon.tsx";
import "./styles/dataTable.css";

export interface Column<Row> {
  key: string;
  header: ReactNode;
  /** For a column of buttons: only screen readers get its header. */
  headerHidden?: boolean;
  cell(row: Row): ReactNode;
  /** Aligns right, and sorts the largest first. */
  numeric?: boolean;
  /** Makes the column sortable. Rows without a value come last. */
  sortValue?(row: Row): string | number | null | undefined;
  footer?: ReactNode;
  /** Goes on the body and footer cells: "cost", "saved". */
  className?: string;
}

export interface Sort {
  key: string;
  direction: "ascending" | "descending";
}

export interface DataTableProps<Row> {
  /** The accessible name. */
  label: string;
  columns: readonly Column<Row>[];
  rows: readonly Row[];
  rowKey(row: Row, index: number): string | number;
  /** Shown in place of a table without rows. */
  empty?: ReactNode;
  defaultSort?: Sort;
  /** What it returns fills a row of its own below the row: an opened detail, an editor. */
  renderDetails?(row: Row): ReactNode;
  className?: string;
}

const collator = new Intl.Collator(undefined, { numeric: true });

function sortRows<Row>(rows: readonly Row[], columns: readonly Column<Row>[], sort: Sort | undefined) {
  const sortValue = columns.find((column) => column.key === sort?.key)?.sortValue;
  if (!sortValue) return rows;
  const sign = sort?.direction === "ascending" ? 1 : -1;
  return rows.toSorted((first, second) => {
    const [a, b] = [sortValue(first) ?? null, sortValue(second) ?? null];
    if (a === null || b === null) return Number(a === null) - Number(b === null);
    return sign * (typeof a === "number" && typeof b === "number" ? a - b : collator.compare(`${a}`, `${b}`));
  });
}

const SORT_ICONS = { ascending: ArrowUp, descending: ArrowDown, none: ChevronsUpDown };

function HeaderCell<Row>({
  column,
  sort,
  onSort,
}: {
  column: Column<Row>;
  sort: Sort | undefined;
  onSort(sort: Sort): void;
}) {
  const direction = sort?.key === column.key ? sort.direction : undefined;
  const descendsNext = direction ? direction === "ascending" : column.numeric;
  return (
    <th scope="col" className={cx(column.numeric && "number")} aria-sort={direction}>
      {column.sortValue ? (
        <button
          type="button"
          onClick={() => onSort({ key: column.key, direction: descendsNext ? "descending" : "ascending" })}
        >
          {column.header} <SvgIcon of={SORT_ICONS[direction ?? "none"]} small />
        </button>
      ) : (
        <span className={cx(column.headerHidden && "unseen")}>{column.header}</span>
      )}
    </th>
  );
}

/** A wide table scrolls in it, and not the page. */
export const TableFrame = ({
  className,
  children,
}: {
  className?: string | undefined;
  children: ReactNode;
}) => (
  // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard, too
  <div className={cx("data-table fades-sideways", className)} tabIndex={0}>
    {children}
  </div>
);

export function DataTable<Row>({
  label,
  columns,
  rows,
  rowKey,
  empty,
  defaultSort,
  renderDetails,
  className,
}: DataTableProps<Row>) {
  const [sort, setSort] = useState(defaultSort);
  if (rows.length === 0 && empty) return typeof empty === "string" ? <PaneEmptyState text={empty} /> : empty;

  const renderCells = (content: (column: Column<Row>) => ReactNode) =>
    columns.map((column) => (
      <td key={column.key} className={cx(column.numeric && "number", column.className)}>
        {content(column)}
      </td>
    ));

  return (
    <TableFrame className={className}>
      <table className="table" aria-label={label}>
        <thead>
          <tr>
            {columns.map((column) => (
              <HeaderCell key={column.key} column={column} sort={sort} onSort={setSort} />
            ))}
          </tr>
        </thead>
        <tbody>
          {sortRows(rows, columns, sort).map((row, index) => {
            const details = renderDetails?.(row);
            return (
              <Fragment key={rowKey(row, index)}>
                <tr>{renderCells((column) => column.cell(row))}</tr>
                {details && (
                  <tr className="data-table__details">
                    <td colSpan={columns.length}>{details}</td>
                  </tr>
                )}
              </Fragment>
            );
          })}
        </tbody>
        {columns.some((column) => column.footer !== undefined) && (
          <tfoot>
            <tr>{renderCells((column) => column.footer)}</tr>
          </tfoot>
        )}
      </table>
    </TableFrame>
  );
}

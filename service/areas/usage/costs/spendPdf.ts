/** A summary of a period's spending as a PDF. */

import { buffer } from "node:stream/consumers";
import type { Breakdown, SpendFigures } from "#common/api/usage/costs.ts";
import { formatFixedUsd } from "#common/figures.ts";

export interface SpendSummary {
  /** The account's address, or the workspace's name. */
  readonly owner: string;
  readonly period: string;
  readonly tables: Readonly<Record<string, Breakdown>>;
}

const count = (value: number) => value.toLocaleString("en-US");
const figureCells = ({ calls, tokens, cost_usd }: SpendFigures) => [
  count(calls),
  count(tokens),
  formatFixedUsd(cost_usd),
];
/** The standard fonts of a PDF hold Latin-1 alone. */
const toLatin1 = (text: string) => text.replace(/[^\u0020-\u007e\u00a0-\u00ff]/gu, "?");

export async function renderSpendPdf({
  owner,
  period,
  tables,
}: SpendSummary): Promise<Uint8Array<ArrayBuffer>> {
  // The library is large, and most runs of the service never need it.
  const { default: PdfDocument } = await import("pdfkit");
  const pdf = new PdfDocument({ size: "A4", margin: 56, info: { Title: "Corvane spend summary" } });
  pdf.font("Helvetica-Bold").fontSize(18).text("Corvane spend summary");
  pdf
    .font("Helvetica")
    .fontSize(10)
    .moveDown(0.5)
    .text(toLatin1(owner))
    .text(`${period} (UTC). Amounts in US dollars.`);

  const numbers = { width: 90, align: { x: "right" } } as const;
  for (const [heading, { rows, totals }] of Object.entries(tables))
    pdf.moveDown(2).table({
      columnStyles: ["*", numbers, numbers, numbers],
      defaultStyle: {
        border: { top: 0, right: 0, bottom: 0.5, left: 0 },
        borderColor: "#bbbbbb",
        padding: 5,
      },
      data: [
        [heading, "Calls", "Tokens", "Cost"],
        ...rows.map((row) => [toLatin1(row.dimension), ...figureCells(row)]),
        ["Total", ...figureCells(totals)],
      ],
    });
  pdf.end();
  return new Uint8Array(await buffer(pdf));
}

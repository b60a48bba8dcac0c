/** A summary of a period's spending as a PDF. */

import { createRequire } from "node:module";
import { buffer } from "node:stream/consumers";
import type { Breakdown, SpendFigures } from "#common/api/usage/costs.ts";
import { formatFixedUsd } from "#common/figures.ts";
import { bufferOf } from "./movedBytes.ts";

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
  formatFixedUsd(cost_usd, 4, "en"),
];
const { resolve } = createRequire(import.meta.url);
/** Embedded, as the standard fonts of a PDF hold Latin-1 alone. */
const FONTS = {
  usual: () => resolve("pdfjs-dist/standard_fonts/LiberationSans-Regular.ttf"),
  bold: () => resolve("pdfjs-dist/standard_fonts/LiberationSans-Bold.ttf"),
  /** Plain to look at, but it has every script. Of the smaller WOFF2 file the library embeds no shapes. */
  any: () => resolve("@fontsource/unifontex/files/unifontex-latin-400-normal.woff"),
};
/** European languages in the Latin, Greek and Cyrillic scripts. */
const IN_USUAL_FONT =
  /^[\u0020-\u007e\u00a0-\u017f\u0386\u0388-\u038a\u038c\u038e-\u03a1\u03a3-\u03ce\u0400-\u045f\u2010\u2011\u2013-\u2015\u2018-\u201e\u2020-\u2022\u2026\u20ac]*$/;
/** Words are drawn one after the other from the left, so those that are read from the right must come as one. */
const joinRightToLeft = (text: string) =>
  text.replace(/(?<=[\p{sc=Hebrew}\p{sc=Arabic}]) (?=[\p{sc=Hebrew}\p{sc=Arabic}])/gu, "\u00a0");
const fontFor = (text: string) => (IN_USUAL_FONT.test(text) ? FONTS.usual() : FONTS.any());

export async function renderSpendPdf({ owner, period, tables }: SpendSummary): Promise<ArrayBuffer> {
  // The library is large, and most runs of the service never need it.
  const { default: PdfDocument } = await import("pdfkit");
  const pdf = new PdfDocument({ size: "A4", margin: 56, info: { Title: "Corvane spend summary" } });
  pdf.font(FONTS.bold()).fontSize(18).text("Corvane spend summary");
  pdf
    .font(fontFor(owner))
    .fontSize(10)
    .moveDown(0.5)
    .text(joinRightToLeft(owner))
    .font(FONTS.usual())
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
        ...rows.map((row) => [
          { text: joinRightToLeft(row.dimension), font: { src: fontFor(row.dimension) } },
          ...figureCells(row),
        ]),
        ["Total", ...figureCells(totals)],
      ],
    });
  pdf.end();
  return bufferOf(await buffer(pdf));
}

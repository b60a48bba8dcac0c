/*
 * Compares whole CSV rows, line end included, for texts that look like formulas and for cells that
 * need quotes.
 */
import { expect, test } from "vitest";
import { writeCsvRow } from "./csv.ts";

test("no text becomes a formula; numbers, quotes and lines come through", () => {
  expect(writeCsvRow(["=1+1", "+1", "-1", "@SUM(A1)", " =1", "\t=1"])).toBe(
    "'=1+1,'+1,'-1,'@SUM(A1),' =1,'\t=1\r\n",
  );
  expect(writeCsvRow([-1.5, null, 'a "b",\nc'])).toBe('-1.5,,"a ""b"",\nc"\r\n');
});

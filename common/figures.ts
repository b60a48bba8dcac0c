/** Figures as reports send them. Pages print many of them unchanged. */

export const roundTo = (value: number, decimals: number): number => Number(value.toFixed(decimals));
export const roundUsd = (amount: number): number => roundTo(amount, 6);

/** "12.5", or "12,5" where the reader's language writes it so. */
export const formatDecimal = (value: number, decimals = 1): string =>
  value.toLocaleString(undefined, { minimumFractionDigits: decimals, maximumFractionDigits: decimals });

const moneyFormats = new Map<string, Intl.NumberFormat>();

/**
 * As the reader's language writes it: "$1,299.50" or "1.299,50 $". Rounds a half upwards: otherwise one call would read
 * $0.0023 and the sum of that one call $0.0022. What would read as nothing is "<$0.0001".
 */
function formatMoney(currency: "USD" | "EUR", amount: number, decimals: number, language?: string): string {
  const name = `${currency} ${language} ${decimals}`;
  const format =
    moneyFormats.get(name) ??
    new Intl.NumberFormat(language, {
      style: "currency",
      currency,
      currencyDisplay: "narrowSymbol",
      minimumFractionDigits: decimals,
      maximumFractionDigits: decimals,
    });
  moneyFormats.set(name, format);
  const unit = 10 ** decimals;
  const rounded = Math.round(Math.round(amount * 1e8) / 10 ** (8 - decimals)) / unit;
  return amount > 0 && rounded === 0 ? `<${format.format(1 / unit)}` : format.format(rounded);
}

export const formatFixedUsd = (amount: number, decimals = 4, language?: string): string =>
  formatMoney("USD", amount, decimals, language);

/** The one way to say that nobody has told a model's price, so that the amount is reckoned by the nearest model's. */
export const markEstimate = (amount: string, isEstimate: boolean | undefined): string =>
  isEstimate ? `about ${amount}` : amount;

export const formatFixedEuros = (amount: number): string => formatMoney("EUR", amount, 4);

/** "$3", "$2.50": for prices and limits, which mostly are whole. */
export const formatPlainUsd = (amount: number): string =>
  formatFixedUsd(amount, Number.isInteger(amount) ? 0 : 2);

/**
 * As the service writes them. Notices also quote models, to whom "$95.000" can be ninety-five thousand, and "R$50" are no
 * dollars.
 */
const OWN_AMOUNT =
  /(?<![A-Za-z])\$(?![1-9]\d{0,2}\.\d{3}(?!\d))(\d{1,3}(?:,\d{3})+|\d+)(?:\.(\d{1,4}))?(?![\d,]*\d)/g;

/** "$1,250.50 of 2,000,000 tokens", as the service writes it into a sentence, in the form of the reader's language. */
export const rewriteAmounts = (text: string, language?: string): string =>
  text
    .replace(OWN_AMOUNT, (_, whole: string, cents = "") =>
      formatFixedUsd(Number(`${whole.replaceAll(",", "")}.${cents || 0}`), cents.length, language),
    )
    .replace(/(?<![\d.,])\d{1,3}(?:,\d{3})+(?= tokens)/g, (count) =>
      Number(count.replaceAll(",", "")).toLocaleString(language),
    );

/** From 0 to 100, with one decimal. Of nothing it is 0. */
export const percentOf = (part: number, whole: number): number =>
  whole > 0 ? roundTo((part / whole) * 100, 1) : 0;

export const sumBy = <Row>(rows: readonly Row[], read: (row: Row) => number): number =>
  rows.reduce((sum, row) => sum + read(row), 0);

/** Adds up the rows that share a key. The keys keep the order in which they first occur. */
export function sumByKey<Row, Key>(
  rows: readonly Row[],
  keyOf: (row: Row) => Key,
  read: (row: Row) => number,
): Map<Key, number> {
  const sums = new Map<Key, number>();
  for (const row of rows) {
    const key = keyOf(row);
    sums.set(key, (sums.get(key) ?? 0) + read(row));
  }
  return sums;
}

/** The row with every field whose name ends in `_usd` rounded. */
export const roundAmounts = <Row extends object>(row: Row): Row =>
  Object.fromEntries(
    Object.entries(row).map(([name, value]) => [name, name.endsWith("_usd") ? roundUsd(value) : value]),
  ) as Row;

/** The keys keep the order in which they first occur. */
export function groupBy<Row, Key>(rows: readonly Row[], keyOf: (row: Row) => Key): Map<Key, [Row, ...Row[]]> {
  const groups = new Map<Key, [Row, ...Row[]]>();
  for (const row of rows) {
    const key = keyOf(row);
    const group = groups.get(key);
    if (group) group.push(row);
    else groups.set(key, [row]);
  }
  return groups;
}

/** How a search of the marketplace slows down as the marketplace grows. */
import { compare, type Row } from "./row.ts";
import { importWithVite } from "./service/importWithVite.ts";
import type * as Scene from "./service/marketplace.ts";

const SEARCHES = [
  ["a rare word", "/v1/templates?q=socratic"],
  ["a common word", "/v1/marketplace/search?q=model&limit=40"],
] as const;

export async function run(): Promise<Row[]> {
  const { startMarketplace } = await importWithVite<typeof Scene>("/bench/service/marketplace.ts");
  const [large, small] = [await startMarketplace(2_000), await startMarketplace(100)];
  try {
    const rows: Row[] = [];
    for (const [what, path] of SEARCHES)
      rows.push(
        await compare(
          `search for ${what} among 2,000 items (plain: among 100)`,
          3,
          () => large.search(path),
          () => small.search(path),
          101,
        ),
      );
    return rows;
  } finally {
    await Promise.all([large.close(), small.close()]);
  }
}

/**
 * Makes encrypted texts searchable without storing their words: a full-text table holds keyed hashes of them. The
 * hashes differ from owner to owner, so a query touches only its owner's entries.
 */
import { hash } from "node:crypto";
import type { ServiceContext } from "../../context.ts";
import { createEncryption } from "../encryption.ts";

/** A source holds at most this many characters of a page. */
export const INDEXED_LENGTH = 300_000;

export function createBlindIndex({ use }: ServiceContext) {
  const secret = use(createEncryption).deriveSecret("search index");
  const tokensOf = (owner: string, words: readonly string[]): string[] =>
    words.map((word) => hash("sha256", `${secret}${owner} ${word}`).slice(0, 12));

  return {
    tokensOf,
    /** The text to store in a full-text table. */
    entry: (owner: string, words: readonly string[]): string => tokensOf(owner, words).join(" "),
    /** A MATCH expression for entries of the owners that hold any, or all, of the words. Needs at least one word. */
    query: (owners: readonly string[], words: readonly string[], wanted: "any" | "all"): string =>
      owners
        .map((owner) => `(${tokensOf(owner, words).join(wanted === "any" ? " OR " : " AND ")})`)
        .join(" OR "),
  };
}

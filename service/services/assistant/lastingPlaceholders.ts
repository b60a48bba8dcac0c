/**
 * Placeholders that mean the same in every request. Usually their numbers count within one, so all customers would be
 * "[EMAIL_ADDRESS_1]" to whoever compares the texts of several: a search by vectors would find one in place of another.
 */
import { createHmac } from "node:crypto";
import { listMatches } from "#common/listMatches.ts";
import { PLACEHOLDER, type Pseudonym } from "#common/redaction/pseudonyms.ts";
import { replacePlaceholders } from "#common/redaction/writtenPlaceholders.ts";
import type { ServiceContext } from "../../context.ts";
import { createEncryption } from "../encryption.ts";
import type { Screen } from "./steps/policyPre.ts";

/** Of all accounts together. */
const MOST_KEPT = 20_000;

export function createLastingPlaceholders({ use }: ServiceContext) {
  const secret = use(createEncryption).deriveSecret("lasting placeholders");
  /** What programs have read, in the memory alone. What was read last stands at the end. */
  const kept = new Map<string, Pseudonym>();
  const nameOf = (accountId: string, token: string) => `${accountId} ${token}`;

  /** Gives each value that `screen` has hidden in the text a number of its own, in place of the request's. */
  function write(
    accountId: string,
    text: string,
    { reveal }: Pick<Screen, "reveal">,
    onWritten?: (token: string, lasting: string) => void,
  ): string {
    const written = new Map<string, string>();
    function writeOne(token: string): string {
      const value = reveal(token);
      if (value === token) return token;
      const number = createHmac("sha256", secret).update(`${accountId} ${value}`).digest().readUInt32BE();
      const lasting = `${token.slice(0, token.lastIndexOf("_") + 1)}${number}]`;
      onWritten?.(token, lasting);
      return lasting;
    }
    return text.replace(PLACEHOLDER, (token) => {
      const known = written.get(token) ?? writeOne(token);
      written.set(token, known);
      return known;
    });
  }

  function keep(accountId: string, one: Pseudonym): void {
    const name = nameOf(accountId, one.token);
    kept.delete(name);
    // A copy: a string that was cut out of a text keeps the whole of it in the memory.
    kept.set(name, structuredClone(one));
    for (const oldest of kept.keys()) {
      if (kept.size <= MOST_KEPT) return;
      kept.delete(oldest);
    }
  }

  return {
    write,

    /** The same for a program that reads the text, and may give back what it has read. */
    writeForProgram(accountId: string, text: string, screen: Pick<Screen, "reveal" | "listHidden">): string {
      const hidden = new Map(screen.listHidden().map((one) => [one.token, one]));
      return write(accountId, text, screen, (token, lasting) => {
        const one = hidden.get(token);
        if (one) keep(accountId, { ...one, token: lasting });
      });
    },

    /** What a program has read under the placeholders that stand in the text. */
    findIn: (accountId: string, text: string): Pseudonym[] =>
      Array.from(
        new Set(Array.from(listMatches(text, PLACEHOLDER), ([token]) => token)),
        (token) => kept.get(nameOf(accountId, token)) ?? [],
      ).flat(),

    /** Puts back what a program has read under a placeholder. */
    reveal: (accountId: string, text: string): string =>
      replacePlaceholders(text, (token) => kept.get(nameOf(accountId, token))?.value),
  };
}

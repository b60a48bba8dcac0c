/**
 * Placeholders that mean the same in every request. Usually their numbers count within one, so all customers would be
 * "[EMAIL_ADDRESS_1]" to whoever compares the texts of several: a search by vectors would find one in place of another.
 */
import { createHmac } from "node:crypto";
import { PLACEHOLDER } from "#common/redaction/pseudonyms.ts";
import type { ServiceContext } from "../../context.ts";
import { createEncryption } from "../encryption.ts";
import type { Screen } from "./steps/policyPre.ts";

export function createLastingPlaceholders({ use }: ServiceContext) {
  const secret = use(createEncryption).deriveSecret("lasting placeholders");

  /** Gives each value that `screen` has hidden in the text a number of its own, in place of the request's. */
  return function writeLastingPlaceholders(
    accountId: string,
    text: string,
    { reveal }: Pick<Screen, "reveal">,
  ): string {
    const written = new Map<string, string>();
    function write(token: string): string {
      const value = reveal(token);
      if (value === token) return token;
      const number = createHmac("sha256", secret).update(`${accountId} ${value}`).digest().readUInt32BE();
      return `${token.slice(0, token.lastIndexOf("_") + 1)}${number}]`;
    }
    return text.replace(PLACEHOLDER, (token) => {
      const known = written.get(token) ?? write(token);
      written.set(token, known);
      return known;
    });
  };
}

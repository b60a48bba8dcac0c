/**
 * The identity's keys. The 24 words encode the signing seed itself, so every device that holds them has the
 * same key pair, and its public key names the identity everywhere.
 */
import { entropyToMnemonic, mnemonicToEntropy, validateMnemonic } from "@scure/bip39";
import { wordlist } from "@scure/bip39/wordlists/english.js";
import {
  type Bytes,
  keyBytes,
  randomBytes,
  signingKeys,
  signText,
  toHex,
  withSecrets,
} from "#node/sodium.ts";

export { verifySignature } from "#node/sodium.ts";

const WORDS = 24;
const MOST_NAMED = 5;

export const generateMnemonic = (): string =>
  withSecrets((keep) => entropyToMnemonic(keep(randomBytes(32)), wordlist));

/** Other blanks that stand for a space become one: the form in which a phrase is kept. */
export const normalisePhrase = (phrase: string): string => phrase.normalize("NFKD");

export const isValidMnemonic = (candidate: unknown): candidate is string =>
  typeof candidate === "string" &&
  normalisePhrase(candidate).split(" ").length === WORDS &&
  validateMnemonic(candidate, wordlist);

/** Words are named by their place alone: they are a secret, and what is said here may be logged. */
export function describePhraseFault(phrase: unknown): string {
  const words = normalisePhrase(String(phrase)).split(" ").filter(Boolean);
  const unknown = words.flatMap((word, at) => (wordlist.includes(word) ? [] : [at + 1]));
  const faults: string[] = [];
  if (words.length !== WORDS) faults.push(`It has ${WORDS} words, and ${words.length} were typed.`);
  if (unknown.length > MOST_NAMED) faults.push(`${unknown.length} of the words occur in no recovery phrase.`);
  else if (unknown.length > 0) {
    const places = new Intl.ListFormat("en").format(unknown.map(String));
    faults.push(`Check the spelling of ${unknown.length === 1 ? "word" : "words"} ${places}.`);
  }
  if (faults.length === 0)
    faults.push("Each word exists, but not in this order: compare them with what you wrote down.");
  return faults.join(" ");
}

export function identityFromMnemonic(mnemonic: string): { publicKey: string; secretKey: string } {
  if (!isValidMnemonic(mnemonic)) throw new Error("Invalid mnemonic phrase");
  return withSecrets((keep) => {
    const keys = signingKeys(keep(mnemonicToEntropy(mnemonic, wordlist)));
    return { publicKey: toHex(keys.publicKey), secretKey: toHex(keep(keys.secretKey)) };
  });
}

/** The signature over the text's UTF-8 bytes, as hex. */
export const signMessage = (message: string, secretKey: string | Bytes): string =>
  withSecrets((keep) => toHex(signText(message, keep(keyBytes(secretKey, "secret key", 64)))));

/*
 * Checks the streaming scan against `JSON.parse` with generated vaults. One property cuts the text
 * into pieces of changing sizes and expects the same envelope back; the other alters the text in
 * one place and accepts either a refusal or the parser's result. Both feed the scan through
 * `scanInPieces`, which keeps entries and index whole so that the envelopes can be compared in
 * full.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import { isVaultError } from "../errors.ts";
import type { VaultEnvelope } from "../types.ts";
import { startScan, UnusualForm } from "./scan.ts";

const entries = fc.array(fc.record({ id: fc.uuid(), ciphertext: fc.base64String({ maxLength: 40 }) }), {
  maxLength: 4,
});
const vault: fc.Arbitrary<VaultEnvelope> = fc.record({
  layoutVersion: fc.constant(1 as const),
  version: fc.constant(1),
  vaultId: fc.constant("00000000-0000-4000-8000-000000000000"),
  createdAt: fc.nat(),
  epoch: fc.integer({ min: 1 }),
  metaRev: fc.nat(),
  wrappedKeys: fc.array(fc.record({ recipientId: fc.string(), wrapped: fc.base64String() }), {
    maxLength: 2,
  }),
  meta: fc.base64String(),
  bundles: entries,
  factDeltas: entries,
  indexBlob: fc.option(fc.base64String()),
});

/** The pieces in which a file is read may end anywhere. */
function scanInPieces(text: Buffer, sizes: readonly number[]): VaultEnvelope {
  const scan = startScan({ entries: true, indexLength: Number.POSITIVE_INFINITY });
  for (let at = 0, turn = 0; at < text.length; turn++) {
    const size = sizes[turn % sizes.length] ?? 1;
    // Each piece is a copy with its own bytes, and the last may be shorter than `size`.
    scan.feed(Buffer.from(text.subarray(at, at + size)));
    at += size;
  }
  return scan.finish();
}

/**
 * A size of 0 would never move `at` forward, and the loop above would not end.
 */
const sizes = fc.array(fc.integer({ min: 1, max: 90 }), { minLength: 1, maxLength: 5 });

test("finds what a parser finds, wherever the pieces end", () => {
  fc.assert(
    fc.property(vault, sizes, (envelope, lengths) => {
      // The first piece holds the opening of the file, as it does on disk.
      const text = Buffer.from(JSON.stringify(envelope));
      // The scan compares the first 18 bytes as soon as a piece does not complete the head, so a
      // shorter first piece would be refused.
      expect(scanInPieces(text, [20, ...lengths])).toEqual(envelope);
    }),
  );
});

test("a changed file is refused, or read as a parser reads it", () => {
  const damage = fc.record({
    at: fc.nat(),
    cut: fc.nat({ max: 3 }),
    put: fc.constantFrom(...'"{}[],:\\a0', ""),
  });
  fc.assert(
    fc.property(vault, damage, (envelope, { at, cut, put }) => {
      const text = JSON.stringify(envelope);
      // Brings any number into the text: 725 in a text of 300 characters becomes 125.
      const place = at % text.length;
      const changed = text.slice(0, place) + put + text.slice(place + cut);
      let found: VaultEnvelope;
      try {
        found = scanInPieces(Buffer.from(changed), [4096]);
      } catch (failure) {
        // Any other error, such as a TypeError from within the scan, fails the test.
        expect(failure instanceof UnusualForm || isVaultError(failure)).toBe(true);
        return;
      }
      // If the scan accepts text that is not JSON, the parser throws here and the test fails too.
      expect(found).toEqual(JSON.parse(changed));
    }),
    { numRuns: 2000 },
  );
});

/*
 * Runs the encrypted draft store against a real file in a temporary folder and follows one draft
 * through saving, restart, damage and removal. Each simulated start builds a new store over the
 * same file and keystore, so a text that is read back can only have come through those two.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createInMemoryKeystore } from "#node/keystore.ts";
import { createComposerDraft } from "./composerDraft.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "draft-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test("a draft is there after a restart, unreadable on the disk, and gone once it is empty", async () => {
  const keystore = createInMemoryKeystore();
  const file = join(folder, "draft");
  const start = () => createComposerDraft({ getFilePath: () => file, keystore: () => keystore });
  expect(await start().readDraft()).toEqual({ text: "" });
  const first = start();
  // Neither call waits for the other, yet the later text must be the one that stays.
  await Promise.all([first.keepDraft({ text: "Half" }), first.keepDraft({ text: "Half a thought äé" })]);
  expect(readFileSync(file).includes("thought")).toBe(false);
  expect(await start().readDraft()).toEqual({ text: "Half a thought äé" });

  writeFileSync(file, "damaged");
  expect(await start().readDraft()).toEqual({ text: "" });
  await start().keepDraft({ text: "" });
  expect(() => readFileSync(file)).toThrow("ENOENT");
});

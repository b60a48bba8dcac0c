/*
 * Takes one file through being missing, damaged and replaced, with the sync and the async reader
 * alike. Each run has a temporary folder of its own, which is removed at the end.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { readJsonFile, readJsonFileSync, writeOwnerFileSync } from "./ownerFiles.ts";

test.each([
  ["at once", readJsonFileSync],
  ["in its time", readJsonFile],
])(
  "a damaged file read %s is kept beside the one that takes its place, and the log names both",
  async (_when, read) => {
    const folder = mkdtempSync(join(tmpdir(), "owner-"));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    const file = join(folder, "work-grants.json");
    expect(await read(file)).toBeUndefined();
    expect(warn).not.toHaveBeenCalled();
    // The text breaks off inside a string, so it is no JSON, though the file itself can be read.
    writeFileSync(file, '[{"id": "g1", "path": "/home/a');
    expect(await read(file)).toBeUndefined();
    writeOwnerFileSync(file, "[]");
    expect(await read(file)).toEqual([]);
    // The kept copy's name begins with the whole name of the original and therefore sorts behind
    // it, which makes it the second entry.
    const [, kept = ""] = readdirSync(folder).sort();
    expect(readFileSync(join(folder, kept), "utf8")).toContain('"g1"');
    expect(warn.mock.calls.flat().join()).toMatch(new RegExp(`${file} is damaged.*${kept}`));
    warn.mockRestore();
  },
);

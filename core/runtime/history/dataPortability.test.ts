import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import type { DaemonReply } from "../driftwellIpcClient.ts";
import { createTestClient } from "../testing/testClient.ts";
import { createDataPortabilityProvider } from "./dataPortability.ts";

const folder = mkdtempSync(join(tmpdir(), "portability-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** A real tool in place of the bundled one; its script sees the arguments. */
function withTool(script: string, replies: Record<string, DaemonReply> = {}) {
  const cliPath = join(folder, "dw");
  writeFileSync(cliPath, `#!/usr/bin/env node\n${script}`);
  // The script is started by its path, so it needs the right to be executed; the first line then
  // hands it to node.
  chmodSync(cliPath, 0o755);
  const daemon = createTestClient(replies);
  const chooseImport = vi.fn(async () => "/somewhere/chats.zip");
  const provider = createDataPortabilityProvider({
    cliPath,
    chooseImport,
    chooseExport: async () => join(folder, "out.json"),
    client: daemon.client,
    sharedHistory: {
      checkRemovable: async () => {},
      remove: async () => 0,
      // The only stored conversation is one of others, so an export has nothing private to pass on
      // and only counts it as left out.
      privateConversations: async () => [{ isOthers: true }] as never,
      listShared: async () => new Set(["private:1", "private:2"]),
      restoreExport: async () => undefined,
    },
  });
  return { provider, daemon, chooseImport };
}

// The script reports its own arguments as the vendor, and as written the number of ids it read
// from standard input, which are the two of the shared history.
test("an import runs the tool, which learns what the vault has, then has the daemon index what is new", async () => {
  const { provider, daemon } = withTool(
    `console.log(JSON.stringify({ vendor: process.argv.slice(2).join(" "), written: JSON.parse(require("fs").readFileSync(0, "utf8")).length, stats: { totalMessages: 9 },
      findings: [{ count: 2 }, { count: 3 }, { count: -1 }] }));`,
    { RESCAN_CONVERSATIONS: { indexed: 2 } },
  );
  // The vendor is cut to 40 characters, which is why the expected text is cut as well. The
  // redactions are 2 + 3, as the negative count is taken for 0.
  expect(await provider.importHistory({ sourceType: "file", vendor: "claude" })).toEqual({
    canceled: false,
    vendor: "import /somewhere/chats.zip --json --stdin --vendor claude".slice(0, 40),
    imported: 2,
    messageCount: 9,
    redactions: 5,
    indexed: 2,
    filename: "chats.zip",
  });
  expect(daemon.sent).toEqual([["RESCAN_CONVERSATIONS", {}, 300_000]]);
});

test("an export tells what the file lacks", async () => {
  const { provider } = withTool(`console.log(JSON.stringify({ encrypted: 2, isFetching: true }))`, {
    LIST_CONVERSATIONS: { stats: { total: 3 } },
  });
  const lack = { encrypted: 2, isFetching: true };
  // Three conversations come from the daemon's total and none from the vault, whose single entry
  // appears under others.
  const answer = { canceled: false, exported: 3, others: 1, ...lack, format: "json", filename: "out.json" };
  expect(await provider.exportHistory({ format: "json" })).toEqual(answer);
});

/**
 * Longer than the 600 characters kept of plain text. Inside the JSON report it shows that the
 * report is parsed whole, as cutting it first would break it.
 */
const long = "x".repeat(700);
// The last script writes two million characters and then never exits, so only the output limit can
// end it with the expected code.
test.each([
  [`console.log("null")`, "IMPORT_INVALID_RESPONSE", "The dw command returned an invalid import result."],
  [
    `console.error(JSON.stringify({ error: "Bad file.", more: "${long}" })); process.exit(1)`,
    "PORTABILITY_CLI_FAILED",
    "Bad file.",
  ],
  [`console.error("${long}"); process.exit(1)`, "PORTABILITY_CLI_FAILED", long.slice(0, 600)],
  [`process.exit(3)`, "PORTABILITY_CLI_FAILED", "Data operation failed."],
  [
    `process.stdout.write("x".repeat(2e6)); setInterval(() => {}, 1000)`,
    "PORTABILITY_RESPONSE_TOO_LARGE",
    "The dw command returned too much output.",
  ],
])("a tool that runs %s", async (script, code, message) => {
  const { provider, daemon } = withTool(script);
  await expect(provider.importHistory({ sourceType: "file" })).rejects.toMatchObject({ code, message });
  // After a failed tool the daemon is not told to look for new conversations.
  expect(daemon.sent).toEqual([]);
});

test("wrong input opens no dialog, and a closed dialog runs no tool", async () => {
  // The script would fail if it were started, so the answer for the closed dialog also proves that
  // it was not.
  const { provider, chooseImport } = withTool("process.exit(1)");
  await expect(provider.importHistory({ sourceType: "zip" as "file" })).rejects.toMatchObject({
    code: "IMPORT_SOURCE_INVALID",
  });
  await expect(provider.importHistory({ sourceType: "file", vendor: "x" as "claude" })).rejects.toMatchObject(
    { code: "IMPORT_VENDOR_INVALID" },
  );
  await expect(provider.exportHistory({ format: "pdf" as "csv" })).rejects.toMatchObject({
    code: "EXPORT_FORMAT_INVALID",
  });
  expect(chooseImport).not.toHaveBeenCalled();
  chooseImport.mockResolvedValueOnce(undefined as never);
  expect(await provider.importHistory({ sourceType: "folder" })).toMatchObject({
    canceled: true,
    imported: 0,
  });
});

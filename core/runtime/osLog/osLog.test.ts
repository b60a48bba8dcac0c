import { execFileSync } from "node:child_process";
import { createSocket } from "node:dgram";
import { EventEmitter, once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createFakeShell } from "../../shell/testing/fakeShell.ts";
import { buildNativeOsLogCommand, catalogCodeToEventId, OsSystemErrorLogger } from "./osLog.ts";
import { resolveSeverity } from "./osLogLevels.ts";
import { redactSensitiveErrorText } from "./osLogRedaction.ts";
import { installOsErrorLogging } from "./osLogWiring.ts";

function createLogger() {
  const folder = mkdtempSync(join(tmpdir(), "os-log-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const file = join(folder, "logs/system-error.log");
  const logger = new OsSystemErrorLogger({ logFilePath: file, dispatchNative: false });
  const lines = () =>
    readFileSync(file, "utf8")
      .trim()
      .split("\n")
      .map((line) => JSON.parse(line));
  return { logger, lines };
}

// The example token of RFC 7515, appendix A.1.
const JWT =
  "eyJ0eXAiOiJKV1QiLA0KICJhbGciOiJIUzI1NiJ9.eyJpc3MiOiJqb2UiLA0KICJleHAiOjEzMDA4MTkzODAsDQogImh0dHA6Ly9leGFtcGxlLmNvbS9pc19yb290Ijp0cnVlfQ.dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk";

test.each([
  ["cannot read /home/ann/notes.txt: gone\nat x", "cannot read [REDACTED_PATH]: gone"],
  ["/var/lib/x is full", "[REDACTED_PATH] is full"],
  ["ENOENT: no such file, open '/home/ann/my notes.txt'", "ENOENT: no such file, open '[REDACTED_PATH]'"],
  ["at run (/opt/corvane/main.js:10:3)", "at run ([REDACTED_PATH]:10:3)"],
  [String.raw`open C:\Users\Ann Lee\x failed`, String.raw`open [REDACTED_PATH] Lee\x failed`],
  ["see https://example.com/home/page", "see https://example.com/home/page"],
  [`key ${"aB1f".repeat(16)} rejected`, "key [REDACTED_KEY] rejected"],
  [`Bearer ${JWT} expired`, "[REDACTED_TOKEN] expired"],
  ["ghp_abcdefghijklmnop1234 refused", "[REDACTED_TOKEN] refused"],
  ["sk-proj-abcdefgh12345 refused", "[REDACTED_TOKEN] refused"],
  ["sk-short stays", "sk-short stays"],
  [undefined, ""],
])("redacts %j", (text, redacted) => expect(redactSensitiveErrorText(text)).toBe(redacted));

test.each([
  [20, "error"],
  [21, "fatal"],
  [8, "debug"],
  [" Warning ", "warn"],
  ["toString", "info"],
  [Number.NaN, "info"],
])("severity %j is %s", (given, name) => expect(resolveSeverity(given, "info").name).toBe(name));

test.each([
  ["CRVD-VLT-1001", 1001, 2],
  ["CRVD-SYS-9001", 9001, 10],
  ["X-12", 9001, 10],
  ["X-0999", 999, 999],
])("%s gives event %i and creation id %i", (code, eventId, eventCreateId) =>
  expect(catalogCodeToEventId(code)).toEqual({ eventId, eventCreateId }),
);

test("writes one line for each record above the least severity", () => {
  const { logger, lines } = createLogger();
  expect(logger.write("E_INTERNAL", { level: "info" })).toBeNull();
  logger.write("E_INTERNAL", { level: "info", force: true });
  logger.write({ code: "toString", catalogCode: "CRVD-FS-4001" }, { message: "at /home/ann/x" });
  logger.write("E_VAULT_LOCKED");
  expect(lines()).toMatchObject([
    { level: "info" },
    { code: "E_INTERNAL", catalogCode: "CRVD-FS-4001", osEventId: 4001, message: "at [REDACTED_PATH]" },
    { code: "E_VAULT_LOCKED", level: "warn", syslogPriority: 4, category: "vault" },
  ]);
  for (let count = 0; count < 250; count += 1) logger.write("E_INTERNAL");
  expect(logger.entries).toHaveLength(200);
});

test("the system's own tool accepts the record", async () => {
  const server = createSocket("udp4").bind(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const { command, args } = buildNativeOsLogCommand(
    { level: "fatal", message: "Down" },
    { platform: "linux", pid: 7 },
  );
  const received = once(server, "message");
  const target = ["--server", "127.0.0.1", "--port", String(server.address().port), "--udp"];
  execFileSync(command, [...target, ...args]);
  const [packet] = (await received) as [Buffer];
  // Facility user (1) and severity critical (2) as RFC 5424 counts them.
  expect(packet.toString()).toMatch(/^<10>.*CorvaneDesktop.*\[CRVD-SYS-9001\] FATAL Error: Down/s);
});

test("Windows gets the arguments of its event tool", () => {
  const { args } = buildNativeOsLogCommand(
    { level: "warn", message: "m".repeat(2_000) },
    { platform: "win32" },
  );
  expect(args.slice(0, -1)).toEqual([
    "/ID",
    "10",
    "/L",
    "APPLICATION",
    "/T",
    "WARNING",
    "/SO",
    "CorvaneDesktop",
    "/D",
  ]);
  expect(args.at(-1)).toHaveLength(900);
});

test("records what nothing caught and the loss of the shell's processes", () => {
  const { logger } = createLogger();
  const processLike = new EventEmitter();
  const shell = createFakeShell();
  installOsErrorLogging({ app: shell, processLike: processLike as never, logger });
  processLike.emit("uncaughtException", new Error("Broken"));
  processLike.emit("unhandledRejection", "why");
  shell.fire("page-gone", {});
  shell.fire("child-gone", { type: "GPU", reason: "crashed" });
  expect(logger.entries.map(({ level, message }) => [level, message])).toEqual([
    ["fatal", "Uncaught exception: Broken"],
    ["error", "Unhandled rejection: why"],
    ["error", "Renderer process gone: unknown"],
    ["error", "GPU process gone: crashed"],
  ]);
});

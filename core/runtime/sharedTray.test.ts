/*
 * Checks who is found to own the tray, when the shared one is started, and where its binary is
 * looked for. One test copies a system program under another tray's name and reads the real
 * process list. The others hand in a fixed listing or their own `exists`, so their results do not
 * depend on what runs or is installed on the machine.
 */
import { spawn } from "node:child_process";
import { copyFileSync, existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { settings } from "#node/settings.ts";
import { detectTrayOwner, ensureSharedTray, resolveTrayBinary } from "./sharedTray.ts";

function temporaryFolder() {
  const folder = mkdtempSync(join(tmpdir(), "tray-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

test("finds a running tray of the machine by its name", async () => {
  const other = settings.otherTrayProcesses[0];
  // The process list shows the name of the executed file, so a copy of `sleep` under this name
  // passes for the other tray.
  const binary = join(temporaryFolder(), other);
  copyFileSync("/bin/sleep", binary);
  const process = spawn(binary, ["30"], { stdio: "ignore" });
  onTestFinished(() => void process.kill());
  await vi.waitFor(() => expect(detectTrayOwner()).toBe("other"));
  expect(() => ensureSharedTray({ trayBinary: binary })).toThrow(
    "cannot start the shared tray while other owns the tray",
  );
});

const listing = (text: string) => () => text;

// Paths and capitals do not matter, the other tray wins when both run, and a listing that fails
// gives "unknown", not "none".
test.each([
  ["linux", listing("systemd\n/opt/Driftwell/DRIFTWELL-TRAY\n"), "shared"],
  ["linux", listing(`driftwell\n${settings.otherTrayProcesses[0]}\n`), "other"],
  ["linux", listing("node\nsleep\n"), "none"],
  ["win32", listing('"driftwell.exe","77","Console","1","9,000 K"\r\n'), "shared"],
  [
    "linux",
    () => {
      throw new Error("no ps");
    },
    "unknown",
  ],
])("on %s, case %#: the owner is %s", (platform, exec, owner) => {
  expect(detectTrayOwner({ platform, exec: exec as () => string })).toBe(owner);
});

test("starts the installed tray on its own, and says when there is none", async () => {
  const folder = temporaryFolder();
  const trayBinary = join(folder, "driftwell-tray");
  writeFileSync(trayBinary, `#!/bin/sh\ntouch '${folder}/started'\n`, { mode: 0o755 });
  const exec = listing("node\n");
  expect(ensureSharedTray({ exec, trayBinary })).toEqual({ action: "start", owner: "none" });
  await vi.waitFor(() => expect(existsSync(join(folder, "started"))).toBe(true));
  expect(() => ensureSharedTray({ exec })).toThrow("the shared tray is not installed");
  // A start that fails afterwards is not reported: the result tells what was attempted.
  expect(ensureSharedTray({ exec, trayBinary: join(folder, "gone") }).action).toBe("start");
});

test("looks for the tray in its place on each system, and only in the place that the user names", () => {
  const find = (env: NodeJS.ProcessEnv, platform: string, only?: string) =>
    resolveTrayBinary({ env, platform, home: "/home/ann", exists: (path) => !only || path === only });
  const usual = "/home/ann/.local/share/driftwell/tray/driftwell-tray";
  expect(find({}, "linux")).toBe(usual);
  expect(find({ XDG_DATA_HOME: "/data" }, "linux")).toBe("/data/driftwell/tray/driftwell-tray");
  // The usual place has a tray here, but a named place without one is not replaced by it.
  expect(find({ DRIFTWELL_TRAY_BINARY: "/gone" }, "linux", usual)).toBeUndefined();
  expect(find({}, "darwin")).toBe("/home/ann/Library/Application Support/Driftwell/tray/driftwell-tray");
});

/*
 * Plays a credential service on a private session bus that takes a question and never answers it,
 * then ends the bus.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import * as dbus from "dbus-next";
import { expect, onTestFinished, test, vi } from "vitest";
import { isDefaultKeyringLocked } from "./secretService.ts";

test("a question ends with the session bus, however long its user thinks", async () => {
  const folder = mkdtempSync(join(tmpdir(), "bus-"));
  const address = `unix:path=${join(folder, "bus")}`;
  const daemon = spawn("dbus-daemon", ["--session", "--nofork", "--print-address", `--address=${address}`], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  onTestFinished(() => {
    daemon.kill();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  await once(daemon.stdout, "data");
  // Must precede `sessionBus()` here and in the tested code, which both find the bus through this
  // variable.
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", address);
  const service = dbus.sessionBus();
  const asked = new Promise<void>((resolve) =>
    service.addMethodHandler(({ member }: dbus.Message) => {
      // Returning true marks the message as handled without a reply, so the caller stays waiting.
      if (member === "Get") resolve();
      return true;
    }),
  );
  await service.requestName("org.freedesktop.secrets", 0);

  // Not awaited yet, because only the daemon's end settles it.
  const answer = isDefaultKeyringLocked();
  await asked;
  daemon.kill();
  expect(await answer).toBe(false);
});

/**
 * What the built application costs while nobody uses it: window, core, daemon and service, signed in, with the chat
 * open and the caret in its composer.
 */
import { execFileSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect } from "@playwright/test";
import { createDriftwellIpcClient } from "#core/runtime/driftwellIpcClient.ts";
import { freePort, joinUp, refuseAnalytics } from "#e2e/cloudService.ts";
import { type ComputerOptions, createRoom, processesOf } from "#e2e/computers.ts";
import { type Row, within } from "./row.ts";
import { launchChromium } from "./web/chromium.ts";

/** The work of the start is over by then. Its last piece is each engine's collection of the start's garbage, at 110 s. */
const SETTLE_MS = 130_000;
/** Two passes of the account's sync at its default interval. */
const WATCH_MS = 60_000;
/** A point in the composer, at the window's usual size. */
const COMPOSER = "700 680";
const TICK_MS = 10;
const PATIENTLY = { timeout: 60_000 };

type Room = Awaited<ReturnType<typeof createRoom>>;

function readStat(pid: string) {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
    // The program's name stands in brackets and may hold spaces.
    const fields = stat
      .slice(stat.lastIndexOf(")") + 2)
      .split(" ")
      .map(Number);
    const ticks = fields.slice(11, 15).reduce((sum, part) => sum + part, 0);
    return [{ pid: Number(pid), parent: fields[1] ?? 0, ticks }];
  } catch {
    // It has ended meanwhile.
    return [];
  }
}

/** Chromium's helpers overwrite their environment, so they are found through their parents. */
function readCpuMs(home: string): number {
  const all = readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .flatMap(readStat);
  const own = new Set(processesOf(home).keys());
  for (const pid of own) for (const child of all) if (child.parent === pid) own.add(child.pid);
  return all.filter(({ pid }) => own.has(pid)).reduce((sum, { ticks }) => sum + ticks * TICK_MS, 0);
}

/** Leaves a computer that is signed in to an account of its own service, and switched off. Answers its home. */
async function signInOnce(room: Room, options: ComputerOptions, port: number): Promise<string> {
  const browser = await launchChromium();
  try {
    const computer = await room.startSignIn({ ...options, withService: true }, port);
    const context = await browser.newContext();
    await refuseAnalytics(context);
    const web = await context.newPage();
    const origin = `http://127.0.0.1:${port}`;
    await expect(() => web.request.get(`${origin}/health`)).toPass(PATIENTLY);
    const email = await joinUp(web, origin);
    await web.goto(computer.address);
    await web.getByRole("button", { name: "Authorize" }).click();
    await computer.page.getByText(email).waitFor();
    await computer.end();
    await expect.poll(() => processesOf(computer.home).size, PATIENTLY).toBe(0);
    return computer.home;
  } finally {
    await browser.close();
  }
}

/** No debugger looks into the window, so it is driven by keys. The usage ledger appears with its first call. */
async function openChat(usageLedger: string): Promise<void> {
  await expect.poll(() => existsSync(usageLedger), PATIENTLY).toBe(true);
  execFileSync("xdotool", "sleep 5 key ctrl+k sleep 1 type Cross-Vendor".split(" "));
  execFileSync("xdotool", "sleep 1 key Return sleep 2".split(" "));
  execFileSync("xdotool", `getactivewindow mousemove --window %1 ${COMPOSER} click 1`.split(" "));
}

export async function run(): Promise<Row[]> {
  const room = await createRoom();
  const port = await freePort();
  const options = { name: "idle", env: { CORVANE_CLOUD_PORT: String(port) } };
  let application: { end(): Promise<void> } | undefined;
  try {
    const home = await signInOnce(room, options, port);
    const usageLedger = join(home, ".config/corvane-desktop/usage-telemetry.json");
    rmSync(usageLedger);
    application = room.startBuilt(options);
    await openChat(usageLedger);

    await sleep(SETTLE_MS);
    const before = readCpuMs(home);
    await sleep(WATCH_MS);
    const share = (readCpuMs(home) - before) / WATCH_MS;

    const daemon = createDriftwellIpcClient({
      endpoint: join(home, "daemon.sock"),
      tokenPath: join(home, "daemon-token"),
    });
    expect(await daemon.request("GET_DAEMON_STATUS")).toMatchObject({
      syncEnabled: true,
      accountReachable: true,
    });
    await application.end();
    expect(readFileSync(usageLedger, "utf8"), "the chat was open").toContain("commands.state");
    return [within("Idle and signed in: share of one core", share * 100, 1, "%")];
  } finally {
    await application?.end();
    await room.end();
  }
}

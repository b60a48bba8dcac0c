/** What the whole application costs while nobody uses it: window, core, daemon and service, signed in. */
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { joinUp, refuseAnalytics, startCloudService } from "../e2e/cloudService.ts";
import { createRoom, processesOf } from "../e2e/computers.ts";
import { type Row, within } from "./row.ts";
import { launchChromium } from "./web/chromium.ts";

/** The work of the start, such as fetching every screen and the first sync, is over by then. */
const SETTLE_MS = 20_000;
/** Two passes of the account's sync at its default interval. */
const WATCH_MS = 60_000;
const TICK_MS = 10;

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

export async function run(): Promise<Row[]> {
  const room = await createRoom();
  // With the computer's home in its environment, the service is counted among that computer's processes.
  const service = await startCloudService({ HOME: `${room.folder}/idle/` });
  const browser = await launchChromium();
  try {
    const computer = await room.startSignIn({ name: "idle" }, service.port);
    const context = await browser.newContext();
    await refuseAnalytics(context);
    const web = await context.newPage();
    await joinUp(web, service.origin);
    await web.goto(computer.address);
    await web.getByRole("button", { name: "Authorize" }).click();
    await computer.page.getByRole("button", { name: "Chat", exact: true }).first().click();
    await computer.page.getByLabel("Message Corvane").waitFor();
    await context.close();

    await sleep(SETTLE_MS);
    const before = readCpuMs(computer.home);
    await sleep(WATCH_MS);
    const share = (readCpuMs(computer.home) - before) / WATCH_MS;
    return [within("Idle and signed in: share of one core", share * 100, 1, "%")];
  } finally {
    await browser.close();
    await room.end();
    await service.end();
  }
}

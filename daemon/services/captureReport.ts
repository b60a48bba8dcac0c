/** Tells the account which developer tools of this computer hand their conversations over. No word of them leaves it. */
import { hostname } from "node:os";
import { isoDate } from "#node/commands.ts";
import { listHookedTools } from "#node/developerTools.ts";
import type { History } from "#node/history/history.ts";
import type { AccountSync, SyncPass } from "./accountSync.ts";
import type { Documents } from "./documents.ts";
import type { Privacy } from "./privacy.ts";

const REPORTED = "capture-report";
/** The account needs no minute of it. */
const hourOf = (time: number) => `${isoDate(time).slice(0, 13)}:00:00.000Z`;

export function createCaptureReport({
  documents,
  history,
  privacy,
  accountSync,
  now,
}: {
  documents: Documents;
  history: Pick<History, "captureActivity">;
  privacy: Pick<Privacy, "mayCapture">;
  accountSync: Pick<AccountSync, "addStep">;
  now: () => number;
}): void {
  async function run({ ask }: SyncPass): Promise<void> {
    const activity = new Map(history.captureActivity(now()).map(({ tool, lastAt }) => [tool, lastAt]));
    const state: "healthy" | "paused" = privacy.mayCapture() ? "healthy" : "paused";
    const tools = listHookedTools().map((id) => {
      const lastAt = activity.get(id);
      return { id, state, ...(lastAt && { last_event_at: hourOf(lastAt) }) };
    });
    const body = { device: hostname().slice(0, 80) || "a computer", tools };
    // The first one also names this computer in the account's list of devices.
    if (documents.get(REPORTED, "") === JSON.stringify(body)) return;
    await ask("PUT /v1/capture/sources", { body });
    documents.set(REPORTED, JSON.stringify(body));
  }

  accountSync.addStep({
    name: "the capture hooks",
    run,
    forget() {
      if (documents.get(REPORTED, "")) documents.set(REPORTED, "");
    },
  });
}

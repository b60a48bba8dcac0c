/** For tests: a service with a shared key for a local vendor, an account with a project, and a way to kill the service. */
import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { openDatabase } from "#node/database.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import type { ServiceOptions } from "../../../context.ts";
import { createScheduler } from "../../../services/scheduler.ts";
import { register, startTestCloud } from "../../../testing/testCloud.ts";

export const WORK = "/v1/work-management";
export const KEYS_WITH_SEARCH = {
  CORVANE_VENDOR_KEY_OPENAI: TEST_KEY,
  CORVANE_VENDOR_KEY_PERPLEXITY: TEST_KEY,
};
export const toolCall = (tool: string, input: object = {}) => JSON.stringify({ tool, input });
export const noteCall = (content: string) => toolCall("write_workspace_note", { title: "Geese", content });

export async function startWorkScene(options: Partial<ServiceOptions> = {}) {
  const vendors = await startTestVendors();
  const settings = {
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY },
    ...options,
  };
  const cloud = startTestCloud(settings);
  onTestFinished(() => cloud.close().then(vendors.stop));
  const ada = await register(cloud, "ada@example.org");
  const projectId: string = (await ada.post("/v1/projects", { title: "Farm" })).body.project.id;

  const signIn = async (service: typeof cloud) => {
    const browser = service.browser();
    await browser.post("/v1/auth/login", { email: ada.email, authKeyHex: ada.authKeyHex });
    return browser;
  };

  return {
    cloud,
    vendors,
    ada,
    projectId,
    project: `${WORK}/projects/${projectId}`,
    addTask: async (title: string) =>
      (await ada.post(`${WORK}/projects/${projectId}/items`, { title })).body.item,

    /** Sets the clock, runs what is due, and gives a browser whose session is fresh. */
    async runDueAt(time: string) {
      cloud.clock.now = Date.parse(time);
      await cloud.use(createScheduler).runDue();
      return signIn(cloud);
    },

    /** A second service on the data as it stands on the disk at this moment: what a kill would leave. */
    async restartAfterKill(now = cloud.clock.now) {
      const folder = join(cloud.folder, "killed");
      openDatabase(folder, "empty.sqlite").close();
      cloud.db.prepare("VACUUM INTO ?").run(join(folder, "cloud.sqlite"));
      copyFileSync(join(cloud.folder, "master.key"), join(folder, "master.key"));
      const db = openDatabase(folder, "cloud.sqlite");
      const next = startTestCloud({ ...settings, db, now: () => now });
      onTestFinished(() => next.close().then(() => void db.close()));
      await next.use(createScheduler).runDue();
      return signIn(next);
    },
  };
}

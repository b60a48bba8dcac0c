/** Writes the data folder of a service whose one account has been used for years, or for a week. */
import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { DAY_MS } from "#common/periods.ts";
import { createConversations } from "#service/services/conversations/conversations.ts";
import { createAssertions } from "#service/services/memories/assertions.ts";
import { createRecall } from "#service/services/recall/recall.ts";
import { register, startTestCloud } from "#service/testing/testCloud.ts";
import { testKeys } from "#tests/accountKeys.ts";
import { madeUpVector, prose } from "./prose.ts";

/**
 * Fills a test cloud with one account's projects, conversations and memories and then copies its
 * database and its master key into `folder`. Projects come first, because conversations refer to
 * their ids. Vectors are made up instead of computed, which keeps a large account quick to write.
 * The copies are taken last, once recall has settled, and the cloud is closed whether or not all
 * went well.
 */
export interface Use {
  readonly conversations: number;
  readonly memories: number;
  readonly projects: number;
}

export const EMAIL = "ada@example.org";
const MESSAGES = 8;
const TOOLS = ["claude", "chatgpt", "gemini", "dw-web"];

export async function writeYears(folder: string, use: Use): Promise<void> {
  const { conversations, memories, projects } = use;
  const cloud = startTestCloud({ sentenceModel: { embed: async () => madeUpVector(), close() {} } });
  try {
    const { proof, vendorKey } = await testKeys();
    const account = await register(cloud, EMAIL, proof);
    await account.post("/v1/byok/openai", vendorKey);
    const projectIds: string[] = [];
    for (let at = 0; at < projects; at++)
      projectIds.push((await account.post("/v1/projects", { title: `${prose(2)} ${at}` })).body.project.id);
    const history = cloud.use(createConversations);
    // Reckoned from the machine's clock, so the newest conversations are recent whenever this is
    // run.
    const begun = Date.now() - 3 * 365 * DAY_MS;
    for (let at = 0; at < conversations; at++) {
      // Spreads them evenly and in order of age: 300 conversations lie 3.65 days apart, the first
      // three years back and the last one step before now.
      const time = begun + (3 * 365 * DAY_MS * at) / conversations;
      // Eight messages a minute apart, questions of 20 words and answers of 120, make 560 words a
      // conversation.
      const messages = Array.from({ length: MESSAGES }, (_, turn) => ({
        role: turn % 2 ? "assistant" : "user",
        content: prose(turn % 2 ? 120 : 20),
        timestamp: new Date(time + turn * 60_000).toISOString(),
      }));
      const record = { title: `${prose(4)} ${at}`, messages, updated_at: new Date(time).toISOString() };
      // Every third conversation goes to a project. With four projects, numbers 0, 3, 6 and 9 go
      // to projects 0, 3, 2 and 1.
      history.save(
        account.id,
        {
          title: record.title,
          encrypted: false,
          blob: JSON.stringify(record),
          tool: TOOLS[at % TOOLS.length] as string,
          projectId: at % 3 === 0 ? projectIds[at % projects] : null,
        },
        time,
      );
    }
    for (let at = 0; at < memories; at++)
      cloud.use(createAssertions).remember(account.id, { content: prose(12) });
    await cloud.use(createRecall).settle();
    // SQLite writes a complete copy while the database is still open. It refuses a target that
    // already has content, so `folder` must not hold an earlier copy.
    cloud.db.exec(`VACUUM INTO '${join(folder, "cloud.sqlite")}'`);
    copyFileSync(join(cloud.folder, "master.key"), join(folder, "master.key"));
  } finally {
    await cloud.close();
  }
}

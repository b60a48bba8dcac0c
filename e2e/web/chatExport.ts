/** Another assistant's export with 25 conversations, of which "Chat 3" speaks of a night train and holds `STATED_FACT`. */
import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export const STATED_FACT = "I visit my sister in Husum each spring.";

const conversation = (at: number) => ({
  id: `c${at}`,
  title: `Chat ${at}`,
  create_time: 1_700_000_000 + at,
  update_time: 1_700_000_000 + at,
  mapping: {
    answer: {
      parent: "question",
      message: {
        author: { role: "assistant" },
        create_time: 1,
        content: { parts: [at === 3 ? "Take the night train." : "Gladly."] },
      },
    },
    question: {
      message: {
        author: { role: "user" },
        create_time: 2,
        content: { parts: [at === 3 ? `Question 3. ${STATED_FACT}` : `Question ${at}`] },
      },
    },
  },
});

/** A split export, packed by another program than the library that reads it. */
export function packExport(folder: string): string {
  mkdirSync(folder, { recursive: true });
  const all = Array.from({ length: 25 }, (_, at) => conversation(at));
  const files = {
    "shared_conversations.json": [],
    "conversations-001.json": all.slice(20),
    "conversations-000.json": all.slice(0, 20),
  };
  for (const [name, content] of Object.entries(files))
    writeFileSync(join(folder, name), JSON.stringify(content));
  execFileSync("python3", ["-m", "zipfile", "-c", "export.zip", ...Object.keys(files)], { cwd: folder });
  return join(folder, "export.zip");
}

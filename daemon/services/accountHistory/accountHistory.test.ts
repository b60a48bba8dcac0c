import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { ACCOUNT_COPY_PREFIX } from "#common/desktopChats.ts";
import { openDatabase } from "#node/database.ts";
import { createHistory } from "#node/history/history.ts";
import { createDocuments } from "../documents.ts";
import { createAccountHistory } from "./accountHistory.ts";

test("a sign-out removes the account's conversations although a hook writes at that moment", () => {
  const folder = mkdtempSync(join(tmpdir(), "account-history-"));
  const [db, hook] = [openDatabase(folder), openDatabase(folder)];
  onTestFinished(() => {
    for (const each of [hook, db]) each.close();
    rmSync(folder, { recursive: true });
  });
  hook.exec("PRAGMA busy_timeout = 0; CREATE TABLE captured (text TEXT)");
  const history = createHistory(db);
  const head = {
    id: `${ACCOUNT_COPY_PREFIX}a`,
    tool: "web",
    title: "",
    timestamp: 1,
    source: "cloud",
  } as const;
  history.append(head, [{ role: "user", content: "Twelve geese" }]);
  const documents = createDocuments(db);
  documents.set("account-history", { cursor: 1, isEndToEnd: false, isManualOnly: false });

  let signOut = () => {};
  createAccountHistory({
    ...{ db, documents },
    history: {
      ...history,
      listIds(prefix: string) {
        const ids = history.listIds(prefix);
        try {
          hook.exec("INSERT INTO captured VALUES ('A prompt')");
        } catch {
          // The hook's program waits until the database is free.
        }
        return ids;
      },
    },
    privacy: { settings: () => ({}), onChange: () => {} },
    projects: { isOwn: () => false },
    choicesSync: { sync: async () => {} },
    accountSync: { addStep: ({ forget }: { forget: () => void }) => (signOut = forget) },
  } as unknown as Parameters<typeof createAccountHistory>[0]);
  signOut();
  expect(history.get(head.id)).toBeUndefined();
});

/** Uploads a conversation as the web app does, for tests and samples. */
import type { TestAccount } from "../../../testing/testCloud.ts";

export interface TestConversation {
  readonly id: string;
  readonly title?: string;
  readonly tool?: string;
  readonly question?: string;
  readonly answer?: string;
  readonly projectId?: string;
  /** Further fields of the record. */
  readonly record?: object;
}

export function uploadConversation(account: Pick<TestAccount, "post">, given: TestConversation) {
  const { id, title = id, tool = "dw-web", question = title, answer = "Certainly." } = given;
  const messages = [
    { role: "user", content: question },
    { role: "assistant", content: answer, ...(tool === "dw-web" && { vendor: "openai", model: "gpt-4o" }) },
  ];
  return account.post("/v1/sync/upload", {
    conversationId: id,
    tool,
    title,
    storageMode: "standard",
    encrypted: false,
    blob: JSON.stringify({ tool, title, messages, ...given.record }),
    teskProjectId: given.projectId,
  });
}

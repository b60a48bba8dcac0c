import { expect, onTestFinished, test } from "vitest";
import { register, startTestCloud } from "../testing/testCloud.ts";

test("an export has small and large conversations as they were saved", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const ada = await register(cloud, "ada@example.org");
  const blobs = ["Geese fly south. ", '他住在北京市。\n"'.repeat(100_000)].map((content) =>
    JSON.stringify({ messages: [{ role: "user", content }] }),
  );
  for (const [at, blob] of blobs.entries())
    await ada.post("/v1/sync/upload", { conversationId: `c${at}`, tool: "claude", blob });
  const { conversations } = (await ada.get("/v1/auth/export")).body;
  expect(conversations).toHaveLength(2);
  expect(conversations).toEqual(
    expect.arrayContaining(
      blobs.map((blob, at) => expect.objectContaining({ id: `c${at}`, encrypted: false, blob })),
    ),
  );
});

import { expect, onTestFinished, test } from "vitest";
import { register, startTestCloud } from "../../testing/testCloud.ts";

test("threads read large uploads and documents, and refuse as the service itself does", async () => {
  const cloud = startTestCloud({ heavyThread: new URL("thread.ts", import.meta.url) });
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  const messages = [{ role: "user", content: "Die Tür klemmt. ".repeat(100_000) }];
  const upload = { conversationId: "large", tool: "claude", blob: JSON.stringify({ messages }) };
  const send = (body: object) =>
    user.send("POST", "/v1/sync/upload", body, {
      "content-length": String(Buffer.byteLength(JSON.stringify(body))),
    });
  expect((await send(upload)).status).toBe(200);
  expect((await user.get("/v1/sync/conversation/large")).body.blob).toBe(upload.blob);

  const many = await send({ ...upload, more: Array(200_000).fill(1) });
  expect([many.status, many.body.error]).toEqual([413, "too_large"]);

  const validate = async (yaml: string) => (await user.post("/v1/dwp/validate", { yaml })).body.errors;
  expect(await validate(`kind: policy\n${"# long\n".repeat(1_000)}kind: policy`)).toEqual([
    'The key "kind" stands twice.',
  ]);
  expect(await validate(`kind: none\n${"# long\n".repeat(1_000)}`)).toContain(
    '"kind" must be one of: policy, guideline, playbook, strategy.',
  );
});

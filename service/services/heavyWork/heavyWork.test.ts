import { expect, onTestFinished, test, vi } from "vitest";
import { register, startTestCloud } from "../../testing/testCloud.ts";
import { heavyTasks } from "./tasks.ts";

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

test("a pattern that only came after slow ones is never reported as one that can't run", () => {
  let time = 0;
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (time += 2_000));
  onTestFinished(() => clock.mockRestore());
  const readAhead = () => heavyTasks.readAhead([], { patterns: ["slow", "RECORD-\\d+"] });
  expect(readAhead).toThrow('The patterns took too long to check, up to "RECORD-\\d+".');
});

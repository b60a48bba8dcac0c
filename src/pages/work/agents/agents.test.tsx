import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { MyAgents } from "./MyAgents.tsx";

test("what two devices change of one agent both holds, with its schedule", async () => {
  const { account } = await startTestService();
  const fields = {
    name: "Keeper",
    instructions: "Feed the geese.",
    scheduleCron: "0 8 * * *",
    scheduleTz: "UTC",
  };
  const { definition } = (await account.post("/v1/agents/definitions", fields)).body;
  const change = (body: object) => account.patch(`/v1/agents/definitions/${definition.id}`, body);
  const stored = async () => (await account.get("/v1/agents/definitions")).body.definitions[0];

  renderPage(<MyAgents overview={undefined} advanced onChanged={() => {}} />);
  await press(/^Edit/);
  fireEvent.change(screen.getByLabelText(/^Name/), { target: { value: "Goose keeper" } });
  await change({ instructions: "Feed and count the geese." });
  fireEvent.change(screen.getByLabelText("Run automatically"), { target: { value: "hourly" } });
  await press("Save agent");
  await expect.poll(stored).toMatchObject({
    name: "Goose keeper",
    instructions: "Feed and count the geese.",
    scheduleCron: "0 * * * *",
  });
});

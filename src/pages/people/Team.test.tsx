import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { renderPage, startTestService } from "#tests/testService.tsx";
import Team from "./Team.tsx";

test("the policies can be saved neither after a failed read nor with an empty cap", async () => {
  const { account, fail } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  const path = `/v1/teams/${team.id}/locked-fields`;
  await account.put(path, { max_tokens: 500, apply_policy: true });
  const mend = fail(`GET ${path}`);
  renderPage(<Team />);
  fireEvent.click(await screen.findByRole("tab", { name: "Policies" }));
  const saveAll = () => screen.findByRole<HTMLButtonElement>("button", { name: "Save all" });
  expect((await saveAll()).disabled).toBe(true);

  mend();
  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  const cap = await screen.findByRole("spinbutton");
  fireEvent.change(cap, { target: { value: "" } });
  expect((await saveAll()).disabled).toBe(true);
  expect((await account.put(path, { max_tokens: 0 })).status).toBe(400);
  fireEvent.change(cap, { target: { value: "600" } });
  fireEvent.click(await saveAll());
  await screen.findByText("Saved!");
  expect((await account.get(path)).text).toBe('{"locked_fields":{"max_tokens":600,"apply_policy":true}}');
});

/** The account's projects, changed in the desktop window and in the web app at once. */
import { expect, test } from "vitest";
import { createProjectWorkspaceProvider } from "#core/runtime/projectWorkspace.ts";
import { startSignedIn } from "./testing/computers.ts";

test("the window's changes of a project keep those of the web app, and never write over its instructions", async () => {
  const { daemon, browser } = await startSignedIn();
  const window = createProjectWorkspaceProvider(daemon.client);
  const { id } = await window.create({ title: "Geese", systemPrompt: "Count them.", memoryScopeIds: ["a"] });
  const path = `/v1/projects/${id}`;
  const read = async () =>
    (await browser.get("/v1/projects")).body.projects.find((project: { id: string }) => project.id === id);

  await browser.patch(path, { system_prompt: "Count them twice.", memory_scope_ids: ["a", "b"] });
  await window.update({ id, title: "Grey geese", memoryScopeIds: ["a", "c"] });
  expect(await read()).toMatchObject({ title: "Grey geese", system_prompt: "Count them twice." });
  expect((await read()).memory_scope_ids.toSorted()).toEqual(["a", "b", "c"]);

  await browser.patch(path, { system_prompt: "Feed them." });
  await expect(window.update({ id, systemPrompt: "Name them." })).rejects.toThrow("changed elsewhere");
  expect(await read()).toMatchObject({ system_prompt: "Feed them." });
  // The window has shown the other text by now.
  await window.update({ id, systemPrompt: "Name them." });
  expect(await read()).toMatchObject({ system_prompt: "Name them." });
});

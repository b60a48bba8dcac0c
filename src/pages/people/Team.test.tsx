/*
 * Runs the team page against a test service, with further accounts that act through requests of
 * their own while the page is open. Most of the setup goes round the page: teams are made by
 * request, and members are added directly in the service's own data. The tests then click through
 * the tabs and check the screen, the stored state or both. The chosen workspace is shared between
 * tests, so it is set back before each one.
 */
import { fireEvent, screen } from "@testing-library/react";
import { beforeEach, expect, test } from "vitest";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createAccountPeople } from "#service/services/people.ts";
import { register } from "#service/testing/testCloud.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { keepDraft } from "../../lib/drafts/draftStore.ts";
import { chooseWorkspace } from "../../lib/stores/workspace.ts";
import Team from "./Team.tsx";

// "personal" is no team's id, so the page falls back on its own order of choice and not on the
// team an earlier test picked.
beforeEach(() => chooseWorkspace("personal"));

// Both halves guard the same button: saving after a failed read would write over unknown locks,
// and an empty cap is no number.
test("the policies can be saved neither after a failed read nor with an empty cap", async () => {
  const { account, fail } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  const path = `/v1/teams/${team.id}/locked-fields`;
  // Stored before the page opens, so that a wrong save would have something to lose.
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
  // The service refuses a cap of 0 by itself, whatever the page allows.
  expect((await account.put(path, { max_tokens: 0 })).status).toBe(400);
  fireEvent.change(cap, { target: { value: "600" } });
  fireEvent.click(await saveAll());
  await screen.findByText("Saved!");
  // The raw text is compared, so 600 must be a number and not a string, `apply_policy` must have
  // survived, and no further field may have crept in.
  expect((await account.get(path)).text).toBe('{"locked_fields":{"max_tokens":600,"apply_policy":true}}');
});

test("the page opens the user's own team or the chosen one, makes another, and lets a member leave", async () => {
  const { account, cloud } = await startTestService();
  await account.post("/v1/teams", { name: "Library" });
  const ben = await register(cloud, "ben@example.org");
  const { team } = (await ben.post("/v1/teams", { name: "Farm" })).body;
  // Adds members straight in the service, which spares the test the invitation.
  const { members } = cloud.use(createAccountPeople);
  members.add(team.id, account.id, "admin");
  await account.post(`/v1/teams/${team.id}/keys/openai`, { key: "sk-ada" });
  // The key is entered as admin and the role lowered afterwards. The account thus leaves as a
  // plain member with a key of its own still in the team.
  members.changeRole(ben.id, team.id, account.id, "member");

  const page = renderPage(<Team />);
  await screen.findByRole("heading", { name: "Library" });
  // A member of the next team has no such tab.
  fireEvent.click(screen.getByRole("tab", { name: "Keys" }));
  // The Keys tab is open at this moment, but a member has none. The page must fall back on
  // Members, where the test finds the button for leaving.
  fireEvent.change(screen.getByLabelText("Team shown"), { target: { value: team.id } });
  await screen.findByRole("heading", { name: "Farm" });
  // The name ends in the team's id. Once that team is gone from the list, the page counts the
  // draft as lost and shows its text, which is checked after leaving.
  keepDraft(`team-fact:${team.id}`, "The gate sticks.");
  fireEvent.click(await screen.findByRole("button", { name: "Leave team" }));
  screen.getByText(/^The key for OpenAI that you have entered stays with the team/);
  // The open confirmation has a button of the same name, so a query for a single one would throw.
  // The first in document order is pressed.
  fireEvent.click(screen.getAllByRole("button", { name: "Leave team" })[0] as HTMLElement);
  await screen.findByRole("heading", { name: "Library" });
  screen.getByText("The gate sticks.");
  // Only the team's creator remains, which shows that the service took the leaving in and not just
  // the page.
  expect((await ben.get(`/v1/teams/${team.id}/members`)).body.members).toHaveLength(1);

  page.unmount();
  // The `new` in the address opens the form although the account already has a team. The old page
  // is unmounted first, so that its headings can't answer for the new one.
  renderPage(<Team />, { at: "/app/team?new" });
  fireEvent.change(await screen.findByLabelText(/^Team name/), { target: { value: "Harbour" } });
  fireEvent.click(screen.getByRole("button", { name: "Create team" }));
  await screen.findByRole("heading", { name: "Harbour" });
});

test("a team's key is saved only once its vendor takes it", async () => {
  const { account } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  const path = `/v1/teams/${team.id}/keys`;
  // The label marks this key: as long as "Good" is stored, nothing has replaced it.
  await account.post(`${path}/anthropic`, { key: TEST_KEY, label: "Good" });
  renderPage(<Team />);
  fireEvent.click(await screen.findByRole("tab", { name: "Keys" }));
  // The button's name depends on whether a key is stored already, so the pattern takes both.
  const save = (key: string) => {
    fireEvent.change(screen.getByLabelText("API key"), { target: { value: key } });
    fireEvent.click(screen.getByRole("button", { name: /^(Save|Replace) key/ }));
  };
  save("mistyped");
  await screen.findByText(/^Anthropic did not accept this key/);
  // The refused key must leave the old one in place, which a save before the check would not.
  expect((await account.get(path)).body.keys).toMatchObject([{ label: "Good" }]);
  save(TEST_KEY);
  // The form sends no label, so null proves the replacement. The stored state is polled because
  // the test waits for no text on the page after this save.
  await expect.poll(async () => (await account.get(path)).body.keys).toMatchObject([{ label: null }]);
});

test("whoever invites others to a service on this computer reads that nobody elsewhere can join", async () => {
  const { account } = await startTestService();
  await account.post("/v1/teams", { name: "Family" });
  renderPage(<Team />);
  await screen.findByText(/^The invitation opens on this computer only/);
});

// The question is opened while two people are in the team, and the other one deletes their account
// before it is answered. What the dialog said is then out of date.
test("whoever is the last one by now doesn't leave the team unawares", async () => {
  const { account, cloud } = await startTestService();
  const ben = await register(cloud, "ben@example.org");
  const { team } = (await ben.post("/v1/teams", { name: "Farm" })).body;
  cloud.use(createAccountPeople).members.add(team.id, account.id, "member");
  renderPage(<Team />);
  fireEvent.click(await screen.findByRole("button", { name: "Leave team" }));
  await ben.delete("/v1/auth/me", { confirm: "DELETE" });
  fireEvent.click(screen.getAllByRole("button", { name: "Leave team" })[0] as HTMLElement);
  // The leaving is held up and explained, and the team is still in the account's list.
  await screen.findByText(/^You are still a member/);
  expect((await account.get("/v1/teams")).body.teams).toMatchObject([{ id: team.id }]);
});

test("locks that two administrators save at the same time both hold", async () => {
  const { account } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  renderPage(<Team />);
  fireEvent.click(await screen.findByRole("tab", { name: "Policies" }));
  fireEvent.click(await screen.findByRole("checkbox", { name: "Max tokens per response" }));
  // Stored after the page has read the locks, so the page doesn't know of it when it saves.
  // Sending the whole set as the page knows it would drop `save_history`.
  await account.put(`/v1/teams/${team.id}/locked-fields`, { save_history: true });
  fireEvent.click(screen.getByRole("button", { name: "Save all" }));
  await screen.findByText("Saved!");
  // The test types no cap, so any number will do. What counts is that both locks are there.
  expect((await account.get(`/v1/teams/${team.id}/locked-fields`)).body.locked_fields).toMatchObject({
    save_history: true,
    max_tokens: expect.any(Number),
  });
});

// Removing a member ends only their place in the team. The dialog has to say so before the click,
// and the test reads its text without confirming.
test("an operator who takes somebody out of a team learns that the account goes on, and what its end deletes", async () => {
  const { account, cloud } = await startTestService();
  const ben = await register(cloud, "ben@example.org");
  const { team } = (await account.post("/v1/teams", { name: "Farm" })).body;
  cloud.use(createAccountPeople).members.add(team.id, ben.id, "guest");
  renderPage(<Team />);
  fireEvent.click(await screen.findByRole("button", { name: "Remove" }));
  const { textContent } = await screen.findByRole("alertdialog");
  expect(textContent).toContain("Their account on this service stays");
  expect(textContent).toContain("deletes their conversations, memory and files for good");
});

// The memory is written by the team's creator, so that the viewer has an entry that could carry a
// button for removing it.
test("a viewer finds nothing to type in on the team's page", async () => {
  const { account, cloud } = await startTestService();
  const ben = await register(cloud, "ben@example.org");
  const { team } = (await ben.post("/v1/teams", { name: "Farm" })).body;
  cloud.use(createAccountPeople).members.add(team.id, account.id, "viewer");
  await ben.post(`/v1/teams/${team.id}/memory`, { content: "The floor is oak" });
  renderPage(<Team />);
  fireEvent.click(await screen.findByRole("tab", { name: "Memory" }));
  await screen.findByText("The floor is oak");
  // Checked only after the entry has appeared. On a page still loading, the missing buttons would
  // prove nothing.
  expect(screen.queryByRole("button", { name: /Add|Remove/ })).toBeNull();
  fireEvent.click(screen.getByRole("tab", { name: "Projects" }));
  await screen.findByText("No projects yet");
  expect(screen.queryByRole("textbox")).toBeNull();
});

// The account is an administrator here but not the owner, so the rules that hold are somebody
// else's, and the page must say whose.
test("an administrator reads whose rules hold for the team before they lock them on", async () => {
  const { account, cloud } = await startTestService();
  const boss = await register(cloud, "boss@example.org");
  const { team } = (await boss.post("/v1/teams", { name: "Office" })).body;
  cloud.use(createAccountPeople).members.add(team.id, account.id, "admin");
  renderPage(<Team />);
  fireEvent.click(await screen.findByRole("tab", { name: "Policies" }));
  await screen.findByText(/the policies in the library of the team's owner hold for all members/);
});

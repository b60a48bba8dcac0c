/*
 * Renders the group page against a test service and checks what happens when a thread is deleted,
 * a member is removed or a member leaves. In each test the first account makes a group through the
 * API and adds a second one, Ben, who then signs in and sees the page. Sign-in has to come before
 * rendering, as the page shows what the signed-in user may do. Calls through `account` and `ben`
 * go past the page and stand for what happens elsewhere.
 */
import { act, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { register } from "#service/testing/testCloud.ts";
import { collectEventStreams } from "#tests/eventStreams.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import GroupDetail from "./GroupDetail.tsx";

test("whoever wrote a thread takes it back, also out of the feed", async () => {
  const { account, cloud, signInAs } = await startTestService();
  const ben = await register(cloud, "ben@example.org");
  const { group } = (await account.post("/v1/social/groups", { name: "Readers", description: "" })).body;
  await account.post(`/v1/social/groups/${group.id}/members`, { userId: ben.id });
  const write = (author: typeof ben, title: string) =>
    author.post(`/v1/social/groups/${group.id}/threads`, { title, content: "The sea?" });
  // One thread by each member, so that the test can tell the deleted one from the one that has to
  // remain.
  await write(account, "Autumn list");
  await write(ben, "Ben's illness");
  await signInAs(ben);
  renderPage(<GroupDetail />, { at: `/${group.id}`, path: ":groupId" });
  await press("Delete thread");
  await press("Confirm");
  await waitFor(() => expect(screen.queryByText("Ben's illness")).toBeNull());
  screen.getByText("Autumn list");
  // The feed is read as the other member and searched as raw text, so the title would be found in
  // whichever field it stood.
  expect((await account.get("/v1/social/feed")).text).not.toContain("illness");
});

test("an open group closes for who is removed, and what they had typed stays to be copied", async () => {
  // Called before the page renders, so that the stream which the page opens is collected.
  const streams = collectEventStreams();
  const { account, cloud, signInAs } = await startTestService();
  const ben = await register(cloud, "ben@example.org");
  const { group } = (await account.post("/v1/social/groups", { name: "Readers", description: "" })).body;
  const members = `/v1/social/groups/${group.id}/members`;
  await account.post(members, { userId: ben.id });
  await account.post(`/v1/social/groups/${group.id}/threads`, { title: "Autumn list", content: "The sea?" });
  await signInAs(ben);
  renderPage(<GroupDetail />, { at: `/${group.id}`, path: ":groupId" });
  await screen.findByText("The sea?");
  await press("New thread");
  await userEvent.type(screen.getByLabelText("Title"), "Half a title");

  // The removal goes past the page. Firing `onopen` by hand is what makes the page catch up and
  // find the group gone.
  await account.delete(`${members}/${ben.id}`);
  await act(async () => streams[0]?.onopen?.(new Event("open")));
  await screen.findByText("Group not found");
  // The half-typed title has to outlast the form it was typed in, while the group's threads must
  // no longer be readable.
  screen.getByText("Half a title");
  expect(screen.queryByText("The sea?")).toBeNull();
});

test("whoever leaves a group reads first that their words stay, which they can't delete afterwards", async () => {
  const { account, cloud, signInAs } = await startTestService();
  const ben = await register(cloud, "ben@example.org");
  const { group } = (await account.post("/v1/social/groups", { name: "Family", description: "" })).body;
  const path = `/v1/social/groups/${group.id}`;
  await account.post(`${path}/members`, { userId: ben.id });
  const { thread } = (await ben.post(`${path}/threads`, { title: "Mia", content: "Her letter" })).body;
  await signInAs(ben);
  renderPage(<GroupDetail />, { at: `/${group.id}`, path: ":groupId" });
  await press("Leave group");
  screen.getByText(/stays for the others/);
  // Ben leaves through the API, not by the button. His own thread then answers 404, which is what
  // the question on the page has warned of.
  await ben.delete(`${path}/members/${ben.id}`);
  expect((await ben.delete(`${path}/threads/${thread.id}`)).status).toBe(404);
});

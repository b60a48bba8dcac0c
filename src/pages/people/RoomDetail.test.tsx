/*
 * Renders the room pages against a test service, and at the end the message stream alone. The
 * tests cover what a room shows after messages are written or deleted elsewhere, who may write and
 * delete, the private aside, and how people enter and leave a space. Most make a team or space
 * through the API, take its first room, and render the page at that address. Event streams are
 * collected and fired by hand, so a test decides when the page hears of something. Data set up
 * through the API or `createAccountPeople` has to exist before the page that shows it is rendered.
 */
import { act, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test, vi } from "vitest";
import { createAccountPeople } from "#service/services/people.ts";
import { register } from "#service/testing/testCloud.ts";
import { collectEventStreams } from "#tests/eventStreams.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import RoomDetail from "./RoomDetail.tsx";
import Rooms from "./Rooms.tsx";
import { RoomStream } from "./rooms/RoomStream.tsx";

// The account ends up in two teams called "Library", its own and Ben's, and in a single "Garden".
// An owner is named only where the names collide.
test("two teams of one name say whose they are", async () => {
  const { account, cloud } = await startTestService();
  const ben = await register(cloud, "ben@example.org");
  const { team } = (await ben.post("/v1/teams", { name: "Library" })).body;
  // Adds the member directly in the service, which spares the test an invitation.
  cloud.use(createAccountPeople).members.add(team.id, account.id, "member");
  for (const name of ["Library", "Garden"]) await account.post("/v1/teams", { name });
  renderPage(<Rooms />);
  await screen.findByText("Team of @ben");
  screen.getByText("Team of @ada");
  expect(screen.getByText("Garden").parentElement?.textContent).toBe("GardenTeam");
});

test("what others wrote just before the own message is there too, in its place", async () => {
  const { account, cloud } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  // A new team already has a room, so the test creates none.
  const [room] = (await account.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  const ben = await register(cloud, "ben@example.org");
  cloud.use(createAccountPeople).members.add(team.id, ben.id, "member");
  const write = (content: string) => ben.post(`/v1/rooms/room/${room.id}/entries`, { content });
  await write("First");
  renderPage(<RoomDetail />, { at: `/${team.id}/${room.id}`, path: ":spaceId/:roomId" });
  await screen.findByText("First");
  // Who can't see the page hears it.
  expect(document.title).toBe(`${room.name} — Corvane`);

  // Written after the page has loaded, and nothing in the test announces it. The page has to come
  // upon it while sending "Third".
  await write("Second");
  await userEvent.type(screen.getByLabelText("Message"), "Third{Enter}");
  await screen.findByText("Third");
  await screen.findByText("Second");
  // The pattern checks the order as well as the presence: "Second" has to stand before the user's
  // own message although the page learned of it late.
  expect(screen.getByRole("log").textContent).toMatch(/First.*Second.*Third/);
});

test("what others wrote while the connection was away comes once it is back", async () => {
  const streams = collectEventStreams();
  const { account, fail, requests } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  const [room] = (await account.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  const path = `/v1/rooms/room/${room.id}/entries`;
  await account.post(path, { content: "The van leaves at 7" });
  renderPage(<RoomDetail />, { at: `/${team.id}/${room.id}`, path: ":spaceId/:roomId" });
  await screen.findByText("The van leaves at 7");

  // Counts how often the page has asked for the room's entries, so that the test can tell when
  // another attempt was made.
  const countLoads = () => requests.filter((request) => request === `GET ${path}`).length;
  // The count is taken before the route starts to fail. `fail` returns the function that ends the
  // failure.
  const [before, reconnect] = [countLoads(), fail(`GET ${path}`)];
  await account.post(path, { content: "No, at 6:15" });
  // The announcement goes to every collected stream, so the test need not know which of them
  // belongs to the room.
  for (const stream of streams)
    act(() => stream.onmessage?.(new MessageEvent("message", { data: '{"kind":"new message"}' })));
  // Waits until the page has tried to load and failed. Were the route restored earlier, the
  // message could arrive by that first load, and the recovery would go untested.
  await waitFor(() => expect(countLoads()).toBeGreaterThan(before));
  reconnect();
  // Each try sends `online` again, and `getByText` throws until the message is there, so the wait
  // ends with the first load that succeeds.
  await waitFor(() => {
    window.dispatchEvent(new Event("online"));
    screen.getByText("No, at 6:15");
  });
});

// Between hiding and showing the page, one message is deleted and another written without any
// event for either. Adding what is new would not do: the old message has to vanish too.
test("a message that was written anew while the page was hidden stands there as it is now", async () => {
  const streams = collectEventStreams();
  const { account, cloud } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  const [room] = (await account.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  const path = `/v1/rooms/room/${room.id}/entries`;
  const ben = await register(cloud, "ben@example.org");
  cloud.use(createAccountPeople).members.add(team.id, ben.id, "member");
  // The id is kept so that this very message can be deleted later.
  const wrong = (await ben.post(path, { content: "We meet at 5" })).body.entry.id;
  // The space's page listens to its first room already.
  renderPage(<RoomDetail />, { at: `/app/rooms/${team.id}`, path: "/app/rooms/:spaceId/:roomId?" });
  // The room is opened by its link and not by its address, so the page is already running and has
  // a stream when the room comes into view.
  const link = await screen.findByText(room.name);
  await waitFor(() => expect(streams).not.toHaveLength(0));
  // Opens the stream before the click, so that the later `onopen` is a reconnection and not the
  // first contact.
  await act(async () => streams[0]?.onopen?.(new Event("open")));
  await userEvent.click(link);
  await screen.findByText("We meet at 5");

  // The test's document can't really be hidden, so the getter is replaced. It is restored when the
  // test finishes, even if an expectation fails first, because later tests share the document.
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  onTestFinished(() => hidden.mockRestore());
  // Changing the getter's value tells nobody; the page hears of it through this event.
  const tellPage = () => act(async () => void document.dispatchEvent(new Event("visibilitychange")));
  await tellPage();
  // Both changes are made while the page counts as hidden. Made earlier, they might be picked up
  // in the ordinary way.
  await ben.delete(`${path}/${wrong}`);
  await ben.post(path, { content: "We meet at 6" });
  hidden.mockReturnValue(false);
  await tellPage();
  // Takes the newest stream, since the page may have opened another one since the first.
  await act(async () => streams.at(-1)?.onopen?.(new Event("open")));
  await screen.findByText("We meet at 6");
  expect(screen.queryByText("We meet at 5")).toBeNull();
});

// The first half is seen by the team's owner, who deletes her own message and Ben's. The second is
// seen by Ben, a plain member, who may delete only what he wrote.
test("whoever wrote a message takes it back, as does who manages the space, and it is gone for all", async () => {
  const streams = collectEventStreams();
  const { account, cloud, signInAs } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  const [room] = (await account.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  const path = `/v1/rooms/room/${room.id}/entries`;
  const ben = await register(cloud, "ben@example.org");
  cloud.use(createAccountPeople).members.add(team.id, ben.id, "member");
  // Returns the new entry's id, which the deletions through the API need.
  const write = async (author: typeof ben, content: string) =>
    (await author.post(path, { content })).body.entry.id;
  const order = await write(account, "Ada's order");
  const open = () => renderPage(<RoomDetail />, { at: `/${team.id}/${room.id}`, path: ":spaceId/:roomId" });
  // Searches within the message's own card, as other cards have the same button. The first click
  // opens the question and the second confirms it; a name given as a string has to match in full,
  // so "Delete" doesn't find "Delete message".
  const takeBack = async (found: string) => {
    const card = (await screen.findByText(found)).closest("article") as HTMLElement;
    await userEvent.click(within(card).getByRole("button", { name: "Delete message" }));
    await userEvent.click(within(card).getByRole("button", { name: "Delete" }));
    await waitFor(() => expect(screen.queryByText(found)).toBeNull());
  };
  const { unmount } = open();
  await userEvent.type(await screen.findByLabelText("Message"), "My PIN{Enter}");
  await takeBack("My PIN");
  // Ben's message is written behind the page's back. Sending "Fine" brings it into view, so that
  // it can be deleted there.
  const secret = await write(ben, "Ben's PIN");
  await userEvent.type(screen.getByLabelText("Message"), "Fine{Enter}");
  await takeBack("Ben's PIN");
  // Elsewhere.
  await account.delete(`${path}/${order}`);
  // "Ada's order" was deleted through the API, so the open page learns of it only by this event.
  for (const stream of streams)
    act(() => stream.onmessage?.(new MessageEvent("message", { data: '{"kind":"message deleted"}' })));
  await waitFor(() => expect(screen.queryByText("Ada's order")).toBeNull());
  // The first page has to go before Ben's is rendered, or the queries would find the elements of
  // both.
  unmount();

  await signInAs(ben);
  const own = await write(ben, "Ben's list");
  open();
  await screen.findByText("Fine");
  // Two messages are left, "Fine" by the owner and "Ben's list" by Ben, so exactly one button
  // means that it stands at his own.
  expect(screen.getAllByRole("button", { name: "Delete message" })).toHaveLength(1);
  const { entries } = (await ben.get(path)).body;
  expect(entries.map(({ content }: { content: string }) => content)).toEqual(["Fine", "Ben's list"]);
  const tryToDelete = async (id: string) => (await ben.delete(`${path}/${id}`)).status;
  // The service is asked directly, whatever buttons the page shows. "Fine" exists but is not
  // Ben's, hence 403; "Ben's PIN" is already deleted, hence 404; his own list goes with 200. The
  // array awaits its items from left to right, so the requests don't overlap.
  expect([await tryToDelete(entries[0].id), await tryToDelete(secret), await tryToDelete(own)]).toEqual([
    403, 404, 200,
  ]);
});

// Sending must not pull the focus back to the message field if the user has moved on before the
// answer came.
test("whoever writes in the private aside by the time that the room has answered stays there", async () => {
  const { account } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  const [room] = (await account.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  renderPage(<RoomDetail />, { at: `/${team.id}/${room.id}`, path: ":spaceId/:roomId" });
  await userEvent.click(await screen.findByRole("button", { name: "Aside" }));
  const message = screen.getByLabelText<HTMLTextAreaElement>("Message");
  const aside = screen.getByLabelText("Ask privately");
  await userEvent.type(message, "For everybody");
  // `fireEvent` returns at once, without waiting for the request, so the next line can move the
  // focus while the message is still on its way.
  fireEvent.keyDown(message, { key: "Enter" });
  aside.focus();
  // The emptied field shows that sending is over. Checked any earlier, the focus would prove
  // nothing.
  await waitFor(() => expect(message.value).toBe(""));
  expect(document.activeElement).toBe(aside);
});

test("a question in the private aside goes on from the answer before it", async () => {
  const { account, vendors, addVendorKeys } = await startTestService();
  // Gives the service a vendor key, so that the aside has a model to ask.
  addVendorKeys("openai");
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  const [room] = (await account.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  renderPage(<RoomDetail />, { at: `/${team.id}/${room.id}`, path: ":spaceId/:roomId" });
  await userEvent.click(await screen.findByRole("button", { name: "Aside" }));
  const field = screen.getByLabelText("Ask privately");
  // The answer is set before the question is typed, because Enter sends it immediately.
  vendors.answerNext("Ben brings the tent.");
  await userEvent.type(field, "Who brings what?{Enter}");
  await screen.findByText("Ben brings the tent.");
  await userEvent.type(field, "By when?{Enter}");
  // Waits for the second question to reach the vendor; until then the last entry is still the
  // first question, which can't contain the answer.
  await waitFor(() => expect(vendors.questions.at(-1)?.raw).toContain("By when?"));
  // The second request has to carry the first question and its answer, as "By when?" means nothing
  // without them.
  for (const said of ["Who brings what?", "Ben brings the tent."])
    expect(vendors.questions.at(-1)?.raw).toContain(said);
});

test("whoever is removed from a space learns it in the open room", async () => {
  const streams = collectEventStreams();
  const { account, cloud, signInAs } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  const [room] = (await account.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  const ben = await register(cloud, "ben@example.org");
  // Membership is changed in the service itself, so the page gets no answer to a request of its
  // own that would tell it.
  const { members } = cloud.use(createAccountPeople);
  members.add(team.id, ben.id, "member");
  await signInAs(ben);
  renderPage(<RoomDetail />, { at: `/${team.id}/${room.id}`, path: ":spaceId/:roomId" });
  await userEvent.type(await screen.findByLabelText("Message"), "Half a message");
  // The stream has to exist before it can be opened: `streams[0]?.` would skip a missing one
  // without a word.
  await waitFor(() => expect(streams).not.toHaveLength(0));
  await act(async () => streams[0]?.onopen?.(new Event("open")));

  // Takes the id of who removes before the team's and the removed member's.
  members.remove(account.id, team.id, ben.id);
  // The broken stream is the page's only hint here. It has to find out the reason itself and say
  // that the space is gone.
  await act(async () => streams[0]?.onerror?.(new Event("error")));
  await screen.findByText("Space not found");
  // The unsent text has to stay readable, although the room it was meant for is closed.
  screen.getByText("Half a message");
});

// The same facts are told from both sides: to the owner who removes Ben in the third person, and
// to Ben who leaves in the second.
test("whoever leaves a team in its rooms, or removes somebody, reads which vendor key stays there", async () => {
  const { account, cloud, signInAs } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  const [room] = (await account.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  const ben = await register(cloud, "ben@example.org");
  const { members, boardParticipants } = cloud.use(createAccountPeople);
  // Ben is an admin while he enters the key and a plain member afterwards, so the key he leaves
  // behind comes from an earlier role.
  members.add(team.id, ben.id, "admin");
  await ben.post(`/v1/teams/${team.id}/keys/openai`, { key: "sk-ben" });
  members.changeRole(account.id, team.id, ben.id, "member");
  const board = (await account.post("/v1/whiteboards", { title: "Opening day" })).body;
  // Makes Ben an editor of the owner's whiteboard, which the question about his removal has to
  // name by its title.
  boardParticipants.add(board.id, ben.id, { role: "editor" });
  // Opens the members and presses the given button, but confirms nothing, so Ben is still in the
  // team when his own turn comes. The pattern `/^Members/` lets the tab's name go on after the
  // word.
  async function askTo(button: string) {
    const page = renderPage(<RoomDetail />, { at: `/${team.id}/${room.id}`, path: ":spaceId/:roomId" });
    await userEvent.click(await screen.findByRole("button", { name: /^Members/ }));
    await userEvent.click(await screen.findByRole("button", { name: button }));
    return page;
  }
  const { unmount } = await askTo("Remove from space");
  screen.getByText(/The key for OpenAI that they have entered stays with the team/);
  screen.getByText(/They also leave your whiteboard Opening day/);
  screen.getByText(/can stay open to them/);
  // Clears the owner's page away before Ben's is rendered, so that the texts found next can only
  // come from his.
  unmount();
  await signInAs(ben);
  await askTo("Leave");
  screen.getByText(/The key for OpenAI that you have entered stays with the team/);
  screen.getByText(/stays for the others/);
});

// Follows an invitation from the form through the mailed link to the role that the invited person
// ends up with.
test("whoever makes a space invites others there with a role, and they come in by the mailed link", async () => {
  const { account, cloud, signInAs } = await startTestService();
  const { space } = (await account.post("/v1/rooms/spaces", { name: "Studio" })).body;
  const ben = await register(cloud, "ben@example.org");
  // Waits for "(you)", which shows that the list of members has loaded. The last check relies on
  // this.
  async function openMembers() {
    const page = renderPage(<RoomDetail />, { at: `/${space.id}`, path: ":spaceId" });
    await userEvent.click(await screen.findByRole("button", { name: /^Members/ }));
    await screen.findByText("(you)");
    return page;
  }
  const { unmount } = await openMembers();
  await userEvent.type(screen.getByLabelText("Email"), ben.email);
  await userEvent.selectOptions(screen.getByLabelText("Role"), "Guest");
  await userEvent.click(screen.getByRole("button", { name: "Invite" }));
  // The field is emptied once the invitation has gone out. Only then is there a link to read in
  // the next step.
  await waitFor(() => expect(screen.getByLabelText<HTMLInputElement>("Email").value).toBe(""));
  // The token is the last segment of the mailed link: from a path that ends in `/abc` it takes
  // `abc`. Ben accepts through the API and not on a page.
  await ben.post(`/v1/invites/${cloud.lastLink().split("/").at(-1)}/accept`);
  // "Guest" as picked in the form has to arrive as the role `guest`.
  expect((await ben.get("/v1/rooms/spaces")).body.spaces).toMatchObject([{ name: "Studio", role: "guest" }]);

  unmount();
  await signInAs(ben);
  await openMembers();
  // The members are already on screen at this point, so the missing field means that a guest can't
  // invite, and not that the page is still loading.
  expect(screen.queryByLabelText("Email")).toBeNull();
});

test("an invitation into a space that went to the wrong address is taken back there", async () => {
  const { account, cloud } = await startTestService();
  const { space } = (await account.post("/v1/rooms/spaces", { name: "Surprise" })).body;
  const ben = await register(cloud, "ben@example.org");
  await account.post(`/v1/rooms/spaces/${space.id}/invites`, { email: ben.email });
  // The link is kept before it is revoked, so that the very same one can be tried afterwards.
  const accept = `/v1/invites/${cloud.lastLink().split("/").at(-1)}/accept`;
  renderPage(<RoomDetail />, { at: `/${space.id}`, path: ":spaceId" });
  await userEvent.click(await screen.findByRole("button", { name: /^Members/ }));
  await userEvent.click(await screen.findByRole("button", { name: "Revoke" }));
  await screen.findByText("No pending invites");
  // Ben is the person the invitation was addressed to, and even he gets 404. It is therefore gone
  // from the service and not just from the list.
  expect((await ben.post(accept)).status).toBe(404);
});

test("who may only read a room finds no field to write in, until their role changes", async () => {
  const { account, cloud, signInAs } = await startTestService();
  const { team } = (await account.post("/v1/teams", { name: "Library" })).body;
  const [room] = (await account.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  const ben = await register(cloud, "ben@example.org");
  cloud.use(createAccountPeople).members.add(team.id, ben.id, "viewer");
  await signInAs(ben);
  const show = () => renderPage(<RoomDetail />, { at: `/${team.id}/${room.id}`, path: ":spaceId/:roomId" });
  const { unmount } = show();
  // Has to come first: while the page is loading there would be no fields either, and the checks
  // below would pass for the wrong reason.
  await screen.findByText("You can read here, but not write.");
  // Looks for both roles under any of the names, which covers the message field, its send button,
  // the choice of mode and the making of a room.
  for (const role of ["textbox", "button"] as const)
    expect(screen.queryByRole(role, { name: /Message|Send|New room|Mode/ })).toBeNull();
  unmount();

  // The role is changed with no page open; the page rendered next has to offer the field.
  cloud.use(createAccountPeople).members.changeRole(account.id, team.id, ben.id, "member");
  show();
  await screen.findByLabelText("Message");
});

// Three entries on two days have to give two date lines, each in front of the first entry of its
// day.
test("a line with the date stands where a new day begins", () => {
  // Times without a zone are read as local time and then converted to UTC. The first two entries
  // thus share a day and the third falls on the next, in whatever zone the test runs.
  const entries = ["2031-05-05T10:00", "2031-05-05T21:54", "2031-05-06T10:23"].map((time, at) => ({
    ...{ id: `${at}`, kind: "message", content: `Entry ${at}`, author: { id: "a", name: "Ada" } },
    created_at: new Date(time).toISOString(),
  }));
  // The entries hold only some of the fields of a real one, hence the cast.
  render(<RoomStream entries={entries as never} mayWrite mayDelete={() => false} onDelete={vi.fn()} />);
  expect(screen.getByRole("log").textContent).toMatch(/May 5.*Entry 0.*Entry 1.*May 6.*Entry 2/);
  // The year stands only in the date lines, so two matches for three entries show that the second
  // entry got none of its own.
  expect(screen.getAllByText(/2031/)).toHaveLength(2);
});

// Covers the four kinds with the same author, so that the kind alone can make the difference in
// the signature.
test("what a model has found in a room is signed as its own, and not as a word of whoever asked", () => {
  const entries = ["message", "synthesis", "decision", "action"].map((kind) => ({
    ...{ id: kind, kind, content: kind, author: { id: "a", name: "Ada" } },
    created_at: "2031-05-05T10:00:00.000Z",
  }));
  render(<RoomStream entries={entries as never} mayWrite mayDelete={() => false} onDelete={vi.fn()} />);
  // The pattern finds both forms, as each ends in the name. The plain message comes first and is
  // signed "Ada"; the synthesis, the decision and the action follow with the longer signature.
  expect(screen.getAllByText(/Ada$/).map(({ textContent }) => textContent)).toEqual([
    "Ada",
    ...Array(3).fill("AI, asked by Ada"),
  ]);
});

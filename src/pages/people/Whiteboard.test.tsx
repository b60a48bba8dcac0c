/*
 * Drives the whiteboard page and the guest dialog against a test service, and checks what the
 * reader sees as well as what is stored. A test posts a board through the owner's account and
 * renders the page at its id. Where it needs blocks that are there from the start, it writes them
 * straight into the block store. Requests are made to fail or wait on demand, and the function
 * handed back ends that state, so a test can look at the page before and after. Results that
 * arrive over the network are awaited with find queries or polled, as nothing else tells when they
 * are there.
 */
import { act, fireEvent, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { createBlocks } from "#service/areas/people/whiteboards/blocks.ts";
import { register } from "#service/testing/testCloud.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import Whiteboard from "./Whiteboard.tsx";
import { GuestInviteDialog } from "./whiteboards/listDialogs.tsx";

test("a title that could not be saved stays, and the last of two quick ones is stored", async () => {
  const { account, fail, hold } = await startTestService();
  const { id } = (await account.post("/v1/whiteboards", { title: "Tide" })).body;
  const path = `/v1/whiteboards/${id}`;
  const read = async () => (await account.get(path)).body.title;
  renderPage(<Whiteboard />, { at: `/${id}`, path: ":id" });
  await screen.findByRole("heading", { name: "Tide" });
  const title = screen.getByRole("textbox", { name: "Title" });
  // The title is an editable element, not an input, so its text is set directly. The input event
  // reports the change, and the blur commits it, because the page's title waits for blur.
  const rename = (text: string) => {
    title.textContent = text;
    fireEvent.input(title);
    fireEvent.blur(title);
  };

  // Only the PATCH of this one board fails, so the page has loaded normally and the failure
  // belongs to the rename.
  const mend = fail(`PATCH ${path}`);
  rename("Ebb");
  await screen.findByText("That did not work.");
  expect(title.textContent).toBe("Ebb");
  mend();
  await press("Try again");
  await expect.poll(read).toBe("Ebb");

  // Both renames are committed before answer() is called. The page queues them, so "Flood" goes
  // out first and "Spring tide" after it; sent side by side, they could be stored in the wrong
  // order.
  const answer = hold("PATCH");
  rename("Flood");
  rename("Spring tide");
  answer();
  await expect.poll(read).toBe("Spring tide");
});

test("a board that could not be loaded does not look empty", async () => {
  const { account, fail } = await startTestService();
  const { id } = (await account.post("/v1/whiteboards", { title: "Tide" })).body;
  const mend = fail(`GET /v1/whiteboards/${id}`);
  renderPage(<Whiteboard />, { at: `/${id}`, path: ":id" });
  // Waiting for the button first matters: while the board is still loading, the check for the
  // missing text would pass without proving anything.
  await screen.findByRole("button", { name: "Try again" });
  expect(screen.queryByText("Empty whiteboard")).toBeNull();
  mend();
  await press("Try again");
  await screen.findByText("Empty whiteboard");
});

test("whoever invites a guest reads that no key will answer their questions meanwhile", async () => {
  const { account } = await startTestService();
  const { body: board } = await account.post("/v1/whiteboards", { title: "Tide" });
  renderPage(<GuestInviteDialog board={board} onClose={() => {}} />);
  await screen.findByText("A guest's question will get no answer while you are away.");
});

test("a viewer can type nowhere on a whiteboard", async () => {
  const { account, cloud, signInAs } = await startTestService();
  const { id } = (await account.post("/v1/whiteboards", { title: "Tide" })).body;
  const blocks = [
    { id: "a", type: "sticky", text: "Ebb" },
    { id: "b", type: "bullet", items: ["Flood"] },
    { id: "c", type: "heading", text: "Moon" },
    { id: "d", type: "code", code: "1" },
    { id: "e", type: "ai", prompt: "Why?" },
    { id: "f", type: "comment", comments: [{ text: "Because" }] },
    { id: "g", type: "ref", label: "Chart" },
  ];
  const ben = await register(cloud, "ben@example.org");
  // The answer to the invite request is passed on unchanged as the body of the join request.
  await ben.post("/v1/whiteboards/join", (await account.post(`/v1/whiteboards/${id}/invite`)).body);
  // Ben has to join first, since the path addresses him as a participant.
  await account.patch(`/v1/whiteboards/${id}/participants/${ben.id}`, { role: "viewer" });
  const stored = cloud.use(createBlocks).open(id);
  for (const data of blocks) stored.apply({ type: "object_update", object_id: data.id, data });
  stored.save();
  await signInAs(ben);
  renderPage(<Whiteboard />, { at: `/${id}`, path: ":id" });
  await screen.findByText("You can view this whiteboard, but not change it.");
  // One text for each of the seven blocks. Waiting for them ensures that the blocks are drawn
  // before their fields are examined.
  for (const text of ["Ebb", "Flood", "Moon", "1", "Why?", "Because", "Chart"]) await screen.findByText(text);
  // getAllByRole throws when it finds nothing, so this loop cannot pass by running zero times.
  for (const field of screen.getAllByRole("textbox"))
    expect(field.getAttribute("contenteditable")).toBe("false");
  expect(screen.queryByRole("button", { name: /Delete|Sticky|Post|Ask|Yellow|Invite/ })).toBeNull();
});

test("whoever was taken off a board while the line was cut learns it, and what they wrote meanwhile stays, to be copied", async () => {
  // Only intervals are faked, so timeouts and promises run as usual and the find queries still
  // work. The fake clock also moves along with real time.
  vi.useFakeTimers({ shouldAdvanceTime: true, toFake: ["setInterval", "clearInterval"] });
  // Registered at once, so that real timers come back even if the test fails halfway.
  onTestFinished(() => void vi.useRealTimers());
  const { account, cloud, signInAs } = await startTestService();
  const { id } = (await account.post("/v1/whiteboards", { title: "Tide" })).body;
  const path = `/v1/whiteboards/${id}`;
  const ben = await register(cloud, "ben@example.org");
  await ben.post("/v1/whiteboards/join", (await account.post(`${path}/invite`)).body);
  await signInAs(ben);
  // No socket is served here, as on a line that lets requests through only now and then.
  renderPage(<Whiteboard />, { at: `/${id}`, path: ":id" });
  await screen.findByText("2 people");
  await press("Sticky");
  const note = screen.getByRole("textbox", { name: "Sticky note" });
  note.textContent = "Ebb at nine";
  fireEvent.input(note);
  fireEvent.blur(note);

  await account.delete(`${path}/participants/${ben.id}`);
  // Ten seconds of intervals run at once, inside act so that React applies the updates they cause
  // before the next query.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  await screen.findByText("Whiteboard not found");
  // getByText throws if the text is absent, so this line is itself the check.
  screen.getByText("Ebb at nine");
});

test("the owner looks at what others have deleted, and restores it", async () => {
  const { account, cloud } = await startTestService();
  const { id } = (await account.post("/v1/whiteboards", { title: "Tide" })).body;
  const stored = cloud.use(createBlocks).open(id);
  const data = { id: "a", type: "sticky", text: "Ebb at nine" };
  stored.apply({ type: "object_update", object_id: "a", data });
  // The note is saved before it is deleted, so that a stored state containing it exists to be
  // restored.
  stored.save();
  stored.apply({ type: "object_delete", object_id: "a" }, "editor");
  stored.save();
  renderPage(<Whiteboard />, { at: `/${id}`, path: ":id" });
  await screen.findByText("Empty whiteboard");
  await press("Earlier versions");
  await screen.findByText("Ebb at nine");
  await press("Restore this version");
  // The whole list is compared, so the note must come back with its id, type and text, and nothing
  // beside it.
  await expect.poll(async () => (await account.get(`/v1/whiteboards/${id}`)).body.blocks).toEqual([data]);
  await expect.poll(() => screen.queryByRole("dialog")).toBeNull();
});

test("whoever copies a whiteboard's link reads that it lets in nobody without an account", async () => {
  const { account } = await startTestService();
  const { id } = (await account.post("/v1/whiteboards", { title: "Tide" })).body;
  renderPage(<Whiteboard />, { at: `/${id}`, path: ":id" });
  await press("Invite");
  // A pattern, because the paragraph goes on after these words and a plain string would have to
  // match all of its text.
  await screen.findByText(/^It is for somebody who has an account here/);
});

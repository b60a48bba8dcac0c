/** The People screen: whose data is shown, and what the questions to the user send. */

import { act, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import { answerQuestions } from "../../../dev/answerQuestions.ts";
import { sampleAnswers } from "../../../dev/answers.ts";
import { type Answers, createFakeBridge } from "../../../dev/fakeBridge.ts";
import { AccountChanges } from "../../app/shellState.ts";
import PeopleWorkspace from "./index.tsx";

/**
 * Shows the workspace on a fake bridge: `answers` replaces the sample answers method by method.
 * The bridge has to be on `globalThis` before the render, so that the first loads find it.
 * `signOut` renders the same tree with the account count going from 0 to 1; the workspace stays
 * mounted and has to react to the change itself.
 */
const open = (answers: Answers = {}) => {
  const fake = createFakeBridge({ ...sampleAnswers(), ...answers });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  const screenAfter = (accountChanges: number) => (
    <AccountChanges value={accountChanges}>
      <PeopleWorkspace />
    </AccountChanges>
  );
  const { rerender, unmount } = render(screenAfter(0));
  const { sent } = fake;
  return { fake, user: userEvent.setup(), sent, unmount, signOut: () => rerender(screenAfter(1)) };
};
// The bridge is global and some tests fake the interval functions, so both are put back here, or
// the next test would inherit them.
afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
  vi.useRealTimers();
});

test("a slow answer never shows one team under another's name", async () => {
  const answers = sampleAnswers();
  const waiting: (() => void)[] = [];
  // Only the answers for the harbour team are held back. Their resolvers gather in `waiting`, so
  // the test decides when they arrive: after the other team has been picked and shown.
  const { user } = open({
    "teams.get": async (payload) => {
      if (payload.id === "team-harbour") await new Promise<void>((resolve) => waiting.push(resolve));
      return answers["teams.get"]?.(payload) as never;
    },
  });
  await user.click(await screen.findByRole("button", { name: /^Lindqvist family/ }));
  expect(await screen.findByRole("heading", { name: "Lindqvist family" })).toBeTruthy();
  for (const answer of waiting) answer();
  // A fixed pause, because the next lines check that nothing changes. A `waitFor` would pass at
  // once, before the late answers had a chance to do harm.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(screen.getByRole("heading", { name: "Lindqvist family" })).toBeTruthy();
  // The heading alone could be right above the wrong details, so the member count and the role are
  // checked too.
  expect(screen.getByText("1 member · your role: member")).toBeTruthy();
  // Who doesn't run a team can't change it.
  expect(screen.queryByRole("button", { name: "Rename" })).toBeNull();
  expect(screen.queryByLabelText("Invite email")).toBeNull();
});

test("a sign-out takes the account's teams off the screen", async () => {
  const { fake, signOut } = open();
  await screen.findByText(/ · your role: /);
  // The answer is swapped before the sign-out, so the reading that follows it finds no teams.
  fake.answer({ "teams.list": () => ({ teams: [] }) });
  signOut();
  await waitFor(() => expect(screen.queryByText(/ · your role: /)).toBeNull());
});

test("whoever is the last one by now doesn't delete the team by leaving it", async () => {
  const { fake, user, sent } = open();
  const [own] = await screen.findAllByRole("button", { name: "Remove" });
  const { team } = (await sampleAnswers()["teams.get"]?.({ id: "team-harbour" })) ?? {};
  if (!team) throw new Error("There is no such team.");
  // Swapped after the screen has loaded: the page still shows the earlier members, while a fresh
  // read gives just one. Leaving has to go by the fresh read.
  fake.answer({ "teams.get": () => ({ team: { ...team, members: team.members.slice(0, 1) } }) });
  const asked: string[] = [];
  // `push` returns the new length, which is at least 1, so each question is answered with true and
  // its text is kept.
  answerQuestions((text) => asked.push(text) > 0);
  await user.click(own as HTMLElement);
  expect((await screen.findByRole("alert")).textContent).toContain("Everybody else has left meanwhile");
  // Exactly one question, the one for an ordinary leave. The user agreed to that and not to
  // deleting a team, so no removal may go out.
  expect(asked).toEqual([expect.stringMatching(/^Leave this team\?/)]);
  expect(sent("teams.removeMember")).toEqual([]);
});

test("a space is changed only when all three questions were answered", async () => {
  const { user, sent } = open();
  const edit = await screen.findAllByRole("button", { name: "Edit" });
  // Each row is one press of Edit: the answers in the order they are given, and whether a request
  // follows. A null breaks the row off. In the last row “Everybody” leaves no trace in the
  // request, and the answer after it, “Listed”, arrives as `listed`.
  const cases: [answers: (string | null)[], sent: boolean][] = [
    [[""], false],
    [["Site", null], false],
    [["Site", "", "Everybody", null], false],
    [["Site", "", "Everybody", "Listed"], true],
  ];
  for (const [answers, isSent] of cases) {
    // `sent` grows over all rows, so each row is judged by the difference: 0 for the first three,
    // 1 for the last.
    const before = sent("collaboration.updateSpace").length;
    const queue = [...answers];
    answerQuestions(() => queue.shift());
    await user.click(edit[0] as HTMLElement);
    // An empty queue shows that the row's questions were asked down to its last answer. Without
    // this a row could pass because the dialogue had stopped early.
    expect(queue).toEqual([]);
    expect(sent("collaboration.updateSpace").length - before).toBe(isSent ? 1 : 0);
  }
  expect(sent("collaboration.updateSpace")).toEqual([
    { id: "space-site", name: "Site", visibility: "listed" },
  ]);
});

test("a new whiteboard lies where its maker may write, and the question tells who will see it", async () => {
  const space = { type: "team", description: "", visibility: "private" } as const;
  // The space that comes first has the role viewer, the second admin. Taking simply the first one
  // would put the board where its maker can't write.
  const { user, sent } = open({
    "collaboration.listSpaces": () => ({
      spaces: [
        { ...space, id: "space-acme", name: "Acme", role: "viewer" },
        { ...space, id: "space-farm", name: "Farm", role: "admin" },
      ],
    }),
  });
  const asked: string[] = [];
  answerQuestions((text) => {
    asked.push(text);
    return "Barn";
  });
  // The spaces have to be read before the button is pressed. The selector picks the name in the
  // list, as the same name may stand elsewhere on the page.
  await screen.findByText("Farm", { selector: "strong" });
  await user.click(screen.getByRole("button", { name: "New whiteboard" }));
  expect(asked).toEqual([expect.stringContaining("Everybody in “Farm”")]);
  await waitFor(() =>
    expect(sent("collaboration.createWhiteboard")).toEqual([{ title: "Barn", spaceId: "space-farm" }]),
  );
});

test("whoever presses a team writes to that team, and reads who will see it", async () => {
  const space = { type: "team", description: "", visibility: "invite", role: "admin" } as const;
  // Each space has the id of its team, and each room's id is built from its space. The `roomId` of
  // a sent note therefore tells which team it went to.
  const { user, sent } = open({
    "collaboration.listSpaces": () => ({
      spaces: [
        { ...space, id: "team-harbour", name: "Harbour Library" },
        { ...space, id: "team-family", name: "Lindqvist family" },
      ],
    }),
    "collaboration.listRooms": ({ spaceId }) => ({
      rooms: [{ id: `room of ${spaceId}`, name: "General", mode: "chat", state: "active" }],
    }),
  });
  // The line about the readers is awaited first, because the room changes some time after the
  // press. The empty composer at the end shows that the post has gone through, so the next switch
  // doesn't overlap with it.
  const post = async (readers: string, text: string) => {
    await screen.findByText(`Everybody in “${readers}” will see what you post.`);
    await user.type(screen.getByLabelText("New note"), text);
    await user.click(screen.getByRole("button", { name: "Post note" }));
    await waitFor(() => expect(screen.getByLabelText("New note")).toHaveProperty("value", ""));
  };
  await post("Harbour Library", "Open at nine");
  const family = screen.getByRole("button", { name: /^Lindqvist family/ });
  await user.click(family);
  await post("Lindqvist family", "Surprise party");
  await user.selectOptions(screen.getByLabelText("Space"), "Harbour Library");
  await post("Harbour Library", "Closed on Sunday");
  // The family team was already the last one pressed, and only the Space field has moved away
  // since. Pressing it again must still bring its room back, so a reaction to a changed team id
  // alone would not do.
  await user.click(family);
  await post("Lindqvist family", "Bring a cake");
  expect(sent("collaboration.postRoomEntry")).toMatchObject([
    { roomId: "room of team-harbour", content: "Open at nine" },
    { roomId: "room of team-family", content: "Surprise party" },
    { roomId: "room of team-harbour", content: "Closed on Sunday" },
    { roomId: "room of team-family", content: "Bring a cake" },
  ]);
  // The pick counts for whiteboards too: the new one goes to the space of the team pressed last,
  // and its title then stands in the title field.
  answerQuestions(() => "Presents");
  await user.click(screen.getByRole("button", { name: "New whiteboard" }));
  await waitFor(() =>
    expect(sent("collaboration.createWhiteboard")).toEqual([{ title: "Presents", spaceId: "team-family" }]),
  );
  await waitFor(() => expect(screen.getByLabelText("Whiteboard title")).toHaveProperty("value", "Presents"));
  await screen.findByText(
    /^Everyone in “Lindqvist family” sees changes as they happen, in Corvane Desktop\. The web app does not show/,
  );
});

test("whoever presses a team never writes on another team's whiteboard", async () => {
  const space = { type: "team", description: "", visibility: "invite", role: "admin" } as const;
  const board = { title: "Ideas", status: "active", pauseAi: false } as const;
  // Both boards have the same title, so only the id tells them apart, and the first one belongs to
  // no space. A board left open from before would show up as `board-own` in the sent update.
  const { user, sent } = open({
    "collaboration.listSpaces": () => ({
      spaces: [
        { ...space, id: "team-harbour", name: "Harbour Library" },
        { ...space, id: "team-family", name: "Lindqvist family" },
      ],
    }),
    "collaboration.listWhiteboards": () => ({
      whiteboards: [
        { ...board, id: "board-own" },
        { ...board, id: "board-harbour", spaceId: "team-harbour" },
      ],
    }),
  });
  // A board has to be open before the first press, otherwise there would be nothing that could
  // wrongly stay open.
  await screen.findByLabelText("Whiteboard canvas");
  await user.click(screen.getByRole("button", { name: /^Lindqvist family/ }));
  // It has none yet.
  await screen.findByText("Create or select a whiteboard above to start.");
  await user.click(screen.getByRole("button", { name: /^Harbour Library/ }));
  await screen.findByText(
    /^Everyone in “Harbour Library” sees changes as they happen, in Corvane Desktop\. The web app does not show/,
  );
  await user.click(screen.getByRole("button", { name: "Add note" }));
  // `toMatchObject` also compares the length of an array, so this stands for exactly one update,
  // to the harbour board.
  await waitFor(() =>
    expect(sent("collaboration.sendWhiteboardUpdate")).toMatchObject([{ boardId: "board-harbour" }]),
  );
});

test("whoever makes a team invites people to that one next", async () => {
  const { user, sent } = open();
  // Waits until a team is open, so that the new one has to take the place of another.
  await screen.findByText(/ · your role: /);
  answerQuestions(() => "Choir");
  await user.click(screen.getByRole("button", { name: "New team" }));
  await screen.findByRole("heading", { name: "Choir" });
  await user.type(screen.getByLabelText("Invite email"), "ines@harbour.example{Enter}");
  await waitFor(() => expect(sent("teams.invite")).toHaveLength(1));
  // The new team's id comes from the fake bridge and isn't fixed here. What counts is that the
  // invite doesn't go to the team that was open before.
  expect(sent("teams.invite")).not.toMatchObject([{ id: "team-harbour" }]);
});

test("a note that could not be posted stays in the composer, and so does the next one", async () => {
  const { fake, user, unmount } = open({
    "collaboration.postRoomEntry": () => {
      throw new Error("The room is closed.");
    },
  });
  const composer = await screen.findByLabelText("New note");
  await user.type(composer, " Bring the drawings ");
  await user.click(screen.getByRole("button", { name: "Post note" }));
  expect((await screen.findByRole("alert")).textContent).toContain("The room is closed.");
  // The composer keeps the text as typed, outer spaces included, although `Room` trims what it
  // sends. It is cut from the composer only after the bridge has answered.
  expect(composer).toHaveProperty("value", " Bring the drawings ");

  const post = sampleAnswers()["collaboration.postRoomEntry"];
  // Each call of the held answer puts its own resolver here, so `answer()` lets the latest post
  // through. It is used twice: for the first note and, after the unmount, for the second.
  let answer = () => {};
  fake.answer({
    "collaboration.postRoomEntry": async (entry) => {
      await new Promise<void>((resolve) => (answer = resolve));
      return post?.(entry) as never;
    },
  });
  await user.click(screen.getByRole("button", { name: "Post note" }));
  // Typed while the post is under way. The field then holds the posted text, a line break and “And
  // the keys”; `Room` cuts off the part that was posted and trims the start of the rest, which
  // leaves “And the keys”.
  await user.type(composer, "{Enter}And the keys");
  answer();
  await waitFor(() => expect(composer).toHaveProperty("value", "And the keys"));

  await user.click(screen.getByRole("button", { name: "Post note" }));
  // The screen goes while the second post is still waiting. The draft has to outlive the
  // component: the new screen shows it, and the answer to the old screen's post still clears it.
  unmount();
  open();
  const again = await screen.findByLabelText("New note");
  expect(again).toHaveProperty("value", "And the keys");
  answer();
  await waitFor(() => expect(again).toHaveProperty("value", ""));
});

test("a room's notes stand where a screen reader hears new ones", async () => {
  open();
  const notes = within(await screen.findByRole("log", { name: "Notes" }));
  // `findAllByRole` throws when nothing matches, so this line is the check: at least one note lies
  // inside the log.
  await notes.findAllByRole("article");
});

test("a room's notes say on which day they were written", async () => {
  open();
  const notes = within(await screen.findByRole("log", { name: "Notes" }));
  const [note] = await notes.findAllByRole("article");
  // The expected text is built with the locale and time zone of the machine that runs the test, so
  // it holds wherever that is.
  expect(note?.textContent).toContain(new Date("2026-12-17T15:20:00.000Z").toLocaleDateString());
});

test("a room that may hold more notes than the window gets says which ones are shown", async () => {
  const list = sampleAnswers()["collaboration.listRoomEntries"];
  open({
    "collaboration.listRoomEntries": async (room) => {
      const { entries = [] } = (await list?.(room)) ?? {};
      // A hundred is the limit at which `Room` changes its wording; with 99 it would still give a
      // plain count. The copies need ids of their own, since the notes are keyed by id.
      const many = Array.from({ length: 100 }, (_, at) => ({ ...entries[0], id: `entry-of-${at}` }));
      return { entries: many } as never;
    },
  });
  await screen.findByText("The latest 100 notes");
});

test("what a room held before isn't read out, however late it arrives", async () => {
  const list = sampleAnswers()["collaboration.listRoomEntries"];
  open({
    "collaboration.listRoomEntries": async (room) => {
      // Puts the notes well after the room has mounted. `Room` mutes the log again when `isRead`
      // changes, so a mute from the mount need not last until then.
      await new Promise((resolve) => setTimeout(resolve, 1_200));
      return list?.(room) as never;
    },
  });
  const log = await screen.findByRole("log", { name: "Notes" });
  await within(log).findAllByRole("article");
  // `Room` renders the log as `polite`, so “off” at the moment the notes are there shows that the
  // mute is in force.
  expect(log.getAttribute("aria-live")).toBe("off");
});

test("a note that was laid elsewhere stays there until its place is saved", async () => {
  // Only the interval functions are faked. The repeated reading can be set off by hand, while
  // promises and `setTimeout` go on as usual.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { fake, sent } = open();
  const notes = within(await screen.findByRole("region", { name: "Room notes canvas" }));
  const [note] = await notes.findAllByRole("article");
  // Without a layout every pointer is at the upper left.
  const layout = vi
    .spyOn(HTMLElement.prototype, "getBoundingClientRect")
    .mockReturnValue({ left: 0, top: 0, width: 9, height: 9 } as DOMRect);
  // The mocked size of 9 gets the pointer past the check for zero size in `offsetIn`, which then
  // gives 0 and 0. `move` takes off 80 and 30 and clamps both results to the lower bound, so the
  // note lands at 8 and 8.
  fireEvent.doubleClick(note as HTMLElement);
  layout.mockRestore();
  expect(note?.style.left).toBe("8px");
  const read = sampleAnswers()["collaboration.listRoomEntries"];
  // The changed kind is a sign that the next reading has arrived. Without it, the place could be
  // checked before anything had been read anew.
  fake.answer({
    "collaboration.listRoomEntries": async (payload) => {
      const { entries = [] } = (await read?.(payload)) ?? {};
      return { entries: entries.map((entry) => ({ ...entry, kind: "news" })) };
    },
  });
  vi.advanceTimersByTime(15_000);
  await notes.findAllByText("news");
  // The stored entries have been replaced by now. The place holds because `Room` lays the unsaved
  // moves over whatever was read.
  expect(note?.style.left).toBe("8px");
  fireEvent.click(screen.getByRole("button", { name: "Save positions" }));
  await waitFor(() => expect(sent("collaboration.updateCanvasPositions")).toHaveLength(1));
  expect(sent("collaboration.updateCanvasPositions")[0]).toMatchObject({
    positions: expect.arrayContaining([expect.objectContaining({ x: 8, y: 8 })]),
  });
});

test("a note that the web app has laid above the canvas's corner is in reach", async () => {
  const read = sampleAnswers()["collaboration.listRoomEntries"];
  const { sent } = open({
    "collaboration.listRoomEntries": async (payload) => {
      const { entries = [] } = (await read?.(payload)) ?? {};
      // The notes lie at -104, 96 and 296. The lowest value gives a shift of 16 + 104 = 120, so
      // the first two stand at 16 and 216. No `x` is below 0, so that axis stays at 40.
      return { entries: entries.map((entry, at) => ({ ...entry, canvas: { x: 40, y: at * 200 - 104 } })) };
    },
  });
  const notes = within(await screen.findByRole("region", { name: "Room notes canvas" }));
  const tops = (await notes.findAllByRole("article")).map(({ style }) => [style.left, style.top]);
  expect(tops.slice(0, 2)).toEqual([
    ["40px", "16px"],
    ["40px", "216px"],
  ]);
  fireEvent.click(screen.getByRole("button", { name: "Save positions" }));
  await waitFor(() => expect(sent("collaboration.updateCanvasPositions")).toHaveLength(1));
  // The shift is for display and must not be stored. Saving the shown places would push the notes
  // 120 further down for everybody who reads the room.
  expect(sent("collaboration.updateCanvasPositions")[0]).toMatchObject({
    positions: [{ y: -104 }, { y: 96 }, { y: 296 }],
  });
});

test("that a room can't be read is said only as long as it is true", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const read = sampleAnswers()["collaboration.listRoomEntries"];
  const { fake } = open({
    "collaboration.listRoomEntries": () => {
      throw new Error("The local service is not running.");
    },
  });
  expect((await screen.findByRole("alert")).textContent).toContain("is not running");
  // The room can be read again, but the alert may go only with the next reading, which the
  // advanced interval sets off.
  fake.answer(read ? { "collaboration.listRoomEntries": read } : {});
  vi.advanceTimersByTime(15_000);
  await waitFor(() => expect(screen.queryByRole("alert")).toBeNull());
});

test("what could not be read of one room or team is not said of the next one", async () => {
  const { "teams.get": readTeam, "collaboration.listRoomEntries": readRoom } = sampleAnswers();
  const fail = () => {
    throw new Error("The local service is not running.");
  };
  const room = { mode: "open", state: "active" };
  // One room and one team fail, and their neighbours answer. The attic comes first in the list and
  // is the room that opens, so its alert is there without a press.
  const { user } = open({
    "collaboration.listRooms": () => ({
      rooms: [
        { ...room, id: "room-attic", name: "Attic" },
        { ...room, id: "room-cellar", name: "Cellar" },
      ],
    }),
    "collaboration.listRoomEntries": (asked) =>
      (asked.roomId === "room-attic" ? fail() : readRoom?.(asked)) as never,
    "teams.get": (asked) => (asked.id === "team-family" ? fail() : readTeam?.(asked)) as never,
  });
  await screen.findByRole("alert");
  await user.selectOptions(screen.getByLabelText("Room"), "Cellar");
  await waitFor(() => expect(screen.queryByRole("alert")).toBeNull());

  // The same again for teams: the alert comes with the family team and has to go once the harbour
  // team can be read.
  await user.click(screen.getByRole("button", { name: /^Lindqvist family/ }));
  await screen.findByRole("alert");
  await user.click(screen.getByRole("button", { name: /^Harbour Library/ }));
  await waitFor(() => expect(screen.queryByRole("alert")).toBeNull());
});

test("rooms that could not be listed are there after the next try", async () => {
  const { fake, user } = open({
    "collaboration.listRooms": () => {
      throw new Error("The local service is not running.");
    },
  });
  await screen.findByText("No rooms are available in this Space.");
  const rooms = sampleAnswers()["collaboration.listRooms"];
  fake.answer(rooms ? { "collaboration.listRooms": rooms } : {});
  answerQuestions(() => "Garden");
  // Making a space is the next try here: the rooms are listed again after it, this time with an
  // answer, and the composer appears.
  await user.click(screen.getByRole("button", { name: "New space" }));
  expect(await screen.findByLabelText("New note")).toBeTruthy();
});

test("the open room and board outlast a list that fails, but not the account they belong to", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { fake } = open();
  // Gives the names of the canvases on the page, so one check covers the room and the board: two
  // names while both are open, none when both are closed.
  const shown = () =>
    ["Room notes canvas", "Whiteboard canvas"].filter((name) => screen.queryByLabelText(name));
  await waitFor(() => expect(shown()).toHaveLength(2));
  const fail = () => {
    throw new Error("The service can't be reached.");
  };
  fake.answer({ "collaboration.listSpaces": fail, "collaboration.listWhiteboards": fail });
  // Counted before the interval runs, so that the wait below can tell a new request from the
  // earlier ones.
  const asked = fake.sent("collaboration.listWhiteboards").length;
  vi.advanceTimersByTime(15_000);
  await waitFor(() => expect(fake.sent("collaboration.listWhiteboards").length).toBeGreaterThan(asked));
  // The request has been made, but its failure may not have reached the screen yet. The empty
  // `act` lets React finish; otherwise the next checks could pass too early.
  await act(async () => {});
  expect(shown()).toHaveLength(2);
  expect(screen.queryByText(/^No (whiteboards|shared spaces) available/)).toBeNull();

  // An empty list that was read is an answer, unlike a failed one: the account no longer has these
  // spaces and boards, so both canvases close.
  fake.answer({
    "collaboration.listSpaces": () => ({ spaces: [] }),
    "collaboration.listWhiteboards": () => ({ whiteboards: [] }),
  });
  vi.advanceTimersByTime(15_000);
  await waitFor(() => expect(shown()).toEqual([]));
});

test("what is typed while somebody is removed stays, to be copied", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const gone = () => {
    throw new Error("That whiteboard no longer exists, or you no longer take part in it.");
  };
  // Updates to the board fail from the start, so what is typed into the block below is not stored
  // anywhere but on this screen.
  const { fake } = open({ "collaboration.sendWhiteboardUpdate": gone });
  fireEvent.change(await screen.findByLabelText("New note"), { target: { value: "Order the lamps" } });
  fireEvent.click(await screen.findByRole("button", { name: "Add note" }));
  // The last block is the one that was just added.
  const content = (await screen.findAllByLabelText("Block content")).at(-1) as HTMLElement;
  fireEvent.change(content, { target: { value: "Call the harbour office" } });

  fake.answer({
    "collaboration.listSpaces": () => ({ spaces: [] }),
    "collaboration.listWhiteboards": () => ({ whiteboards: [] }),
  });
  vi.advanceTimersByTime(15_000);
  // The note has to match in full, while the block's words may stand among other text of the
  // board, hence the pattern. Discarding the first notice must leave the second, which the next
  // round looks for.
  for (const words of ["Order the lamps", /Call the harbour office/]) {
    const notice = (await screen.findByText(words, { selector: "p" })).closest<HTMLElement>(".notice");
    expect(notice?.textContent).toContain("you no longer take part in");
    fireEvent.click(within(notice as HTMLElement).getByRole("button", { name: "Discard" }));
    await waitFor(() => expect(screen.queryByText(words)).toBeNull());
  }
});

test("whoever leaves a team as its last member is told that all of it goes", async () => {
  const ada = { id: "ada", email: "ada@example.org", displayName: "Ada", role: "admin" } as const;
  const team = { id: "team-harbour", name: "Harbour", teamType: "team", role: "admin" } as const;
  // The team has a single member, who also owns it, so the question can already name the
  // consequence without a fresh read changing it.
  const { user } = open({
    "teams.get": () => ({ team: { ...team, ownerId: ada.id, members: [ada], invites: [], createdAt: "" } }),
  });
  const asked: string[] = [];
  // `push` never returns 0, so the question is answered with false and the team stays.
  answerQuestions((text) => asked.push(text) === 0);
  await user.click(await screen.findByRole("button", { name: "Remove" }));
  expect(asked).toEqual([expect.stringContaining("the team is deleted, with its rooms")]);
});

test("lists that were never read are not called empty", async () => {
  const fail = () => {
    throw new Error("The service can't be reached.");
  };
  open({ "teams.list": fail, "collaboration.listSpaces": fail, "collaboration.listWhiteboards": fail });
  await screen.findByText("Your teams could not be loaded.");
  // One message each for teams, spaces and whiteboards. The line after it makes sure that no
  // wording for an empty list, such as “No teams available.”, stands beside them.
  expect(screen.getAllByText(/could not be loaded\.$/)).toHaveLength(3);
  expect(screen.queryByText(/ available\./)).toBeNull();
});

test("a board is renamed only when its name was changed", async () => {
  const { user, sent } = open();
  const title = await screen.findByLabelText("Whiteboard title");
  await user.click(title);
  // Leaving the field is one way to save a title, so passing through it unchanged must send
  // nothing.
  await user.tab();
  expect(sent("collaboration.updateWhiteboard")).toEqual([]);
  await user.clear(title);
  await user.type(title, "The floor{Enter}");
  // Exactly one request after Enter: neither the emptied field nor the single letters were sent.
  expect(sent("collaboration.updateWhiteboard")).toEqual([{ id: "board-floor", title: "The floor" }]);
  const picker = screen.getByLabelText("Whiteboard");
  expect(within(picker).getByRole("option", { name: "The floor" })).toBeTruthy();
  // The archived board stays out of the picker, though it can be restored from the list.
  expect(within(picker).queryByRole("option", { name: "Early sketches" })).toBeNull();

  // Both places that name it, and both that rename it, stay in step.
  const inList = within(screen.getByRole("region", { name: "Visual workspaces" }));
  await inList.findByText("The floor");
  // Now the other way round: the name is changed in the list, and the title field over the canvas
  // has to follow.
  answerQuestions(() => "The ceiling");
  await user.click(inList.getAllByRole("button", { name: "Edit" })[0] as HTMLElement);
  await waitFor(() => expect(title).toHaveProperty("value", "The ceiling"));
});

test("an archived board can be brought back, with what stands on it", async () => {
  const { user } = open();
  const inList = within(await screen.findByRole("region", { name: "Visual workspaces" }));
  // The picker leaves archived boards out, so the option showing up there is the proof that the
  // board is in use again.
  await user.click(await inList.findByRole("button", { name: "Restore" }));
  const picker = screen.getByLabelText("Whiteboard");
  expect(await within(picker).findByRole("option", { name: "Early sketches" })).toBeTruthy();
});

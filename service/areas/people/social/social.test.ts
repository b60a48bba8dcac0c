/*
 * Checks how people are named, found, connected and grouped, mostly by sending requests as test
 * accounts and comparing the JSON that comes back. Accounts come from `scene.newUser()` or, where
 * the address matters, from `register`. A test goes below the routes, through `cloud.db` and
 * `cloud.use`, to write a name, add a member, read the mailbox or count reads. The steps inside a
 * test build on each other, so a list that is read later shows what the requests before it left
 * behind.
 */
import { expect, test } from "vitest";
import { createMailbox } from "../../../services/mailbox.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { register } from "../../../testing/testCloud.ts";
import { setUpChatScene } from "../../chat/testing/chatScene.ts";

const scene = setUpChatScene();

test("people whose addresses begin alike have handles of their own, and are found in every script", async () => {
  const { cloud } = scene;
  const seeker = await scene.newUser();
  const known = [];
  for (const domain of ["one", "two"]) {
    cloud.clock.now += 5_000;
    known.push(await register(cloud, `olga@${domain}.example`));
  }
  // Only the second account gets this name, so a hit on either word can be nobody but `olga2`. The
  // handle keeps its Latin letters.
  cloud.db.prepare("UPDATE accounts SET name = 'Ольга Öz' WHERE id = ?").run(known[1]?.id);
  const search = async (q: string) =>
    (await seeker.get(`/v1/social/users/search?q=${encodeURIComponent(q)}`)).body.users.map(
      ({ handle }: { handle: string }) => handle,
    );
  // The second account is still found by "olga" although its name no longer holds that word, so
  // the search does not look at names alone.
  expect(await search("olga")).toEqual(["olga", "olga2"]);
  // The queries are in small letters while the name starts its words with "О" and "Ö". SQLite's
  // own `lower` and `LIKE` fold ASCII letters only and would miss both.
  expect([await search("ольга"), await search("öz")]).toEqual([["olga2"], ["olga2"]]);
});

test("nobody passes for another in a space, a room, on a whiteboard or in a mail", async () => {
  const { cloud } = scene;
  const nina = await register(cloud, "nina@one.example");
  const other = await register(cloud, "nina@two.example");
  const { team } = (await nina.post("/v1/teams", { name: "Farm" })).body;
  cloud.use(createAccountPeople).members.add(team.id, other.id, "member");
  const [room] = (await nina.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;
  const path = `/v1/rooms/room/${room.id}/entries`;
  // Both write an entry, since the lists of authors can only show somebody who has written.
  for (const person of [nina, other]) await person.post(path, { content: "Geese" });
  const board = (await nina.post("/v1/whiteboards", { title: "Geese" })).body.id;
  const { token } = (await nina.post(`/v1/whiteboards/${board}/invite`, {})).body;
  await other.post("/v1/whiteboards/join", { token });

  // Reads the names as Nina sees them in four places, in this order: member handles, authors of
  // the room's entries, the same authors through the `/v1/people` command, and whiteboard
  // participants. Each list is sorted, so the comparison does not hang on the order in which a
  // route answers.
  const listNames = async () => {
    const { members } = (await nina.get(`/v1/rooms/spaces/${team.id}/members`)).body;
    const { entries } = (await nina.get(path)).body;
    const inWindow = await nina.post("/v1/people/LIST_ROOM_ENTRIES", { roomId: room.id });
    const { participants } = (await nina.get(`/v1/whiteboards/${board}/participants`)).body;
    return [
      members.map(({ handle }: { handle: string }) => handle),
      entries.map(({ author }: { author: { name: string } }) => author.name),
      inWindow.body.entries.map(({ authorName }: { authorName: string }) => authorName),
      participants.map(({ display_name }: { display_name: string }) => display_name),
    ].map((names) => names.sort());
  };
  const handles = ["nina", "nina2"];
  const own = (await other.post("/v1/whiteboards", { title: "Ducks" })).body.id;
  // This team has the same name as Nina's, so only the address in the mail's subject can tell the
  // two inviters apart.
  const lure = (await other.post("/v1/teams", { name: "Farm" })).body.team.id;
  const newestMail = () => cloud.use(createMailbox).list()[0]?.subject;
  // Nobody has chosen a display name yet, so the handle stands in for it everywhere.
  expect(await listNames()).toEqual([handles, handles, handles, handles]);
  // Each row holds the name that is typed and the name that others see. A leading space, a
  // zero-width space and a Cyrillic "а" all leave something that reads as "Nina", so the handle is
  // put behind it. "Signe" resembles nobody and stands alone.
  for (const [display_name, shown] of [
    [" Nina", "Nina (@nina2)"],
    ["Ni\u200bna", "Nina (@nina2)"],
    ["Nin\u0430", "Nin\u0430 (@nina2)"],
    ["Signe", "Signe"],
  ] as const) {
    await other.post("/v1/account/preferences", { display_name });
    const names = ["nina", shown].sort();
    // The first list holds handles, which a new display name leaves as they are.
    expect(await listNames()).toEqual([handles, names, names, names]);
    await other.post(`/v1/whiteboards/${own}/invite`, { email: "guest@example.org" });
    // A mail goes to somebody who may know neither person, so it gives the address whatever
    // display name is set.
    expect(newestMail()).toBe("nina@two.example invites you to the whiteboard Ducks on Corvane");
    await other.post(`/v1/teams/${lure}/invite`, { email: "guest@example.org", role: "viewer" });
    expect(newestMail()).toBe("nina@two.example invites you to Farm on Corvane");
    // The last part of the link in the mail is the invite's token.
    const page = await nina.get(`/v1/invites/${cloud.lastLink().split("/").at(-1)}`);
    expect(page.body.inviter_name).toBe("nina@two.example");
  }
  // A row with one entry is shown as typed, with the handle behind it. The full-width "＠" imitates
  // that very ending, and "Nlna" has a small L in place of the "i". The invisible U+3164 is
  // dropped, and two no-break spaces shrink to one plain space.
  for (const [display_name, shown = display_name] of [
    ["nina@one.example"],
    ["Nina (＠nina)"],
    ["Nlna"],
    ["Nina\u3164", "Nina"],
    ["Nina\u00a0\u00a0@", "Nina @"],
  ] as const) {
    await other.post("/v1/account/preferences", { display_name });
    expect((await listNames())[1]).toContain(`${shown} (@nina2)`);
  }
});

test("a list with many authors reads the accounts' names once", async () => {
  const { cloud } = scene;
  const ada = await scene.newUser();
  const { members, teams, rooms } = cloud.use(createAccountPeople);
  const team = teams.add(ada.id, "Farm");
  const [room] = rooms.listOfSpace(team.id);
  for (const name of ["Ida", "Jon", "Kim", "Lea", "Max"]) {
    const author = await scene.newUser();
    await author.post("/v1/account/preferences", { display_name: name });
    members.add(team.id, author.id, "member");
    await author.post(`/v1/rooms/room/${room?.id}/entries`, { content: "Geese" });
  }
  let reads = 0;
  // Takes the place of the SQL function from here on, so calls made during the setup are not
  // counted. It still has to return the folded text, because the query works with the result.
  cloud.db.function("fold_name", { deterministic: true }, (text) => {
    reads++;
    return String(text).toLowerCase();
  });
  expect((await ada.get(`/v1/rooms/room/${room?.id}/entries`)).body.entries).toHaveLength(5);
  // One call per account means a single pass over the table. With six accounts that is 6 calls,
  // where a pass for each of the five authors would make 30.
  expect(reads).toBe(cloud.db.prepare("SELECT count(*) FROM accounts").pluck().get());
});

test("only the receiver accepts, a group's events stay among its members, and paging loses none", async () => {
  const [ada, ben] = [await scene.newUser(), await scene.newUser()];
  await ada.post("/v1/social/connections", { recipientId: ben.id });
  // A request in the opposite direction does not count as a yes to the one that is waiting.
  expect((await ben.post("/v1/social/connections", { recipientId: ada.id })).status).toBe(409);
  const path = `/v1/social/connections/${(await ben.get("/v1/social/connections")).body.connections[0].id}`;
  // The sender is a party to the connection and gets 403. A stranger gets 404, which does not even
  // confirm that the connection exists.
  expect((await ada.patch(path, { action: "accept" })).status).toBe(403);
  expect((await (await scene.newUser()).delete(path)).status).toBe(404);
  await ben.patch(path, { action: "accept" });

  const { group } = (await ada.post("/v1/social/groups", { name: "Readers" })).body;
  for (const title of ["One", "Two"])
    await ada.post(`/v1/social/groups/${group.id}/threads`, { title, content: "x" });
  expect((await ada.get(`/v1/social/groups/${group.id}/threads`)).body.threads).toMatchObject([
    { title: "Two", author: expect.any(String) },
    { title: "One" },
  ]);
  // Ben is connected with Ada but not in her group, and `toMatchObject` also compares an array's
  // length, so neither thread may show up here.
  expect((await ben.get("/v1/social/feed")).body.items).toMatchObject([{ action: "connected" }]);
  const [newest] = (await ada.get("/v1/social/feed?limit=1")).body.items;
  // The time of the newest item, thread "Two", serves as the cursor. The next page has to go on
  // directly with "One".
  expect((await ada.get(`/v1/social/feed?before=${newest.createdAt}`)).body.items).toMatchObject([
    { metadata: { title: "One" } },
    { action: "connected" },
  ]);

  // A group can have any name, and nobody is asked before they stand in it.
  await ada.post(`/v1/social/groups/${group.id}/members`, { userId: ben.id });
  const [added] = (await ben.get("/v1/social/feed")).body.items;
  const { handle } = (await ben.get("/v1/social/connections")).body.connections[0];
  expect(added).toMatchObject({ action: "added_member", actor: { handle }, metadata: { title: "Readers" } });
});

test("one account puts somebody into ten groups a day, whom others can still add", async () => {
  const [ada, ben, eve] = [await scene.newUser(), await scene.newUser(), await scene.newUser()];
  // Makes a new group each time, so Ben is never a member already and the limit has to count
  // across groups.
  async function add(owner: typeof ada) {
    const { group } = (await owner.post("/v1/social/groups", { name: "Overdue" })).body;
    return (await owner.post(`/v1/social/groups/${group.id}/members`, { userId: ben.id })).status;
  }
  const statuses = [];
  for (let time = 1; time <= 11; time++) statuses.push(await add(ada));
  // Eve's attempt runs last, when Ada has already been stopped at her eleventh. Its 200 shows that
  // the limit belongs to the account that adds, not to Ben.
  expect([...statuses, await add(eve)]).toEqual([...Array<number>(10).fill(200), 429, 200]);
});

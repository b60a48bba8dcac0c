/** The books after somebody has left: a report that was handed on comes out the same when it is repeated. */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createAccountPeople } from "../../services/people.ts";
import { newProof, register, startTestCloud } from "../../testing/testCloud.ts";
import { bookCall } from "./testing/calls.ts";

// Reads the same reports before and after the deletion and compares them whole, then searches the
// stored rows and the database files for traces of the person.
test("deleting an account changes no figure of its team or of the service, and leaves nothing of the person", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const [ada, ben] = [await register(cloud, "ada@example.org"), await register(cloud, "ben@example.org")];
  const teamId = (await ada.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body.team.id;
  // Ben joins through the service directly, which spares the test an invitation.
  cloud.use(createAccountPeople).members.add(teamId, ben.id, "member");
  await ada.put("/v1/budget", {
    scope: "team",
    scope_id: teamId,
    period: "monthly",
    cap_usd: 10,
    on_breach: "hard-block",
  });
  // The text fields that could point to Ben carry the "bens-" prefix or his rule's name, so that
  // one search at the end can find any that remain.
  const turn = {
    teamId,
    conversationId: "bens-conversation",
    program: "bens-program",
    personaId: "bens-persona",
    workItemId: "bens-task",
    turnId: "turn-1",
    keySource: "team" as const,
    redactions: { "Bens own rule": 2 },
  };
  // The costs 1, 2, 4 and 8 give a different sum for each combination, so a wrong total shows
  // which call was left out or added.
  bookCall(cloud, ada.id, { teamId, keySource: "team", costUsd: 1 });
  bookCall(cloud, ben.id, { ...turn, status: "error", costUsd: 2 });
  bookCall(cloud, ben.id, { ...turn, costUsd: 4 });
  // This one belongs to no team, so it must stay out of the team's figures.
  bookCall(cloud, ben.id, { purpose: "desktop", costUsd: 8 });

  // The header selects the team whose books are read. Without it the request would not name one.
  const inTeam = async (path: string) =>
    (await ada.send("GET", path, undefined, { "x-workspace-id": teamId })).body;
  // Collects the figures that must survive. The time series is cut down to date and cost, and the
  // export to its redaction lines, so other content can't disturb the comparison.
  const readBooks = async () => ({
    byModel: await inTeam("/v1/finops/breakdown?dimension=model&range=90d"),
    days: (await inTeam("/v1/finops/timeseries?range=90d")).buckets.map(
      ({ date, cost_usd }: Record<string, unknown>) => [date, cost_usd],
    ),
    envelopes: (await ada.get("/v1/budget")).body,
    spenders: (await ada.get("/v1/admin/analytics/team-spend")).body.top_users,
    indicators: (await ada.get("/v1/admin/metrics?window=0")).body.kpis,
    safetyEvents: (
      await ada.get("/admin/analytics/compliance-export?format=csv&days=90&regulation=GDPR-ART30")
    ).text
      .split("\n")
      .filter((line) => line.includes("redaction")),
  });
  const before = await readBooks();
  // 1 + 2 + 4: the failed call counts towards the envelope, the desktop call of $8 doesn't.
  expect(before.envelopes[0].current_usage_usd).toBe(7);
  // One line for each of Ben's two calls in the team.
  expect(before.safetyEvents).toHaveLength(2);

  expect((await ben.delete("/v1/auth/me", { confirm: "DELETE" })).status).toBe(200);
  expect(await readBooks()).toEqual(before);
  // Ben's $2 and $4 stay together under one made-up label, so his share can still be seen without
  // his address.
  expect((await inTeam("/v1/finops/breakdown?dimension=workspace_member")).rows).toEqual([
    expect.objectContaining({ dimension: expect.stringMatching(/^Deleted account \w{8}$/), cost_usd: 6 }),
    expect.objectContaining({ dimension: "ada@example.org", cost_usd: 1 }),
  ]);

  // A call that was still running then is booked too, and names nobody either.
  bookCall(cloud, ben.id, { ...turn, costUsd: 0.5 });
  // The late call of $0.50 raises the 7 from before the deletion to 7.5.
  expect((await ada.get("/v1/budget")).body[0].current_usage_usd).toBe(7.5);
  const stored = cloud.db.prepare("SELECT * FROM calls").all();
  // Five calls were booked. The four that make up the team's $7.50 remain, and Ben's desktop call
  // outside the team is gone.
  expect(stored).toHaveLength(4);
  for (const personal of [ben.id, "bens-", "Bens own rule"])
    expect(JSON.stringify(stored)).not.toContain(personal);
  // Searches the raw bytes, including SQLite's side files such as the write-ahead log. A deleted
  // row can linger there although no query returns it any more.
  for (const name of readdirSync(cloud.folder).filter((file) => file.startsWith("cloud.sqlite")))
    expect(readFileSync(join(cloud.folder, name)).includes("ben@example.org"), name).toBe(false);
});

// Takes the reports of a finished quarter, then deletes a member, books later calls and moves the
// clock on. The second set must match the first exactly.
test("what was reported of a quarter in March can be reported again in June", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const moveTo = (day: string) => {
    cloud.clock.now = Date.parse(day);
  };
  moveTo("2026-01-01T00:00:00Z");
  // Both accounts share one proof, which is kept because each of them signs in again later.
  const proof = newProof();
  const [ada, ben] = [
    await register(cloud, "ada@example.org", proof),
    await register(cloud, "ben@example.org", proof),
  ];
  const teamId = (await ada.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body.team.id;
  cloud.use(createAccountPeople).members.add(teamId, ben.id, "member");
  const call = { teamId, redactions: { "Email address": 1 } };
  // One call lies on the very first instant of the quarter, the other near its end, booked by the
  // member who leaves later.
  for (const [day, { id }] of [
    ["2026-01-01T00:00:00Z", ada],
    ["2026-03-30T23:59:59Z", ben],
  ] as const) {
    moveTo(day);
    bookCall(cloud, id, { ...call, at: cloud.clock.now });
  }
  // The first instant after the quarter, so the reports cover a period that is over.
  moveTo("2026-04-01T00:00:00Z");

  // Ada signs in anew each time, as months pass on the clock between the two reports.
  const report = async () => {
    await ada.post("/v1/auth/login", { email: ada.email, ...proof });
    // Appends the range with "&", so each path passed in must already have a query.
    const inTeam = async (path: string) =>
      (await ada.send("GET", `/v1/finops/${path}&range=2026-Q1`, undefined, { "x-workspace-id": teamId }))
        .text;
    const read = async (path: string) => (await ada.get(path)).text;
    // Most reports are kept as raw text, so even a changed order of rows or a different number
    // format would fail the comparison.
    return {
      byModel: await inTeam("breakdown?dimension=model"),
      weeks: (JSON.parse(await inTeam("timeseries?granularity=week")).buckets as { date: string }[]).map(
        ({ date, ...bucket }) => [date, (bucket as Record<string, unknown>).cost_usd],
      ),
      own: await read("/v1/finops/export.csv?type=spend-detail&range=2026-Q1"),
      focus: await read("/v1/finops/reports/finops-insights?from=2026-Q1&format=focus-csv"),
      residency: await read("/v1/reports/eu-compliance?from=2026-Q1&format=csv"),
      safety: await read(
        "/admin/analytics/compliance-export?format=csv&days=90&quarter=2026-Q1&regulation=GDPR-ART30",
      ),
      log: await read("/audit/export?after=2026-01-01T00:00:00Z&before=2026-03-31T23:59:59.999Z"),
    };
  };
  const inMarch = await report();
  expect(JSON.parse(inMarch.byModel).totals.cost_usd).toBe(0.5);
  // The quarter runs from a Thursday to a Tuesday and touches 14 weeks that start on Monday. Weeks
  // without calls are listed too.
  expect(inMarch.weeks).toHaveLength(14);
  expect(inMarch.focus).toContain("2026-01-01T00:00:00Z");
  expect(inMarch.residency).toContain("2026-01-01,2026-03-31");
  expect(inMarch.safety.match(/personal_data_redaction/g)).toHaveLength(2);

  await ben.post("/v1/auth/login", { email: ben.email, ...proof });
  await ben.delete("/v1/auth/me", { confirm: "DELETE" });
  // The clock still stands at 1 April, so this call falls on the first instant outside the
  // quarter. It would show up if the end of the range were included by mistake.
  bookCall(cloud, ada.id, { ...call, at: cloud.clock.now });
  moveTo("2026-06-20T12:00:00Z");
  bookCall(cloud, ada.id, { ...call, at: cloud.clock.now });
  // Neither Ben's departure nor the two later calls may change a character.
  expect(await report()).toEqual(inMarch);
});

/** The books after somebody has left: a report that was handed on comes out the same when it is repeated. */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createAccountPeople } from "../../services/people.ts";
import { register, startTestCloud } from "../../testing/testCloud.ts";
import { bookCall } from "./testing/calls.ts";

// Books calls for a team of two, reads the reports, deletes one member's account through the API
// and expects the same readings again. The first reading must come before the deletion, and the
// team's owner does the asking, since the other account is gone afterwards. At the end the stored
// calls and the raw database files are searched for what could identify the person.
test("deleting an account changes no figure of its team or of the service, and leaves nothing of the person", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const [ada, ben] = [await register(cloud, "ada@example.org"), await register(cloud, "ben@example.org")];
  const teamId = (await ada.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body.team.id;
  cloud.use(createAccountPeople).members.add(teamId, ben.id, "member");
  await ada.put("/v1/budget", {
    scope: "team",
    scope_id: teamId,
    period: "monthly",
    cap_usd: 10,
    on_breach: "hard-block",
  });
  // The ids start with "bens-", so that one search at the end finds whichever of them survives.
  const turn = {
    teamId,
    conversationId: "bens-conversation",
    program: "bens-program",
    personaId: "bens-persona",
    workItemId: "bens-task",
    turnId: "turn-1",
    redactions: { "Bens own rule": 2 },
  };
  bookCall(cloud, ada.id, { teamId, costUsd: 1 });
  bookCall(cloud, ben.id, { ...turn, status: "error", costUsd: 2 });
  bookCall(cloud, ben.id, { ...turn, costUsd: 4 });
  // Carries no team, so the team's sum is 1 + 2 + 4 = 7 without these 8 dollars.
  bookCall(cloud, ben.id, { purpose: "desktop", costUsd: 8 });

  const inTeam = async (path: string) =>
    (await ada.send("GET", path, undefined, { "x-workspace-id": teamId })).body;
  // Of the buckets only date and cost are compared: they also have properties named after members,
  // and the deletion turns an address there into a pseudonym.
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
  expect(before.envelopes[0].current_usage_usd).toBe(7);
  // Ben's two team calls carry redactions. Without this check, two empty lists would pass as
  // equal.
  expect(before.safetyEvents).toHaveLength(2);

  expect((await ben.delete("/v1/auth/me", { confirm: "DELETE" })).status).toBe(200);
  expect(await readBooks()).toEqual(before);
  expect((await inTeam("/v1/finops/breakdown?dimension=workspace_member")).rows).toEqual([
    expect.objectContaining({ dimension: expect.stringMatching(/^Deleted account \w{8}$/), cost_usd: 6 }),
    expect.objectContaining({ dimension: "ada@example.org", cost_usd: 1 }),
  ]);

  // A call that was still running then is booked too, and names nobody either.
  bookCall(cloud, ben.id, { ...turn, costUsd: 0.5 });
  expect((await ada.get("/v1/budget")).body[0].current_usage_usd).toBe(7.5);
  const stored = cloud.db.prepare("SELECT * FROM calls").all();
  expect(stored).toHaveLength(4);
  for (const personal of [ben.id, "bens-", "Bens own rule"])
    expect(JSON.stringify(stored)).not.toContain(personal);
  // SQLite can leave the bytes of deleted rows in its pages and keeps recent writes in files
  // beside the database, so the raw bytes of each file with that prefix are searched, not just the
  // tables.
  for (const name of readdirSync(cloud.folder).filter((file) => file.startsWith("cloud.sqlite")))
    expect(readFileSync(join(cloud.folder, name)).includes("ben@example.org"), name).toBe(false);
});

/*
 * Exercises sign-out, sign-in, persona switching and project choice through the real stores, with
 * a fake service in place of the network. Its answers are keyed by method and path: an object is a
 * reply, a function is asked for one, and a number such as 500 is a failure. `service.answers` can
 * be altered in the middle of a test, and `service.calls` records the requests in order. The
 * stores are shared by the whole module, so each test starts from a fresh sign-out and sign-in and
 * then drives them through `getState()`.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { fakeService } from "#tests/fakeService.ts";
import { requestCache } from "../requestCache.ts";
import { authStore } from "./auth.ts";
import { staySignedIn } from "./lastUser.ts";
import { personaStore } from "./personas.ts";
import { followActiveProject, projectsStore } from "./projects.ts";

const two = {
  personas: [
    { id: "a", name: "Ada", emoji: "A", is_default: true },
    { id: "b", name: "Bo", profile_json: { sample_greeting: "Hej" } },
  ],
  active_id: "a",
};

beforeEach(async () => {
  vi.restoreAllMocks();
  fakeService();
  authStore.getState().login({ id: "mara" });
  // The stores outlast a test, so this sign-out is what empties them. For projects it also drops
  // `untoldChoice`, which no state object shows and which would otherwise win the next load.
  await authStore.getState().logout();
  authStore.getState().login({ id: "mara" });
});

it("signing out empties what belonged to the account", async () => {
  const service = fakeService({ "GET /v1/corvane/personas": two });
  await personaStore.getState().hydrate();
  await requestCache.load("teams:first", async () => ["team"]);
  localStorage.setItem("dw_vault", "{}");
  await authStore.getState().logout();
  expect(authStore.getState()).toMatchObject({ user: null, isLoggedIn: false, bootChecked: true });
  expect(localStorage.getItem("dw_vault")).toBeNull();
  expect(requestCache.entries.size).toBe(0);
  expect(personaStore.getState()).toMatchObject({ activeName: null, _personas: [] });
  // Only the last two requests are compared, as the persona list was asked for before them.
  expect(service.calls.slice(-2)).toEqual(["POST /v1/auth/logout", "POST /auth/logout"]);
});

it("what was set for a chat stays when the session ends by itself, and goes with a sign-out by hand", async () => {
  localStorage.setItem("dw_cs_chat", '{"contextStrategy":"off"}');
  await authStore.getState().logout({ hasEnded: true });
  expect(localStorage.getItem("dw_cs_chat")).toMatch("off");
  authStore.getState().login({ id: "mara" });
  await authStore.getState().logout();
  expect(localStorage.getItem("dw_cs_chat")).toBeNull();
});

it.each([
  ["smart", null],
  ["private", "private"],
])(
  "new chats of the next account are as private as it wants after somebody's default of %s",
  async (mode, left) => {
    localStorage.setItem("dw_composer_privacy", mode);
    await authStore.getState().logout();
    expect(localStorage.getItem("dw_composer_privacy")).toBe(left);
  },
);

// Mara's two values are gone while noor is signed in, and come back when mara signs in again, even
// though noor has signed out in between.
it("a default that would lose the next account its chats or its memory waits for whoever has chosen it", async () => {
  const read = () => ["dw_composer_privacy", "dw_context_strategy"].map((key) => localStorage.getItem(key));
  localStorage.setItem("dw_composer_privacy", "incognito");
  localStorage.setItem("dw_context_strategy", "off");
  await authStore.getState().logout();
  authStore.getState().login({ id: "noor" });
  expect(read()).toEqual([null, null]);
  await authStore.getState().logout();
  authStore.getState().login({ id: "mara" });
  expect(read()).toEqual(["incognito", "off"]);
});

it.each([
  ["dw_verify_mode", "1"],
  ["dw_chat_mode", "compare"],
  ["dw_keep_original_files", "true"],
  ["dw_rephrase_mode", "full"],
])("the next account neither pays for nor has files kept by somebody's %s", async (key, value) => {
  localStorage.setItem(key, value);
  await authStore.getState().logout();
  expect(localStorage.getItem(key)).toBeNull();
});

it("an account that signs in over another one finds nothing of it, and the other tabs start anew", async () => {
  fakeService({ "GET /v1/corvane/personas": two });
  await personaStore.getState().hydrate();
  await requestCache.load("teams:first", async () => ["team"]);
  // A BroadcastChannel never hears its own messages, but a second one of the same name does, so
  // this object can play another tab. It has to listen before the login, since messages aren't
  // kept for late listeners.
  const otherTab = new BroadcastChannel("corvane:signed-in");
  const told = new Promise((resolve) => {
    otherTab.onmessage = ({ data }) => resolve(data);
  });
  authStore.getState().login({ id: "noor" });
  // Nothing is awaited between the login and these checks, so the emptying has to happen within
  // the `login` call itself.
  expect(requestCache.entries.size).toBe(0);
  expect(personaStore.getState()._personas).toEqual([]);
  expect(authStore.getState()).toMatchObject({ user: { id: "noor" }, isLoggedIn: true });
  expect(await told).toBe("noor");
  otherTab.close();
});

it("who stays signed in is remembered for longer with each use, and others until the browser closes", () => {
  const written = vi.spyOn(document, "cookie", "set");
  authStore.getState().setUser({ id: "mara" });
  expect(written.mock.lastCall?.[0]).not.toContain("max-age");
  staySignedIn();
  authStore.getState().setUser({ id: "mara" });
  // The spy has collected writes since before the first `setUser`, whose last write had no
  // max-age. The two counted here last 2592000 seconds, which is 30 days of 86400.
  expect(written.mock.calls.filter(([cookie]) => cookie.includes("max-age=2592000"))).toHaveLength(2);
});

describe("personas", () => {
  it("one that was made elsewhere is switched to, also while the first list is still on its way", async () => {
    const made = { id: "c", name: "Cleo" };
    // Each request for the list takes the next entry: the first answer lacks "c", and only the
    // second has it.
    const lists = [two, { ...two, personas: [...two.personas, made] }];
    fakeService({
      "GET /v1/corvane/personas": () => lists.shift(),
      "POST /v1/corvane/personas/c/activate": { active_id: "c" },
    });
    // Left unawaited so that `activate("c")` starts while this load is under way. A switch that
    // relied on the first list alone would not find Cleo.
    const firstLoad = personaStore.getState().hydrate();
    await personaStore.getState().activate("c");
    await firstLoad;
    expect(personaStore.getState()).toMatchObject({ activeName: "Cleo", status: "confirmed" });
  });

  it("a list that was asked for before a switch doesn't take it back", async () => {
    fakeService({
      "GET /v1/corvane/personas": two,
      "POST /v1/corvane/personas/b/activate": { active_id: "b" },
    });
    await personaStore.getState().hydrate();
    // The reload is asked for first, and its answer still names "a" as active. Bo must stand
    // whichever of the two finishes last.
    const reload = personaStore.getState().hydrate();
    await Promise.all([personaStore.getState().activate("b"), reload]);
    expect(personaStore.getState()).toMatchObject({ activeName: "Bo", status: "confirmed" });
  });

  it("switch at once and roll back when the service refuses", async () => {
    fakeService({ "GET /v1/corvane/personas": two, "POST /v1/corvane/personas/b/activate": 500 });
    await personaStore.getState().hydrate();
    const switching = personaStore.getState().activate("b");
    // Read before `switching` is awaited: the new name and greeting have to show while the service
    // hasn't answered yet. After the refusal the greeting is null again, because Ada has no
    // `profile_json`.
    expect(personaStore.getState()).toMatchObject({
      activeName: "Bo",
      activeGreeting: "Hej",
      status: "pending",
    });
    await switching;
    expect(personaStore.getState()).toMatchObject({
      activeName: "Ada",
      activeGreeting: null,
      status: "error",
      lastError: { code: "ACTIVATE_FAILED" },
    });
  });

  it("activate what was asked for before the list had come, and don't ask for ever without a list", async () => {
    const service = fakeService({
      "GET /v1/corvane/personas": two,
      "POST /v1/corvane/personas/b/activate": {},
    });
    await personaStore.getState().activate("b");
    expect(personaStore.getState()).toMatchObject({ activeId: "b", status: "confirmed" });

    personaStore.setState({ _personas: [], activeId: null, status: "idle" });
    service.answers["GET /v1/corvane/personas"] = { personas: [] };
    // Emptied in place, so that the comparison below sees only the requests of the second
    // `activate`.
    service.calls.length = 0;
    await personaStore.getState().activate("b");
    // One request for the list and none to activate: an empty list ends the attempt instead of
    // asking again, and `_pendingActivate` is cleared with it.
    expect(service.calls).toEqual(["GET /v1/corvane/personas"]);
    expect(personaStore.getState()).toMatchObject({ activeName: "Corvane", _pendingActivate: null });
  });
});

describe("projects", () => {
  it("begin with one of their own for a new account", async () => {
    // An empty list passes the `every` check in `loadProjects`, so a first project is created and
    // activated. The slash in its id shows that the id is encoded in the path, as p%2F1, but
    // stored as it is.
    const service = fakeService({
      "GET /v1/projects": { projects: [] },
      "POST /v1/projects": { project: { id: "p/1", memory_scope_id: "m" } },
      "POST /v1/projects/p%2F1/activate": {},
    });
    await projectsStore.getState().load();
    expect(projectsStore.getState().activeProject).toMatchObject({ id: "p/1", title: "My Project" });
    expect(localStorage.getItem("dw_active_project_id")).toBe("p/1");
    expect(service.calls).toContain("POST /v1/projects/p%2F1/activate");
    // `remove` throws on the count of projects before it sends anything, so no answer for a DELETE
    // is needed.
    await expect(projectsStore.getState().remove("p/1")).rejects.toThrow("Cannot delete the last project");
  });

  it("are never a team's unless the user chooses it", async () => {
    const team = { id: "t", title: "T", team_id: "team" };
    const service = fakeService({
      "GET /v1/projects": { projects: [team, { id: "a", title: "A" }, { id: "b", title: "B" }] },
      "POST /v1/projects": { project: { id: "new" } },
    });
    for (const id of ["a", "b", "new"]) service.answers[`POST /v1/projects/${id}/activate`] = {};
    for (const id of ["a", "b"]) service.answers[`DELETE /v1/projects/${id}`] = {};
    // As left by somebody else who used this browser.
    localStorage.setItem("dw_active_project_id", "t");
    const { load, remove } = projectsStore.getState();
    const active = () => projectsStore.getState().activeProject?.id;
    await load();
    // None is active, and the remembered "t" is looked up among own projects only, so the first
    // own one, "a", is taken.
    expect(active()).toBe("a");
    await remove("a");
    expect(active()).toBe("b");
    // Has to be set before `remove("b")`: with no own project left, `remove` loads the list again.
    // It then holds just the team's inactive project, which leads to a new one being created.
    service.answers["GET /v1/projects"] = { projects: [team] };
    await remove("b");
    expect(active()).toBe("new");
  });

  it("stay with what was chosen here although the account has not heard of it", async () => {
    const projects = [
      { id: "t", title: "T", team_id: "team", is_active: 1 },
      { id: "a", title: "A" },
    ];
    // The 500 is swallowed by `makeActive`, so the store moves to "a" while the account still has
    // "t" active. `untoldChoice` keeps "a" for that case.
    const service = fakeService({ "GET /v1/projects": { projects }, "POST /v1/projects/a/activate": 500 });
    await projectsStore.getState().load();
    await projectsStore.getState().activate("a");
    service.answers["POST /v1/projects/a/activate"] = {};
    // The list names "t" as active, which differs from "a", so the projects load again. There
    // `untoldChoice` comes before the active one, and "a" is sent a second time, now with success,
    // which clears it.
    await followActiveProject();
    expect(projectsStore.getState().activeProject?.id).toBe("a");
    expect(service.calls.filter((call) => call === "POST /v1/projects/a/activate")).toHaveLength(2);
    // By now it has, so what is chosen elsewhere is the later choice.
    await followActiveProject();
    expect(projectsStore.getState().activeProject?.id).toBe("t");
  });

  it("leave a team's when the window has left it for none, and stay in an own one", async () => {
    const [team, own, other] = [{ id: "t", title: "T", team_id: "team" }, { id: "a" }, { id: "b" }];
    const service = fakeService({
      "GET /v1/projects": { projects: [{ ...team, is_active: 1 }, own, other] },
    });
    for (const id of ["a", "b"]) service.answers[`POST /v1/projects/${id}/activate`] = {};
    await projectsStore.getState().load();
    // No project is active now. `followActiveProject` counts that as having left a team's project,
    // but not an own one, so "t" gives way to "a" while "b" later stays.
    service.answers["GET /v1/projects"] = { projects: [team, own, other] };
    const active = () => projectsStore.getState().activeProject?.id;
    await followActiveProject();
    expect(active()).toBe("a");
    await projectsStore.getState().activate("b");
    await followActiveProject();
    expect(active()).toBe("b");
  });

  it("open the active one, else the remembered one, and move on when it is removed", async () => {
    // This one has `project_id` in place of `id`; `listProjects` fills in `id`, without which "x"
    // could be neither found nor removed.
    const projects = [
      { project_id: "x", title: "X" },
      { id: "y", title: "Y", is_active: 1 },
    ];
    fakeService({
      "GET /v1/projects": { projects },
      "DELETE /v1/projects/x": {},
      "POST /v1/projects/x/activate": {},
      "POST /v1/projects/y/activate": {},
    });
    localStorage.setItem("dw_active_project_id", "x");
    await projectsStore.getState().load();
    expect(projectsStore.getState().activeProject?.id).toBe("y");
    // Changes the very object that the fake service answers with, so the next load finds no active
    // project.
    Object.assign(projects[1] ?? {}, { is_active: 0 });
    // Set again because the first load has overwritten it with "y". With none active, the
    // remembered "x" now decides.
    localStorage.setItem("dw_active_project_id", "x");
    await projectsStore.getState().load();
    expect(projectsStore.getState().activeProject?.id).toBe("x");
    await projectsStore.getState().remove("x");
    expect(projectsStore.getState().activeProject?.id).toBe("y");
  });
});

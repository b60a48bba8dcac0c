/*
 * Runs the real theme engine against the document, localStorage and a test account service, and
 * checks what a user would see or get back. Each startEngine call stands for a page load, so a
 * second call within a test is a reload or another tab on the same storage. Results are read from
 * the inline variables and data-theme of the root element, the classes of the body, the engine's
 * state and the account's saved copy. What arrives from another tab or from the account comes
 * later, so those checks poll.
 */
import { readFileSync } from "node:fs";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { startTestService } from "#tests/testService.tsx";
import { loadCustomThemes, saveCustomTheme } from "./customThemes.ts";
import { createThemeEngine } from "./themeEngine.ts";
import { THEMES } from "./themeTraits.ts";
import { TOKEN_THEMES } from "./tokenThemes.ts";

const root = document.documentElement;
/**
 * Reads inline style only: an empty string means that the engine has set nothing and the
 * stylesheet decides.
 */
const variable = (name: string) => root.style.getPropertyValue(name);

/** A page load. */
function startEngine(stored: Record<string, string> = {}) {
  // Storage has to be filled first, because createThemeEngine reads it while it builds the store.
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, value);
  const { store, start } = createThemeEngine();
  const stop = start();
  // Runs even after a test has called stop itself; by then the channel is null and is not closed
  // twice.
  onTestFinished(() => {
    stop();
    root.removeAttribute("style");
    document.body.className = "";
  });
  // state is a function, so that every call gives the current snapshot. An object kept from an
  // earlier call does not change along.
  return { stop, state: store.getState };
}

/**
 * Just two tokens, enough to tell a theme's own values from those of the settings laid over them.
 */
const customTheme = (id: string, bg: string) =>
  ({
    id,
    name: id,
    audience: "professional",
    pickable: true,
    dark: false,
    tokens: { "--dw-bg": bg, "--dw-radius": "2px" },
  }) as const;

it("has colours for every theme", () => {
  // The paths are relative to the directory the tests are run from.
  const css = ["tokens", "themes"].map((file) => readFileSync(`ui/styles/${file}.css`, "utf8")).join();
  const ids = new Set([...THEMES, ...TOKEN_THEMES].map(({ id }) => id));
  // The set counts an id that is in both lists once, and at least 48 have to remain.
  expect(ids.size, "browsers have their ids stored, so none may go").toBeGreaterThan(47);
  // Compares a list instead of a count, so a failure names the themes that lack a rule.
  expect([...ids].filter((id) => !css.includes(`[data-theme="${id}"]`))).toEqual([]);
});

describe("at the start", () => {
  it("a first run wears the house theme with its own accent", () => {
    expect(startEngine().state().appearance).toMatchObject({ theme: "dark", density: "compact" });
    // The empty accent shows that no colour was laid over the theme's own.
    expect([root.dataset.theme, variable("--dw-accent")]).toEqual(["corvane-dark", ""]);
  });

  // The rows without corvane.themeId go through the migration. The last two have one and go
  // through the high contrast repair instead: without its flag the id is rewritten to
  // "corvane-dark", with the flag it stays.
  it.each([
    [{ dw_theme: "light" }, "corvane-linen"],
    [{ dw_theme: "light", dw_density: "compact" }, "corvane-light"],
    [{ dw_theme: "light", dw_color_theme: "amber", dw_density: "spacious" }, "paper"],
    [{ dw_theme: "dark", dw_color_theme: "emerald" }, "glass"],
    [{ dw_theme: "dark", dw_color_theme: "rose" }, "corvane-dark"],
    [{ dw_theme: "auto" }, "corvane-dark"],
    [{ dw_theme: "auto", dw_high_contrast: "true" }, "high-contrast-light"],
    [{ "corvane.themeId": "high-contrast-dark" }, "corvane-dark"],
    [{ "corvane.themeId": "high-contrast-dark", "corvane.hcRepair841": "true" }, "high-contrast-dark"],
  ])("%o of an earlier release becomes %s and stays so", (stored, themeId) => {
    expect(startEngine(stored).state().themeId).toBe(themeId);
    expect(localStorage.getItem("dw_theme")).toBeNull();
    // Loads again from what the first load left behind. Now corvane.themeId is there, so nothing
    // is migrated a second time.
    expect(startEngine().state().themeId).toBe(themeId);
  });

  // The first two parse but hold a mode that is not allowed, at the top or under appearance; the
  // third makes JSON.parse throw. All end in the same drop.
  it.each(['{"mode":"sepia"}', '{"appearance":{"mode":1}}', "{"])(
    "damaged overrides %s are dropped",
    (text) => {
      const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
      onTestFinished(() => warn.mockRestore());
      // The theme id must be stored too, as without one the overrides are never read and would be
      // empty anyway.
      expect(
        startEngine({ "corvane.themeId": "paper", "corvane.themeOverrides": text }).state().overrides,
      ).toEqual({});
      expect(localStorage.getItem("corvane.themeOverrides")).toBeNull();
    },
  );
});

describe("a change", () => {
  it("of font size or accent wins over the theme's own, also after a reload", () => {
    const { state, stop } = startEngine();
    // Only the two fields that differ from the current appearance become own settings.
    state().setAppearance({ ...state().appearance, fontSize: "xl", colorTheme: "rose" });
    stop();
    // Clears the inline variables, so that the values below must have been set by the second load.
    root.removeAttribute("style");
    startEngine();
    expect([variable("--dw-font-scale"), variable("--dw-accent")]).toEqual(["1.25", "#f43f5e"]);
    // Answers grow along.
    expect(variable("--dw-chat-font")).toMatch(/rem$/);
  });

  it.each(["corvane-dark", "terminal", "high-contrast"])(
    "to %s takes off what Paper brought, and keeps what was set by hand",
    (next) => {
      const { state } = startEngine();
      const look = () => state().appearance;
      state().setThemeId(next);
      // The look without any own settings, to compare with after the detour through Paper.
      const alone = look();
      state().setThemeId("paper");
      expect(state().appearance).toMatchObject({ fontFamily: "serif", fontSize: "l", colorTheme: "amber" });
      state().setThemeId(next);
      expect(look()).toEqual(alone);
      state().setAppearance({ ...state().appearance, fontFamily: "mono" });
      state().setThemeId("paper");
      expect(state().appearance).toMatchObject({ fontFamily: "mono", fontSize: "l" });
      // Resetting returns to the house theme and takes back every own setting, so both the mono
      // font and Paper's size go.
      state().reset();
      expect(state().appearance).toMatchObject({ fontFamily: "sans", fontSize: "m" });
    },
  );

  // A width that is too small is not raised to a minimum but gives the same 860px as no width at
  // all; a fraction is rounded.
  it.each([
    [479, "860px"],
    [900.4, "900px"],
    [1800, "1800px"],
    [null, "860px"],
  ])("of the chat's width to %s gives %s", (width, px) => {
    const { state } = startEngine();
    state().setAppearance({ ...state().appearance, chatWidthCustomPx: width });
    expect(variable("--dw-chat-width")).toBe(px);
  });

  it("to a custom theme lays its tokens on last, and the next theme takes them off", () => {
    // The second "a" replaces the first and keeps its place, hence the order a, b and the
    // background #eeeeee below.
    for (const theme of [
      customTheme("a", "#111111"),
      customTheme("b", "#222222"),
      customTheme("a", "#eeeeee"),
    ])
      saveCustomTheme(theme);
    expect(loadCustomThemes().map(({ id }) => id)).toEqual(["a", "b"]);
    const { state } = startEngine({ "corvane.themeId": "a" });
    expect([variable("--dw-bg"), variable("--dw-radius")]).toEqual(["#eeeeee", "2px"]);
    expect(document.body.classList).toContain("light");
    // An own setting beats the theme's token for the radius, while the background token stays.
    state().setAppearance({ ...state().appearance, radius: "large" });
    expect([variable("--dw-bg"), variable("--dw-radius")]).toEqual(["#eeeeee", "16px"]);
    // Unlike setThemeId, wearNewTheme also takes back the own radius, so 16px gives way to the 2px
    // of "b".
    state().wearNewTheme("b");
    expect([variable("--dw-bg"), variable("--dw-radius")]).toEqual(["#222222", "2px"]);
    state().setThemeId("nord");
    expect([variable("--dw-bg"), variable("--dw-radius")]).toEqual(["", "8px"]);
  });

  it("to a preset leaves the theme alone", () => {
    const { state } = startEngine();
    // There is a theme called "terminal" as well, so a mix-up of the two would show in data-theme.
    state().setPreset("terminal");
    expect(root.dataset.theme).toBe("corvane-dark");
    expect([...document.body.classList]).toEqual(
      expect.arrayContaining(["font-mono", "dw-bg-pattern-scanlines"]),
    );
  });

  // followSystem moves only a theme that has a pair and is in the other mode than the system.
  it.each([
    ["corvane-dark", "corvane-light"],
    ["tokyo-night", "tokyo-night"],
  ])("to following a light system takes %s to %s", (from, to) => {
    vi.stubGlobal("matchMedia", () => Object.assign(new EventTarget(), { matches: false }));
    onTestFinished(() => void vi.unstubAllGlobals());
    startEngine({ "corvane.themeId": from }).state().setMatchSystem(true);
    expect(root.dataset.theme).toBe(to);
  });

  it("to no longer following the system holds in every open tab", async () => {
    // Both engines get this one object, so a single event reaches both. While matches is true the
    // system counts as dark.
    const scheme = Object.assign(new EventTarget(), { matches: true });
    vi.stubGlobal("matchMedia", () => scheme);
    onTestFinished(() => void vi.unstubAllGlobals());
    const [here, there] = [startEngine({ "corvane.matchSystem": "true" }), startEngine()];
    here.state().setMatchSystem(false);
    await expect.poll(() => there.state().matchSystem).toBe(false);
    scheme.matches = false;
    scheme.dispatchEvent(new Event("change"));
    // Had the message not arrived, this tab would have gone to "corvane-light".
    expect(there.state().themeId).toBe("corvane-dark");
  });
});

describe("the account", () => {
  it("gets the last of a quick series of changes, and brings back what no browser keeps", async () => {
    const { account } = await startTestService();
    const { state, stop } = startEngine();
    state().setThemeId("paper");
    for (const lineHeight of ["1.4", "1.5", "2"])
      state().setAppearance({ ...state().appearance, lineHeight });
    const saved = async () => (await account.get("/v1/account/preferences")).body.appearance;
    // Paper's font, size and accent are missing here, because only what was set by hand is saved.
    await expect.poll(saved).toEqual({ lineHeight: "2" });
    stop();
    startEngine();
    // Line height has no storage key, so after the reload it can only come from the account.
    await expect.poll(() => variable("--dw-line-height")).toBe("2");
  });

  it("gives another browser what was set by hand, and takes back what was taken back", async () => {
    const { account } = await startTestService();
    const appearance = { ...startEngine().state().appearance, fontFamily: "serif", radius: "large" };
    // Of an earlier release, which kept the theme's traits too.
    await account.post("/v1/account/preferences", { appearance });
    const { state, stop } = startEngine();
    await expect.poll(() => state().own).toEqual({ fontFamily: "serif", radius: "large" });
    state().reset();
    // Queued behind the merges that reset started, so once it resolves the account is up to date.
    await state().saveToAccount();
    stop();
    expect((await account.get("/v1/account/preferences")).body.appearance).toEqual({});
    // The stored font shows at once; then the account's empty copy replaces it and the theme's
    // sans returns.
    expect(startEngine({ dw_font_family: "mono" }).state().own).toEqual({ fontFamily: "mono" });
    await expect.poll(() => document.body.classList.contains("font-sans")).toBe(true);
  });

  it("brings what another device has changed as soon as the tab is looked at again", async () => {
    const { account } = await startTestService();
    const { state } = startEngine();
    // Waits until the load at the start is over, or that one might fetch the line height and the
    // event would prove nothing.
    await state().saveToAccount();
    await account.post("/v1/account/preferences", { appearance: { lineHeight: "2" } });
    document.dispatchEvent(new Event("visibilitychange"));
    await expect.poll(() => variable("--dw-line-height")).toBe("2");
  });

  it("does not overrule a change that was made while its copy was on its way", async () => {
    const { account } = await startTestService();
    await account.post("/v1/account/preferences", { appearance: { fontSize: "s" } });
    const { state } = startEngine();
    // The engine reads the unsaved changes only after the copy has arrived, so "xxl" is laid over
    // the "s" from the account.
    state().setAppearance({ ...state().appearance, fontSize: "xxl" });
    await expect
      .poll(async () => (await account.get("/v1/account/preferences")).body.appearance.fontSize)
      .toBe("xxl");
    expect(variable("--dw-font-scale")).toBe("1.5");
  });

  it("keeps its settings when its copy fails to load, and gets the change once that works", async () => {
    const { account, fail, requests } = await startTestService();
    await account.post("/v1/account/preferences", { appearance: { lineHeight: "2" } });
    const recover = fail("GET /v1/account/preferences", 400);
    const { state } = startEngine();
    state().setAppearance({ ...state().appearance, fontSize: "xxl" });
    await expect(state().saveToAccount()).rejects.toThrow();
    // The failed load throws before anything is saved, and the change stays among the unsaved ones
    // for the next try.
    expect(requests).not.toContain("POST /v1/account/preferences");
    recover();
    await state().saveToAccount();
    const { appearance } = (await account.get("/v1/account/preferences")).body;
    expect(appearance).toEqual({ lineHeight: "2", fontSize: "xxl" });
    expect(state().own).toEqual(appearance);
  });
});

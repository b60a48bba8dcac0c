/** The figures of the usage bar, what it makes of stored choices, and when it speaks up. */
import { act, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import {
  applyUsageBarPreset,
  CHAT_USAGE_PRESETS,
  CHAT_USAGE_TILES,
  type ChatUsageContext,
  computeUsageCells,
  defaultUsageBarPrefs,
  FILES_USAGE_PRESETS,
  FILES_USAGE_TILES,
  type FilesUsageContext,
  normalizeUsageBarPrefs,
  UsageBar,
} from "./index.ts";

// Runs after a failed test too, so the fake timers of the last test cannot leak into another one.
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Goes through the detailed preset, which chooses every chat tile with its default scope. The
 * outcome maps each id to its text, and a hidden tile is simply absent, so toEqual also proves
 * which tiles stay silent.
 */
const everyTile = (context: ChatUsageContext) =>
  Object.fromEntries(
    computeUsageCells(
      applyUsageBarPreset(
        defaultUsageBarPrefs(CHAT_USAGE_TILES, CHAT_USAGE_PRESETS),
        "detailed",
        CHAT_USAGE_TILES,
        CHAT_USAGE_PRESETS,
      ),
      context,
      CHAT_USAGE_TILES,
    ).map(({ id, result }) => [id, result.detail ? `${result.value} (${result.detail})` : result.value]),
  );

test("tells only what it knows about a conversation", () => {
  // Sums over no turns are 0, so cost and tokens still show, while the other tiles return
  // undefined.
  expect(everyTile({})).toEqual({ cost: "$0.0000", tokens: "0 (0 in, 0 out)" });
  // The two replies name their figures differently on purpose. Cost is 0.01 plus 0.002, and tokens
  // are 1000 plus 520. Reply time and context fullness come from the second reply alone: 2400
  // milliseconds, and 500 of 1000 tokens. The first reply names no model and counts as "unknown".
  expect(
    everyTile({
      messages: [
        { role: "user" },
        { role: "assistant", usage: { input_tokens: 900, output: 100, cost_usd: 0.01 }, latency_ms: 1500 },
        {
          role: "assistant",
          meta: {
            model: "m1",
            usage: { inputTokens: 500, outputTokens: 20, costUsd: 0.002, latencyMs: 2400 },
          },
        },
      ],
      contextWindow: 1000,
      budgetState: { current_spend: { this_month: 95 }, hard_limit: { monthly: 100 } },
      vendor: "Mistral",
    }),
  ).toEqual({
    cost: "$0.0120",
    tokens: "1,520 (1,400 in, 120 out)",
    replyTime: "2.4 seconds",
    contextFullness: "50% (of 1,000 tokens)",
    budgetRemaining: "$5.0000 (95% used)",
    modelsUsed: "2 (unknown 1, m1 1)",
    privacy: "Protected (European data residency)",
  });
});

test("tells what lies in the files' index", () => {
  const prefs = defaultUsageBarPrefs(FILES_USAGE_TILES, FILES_USAGE_PRESETS);
  // The chunkCount of 3 must win over the symbolCount of 9, and 3 passages of 512 bytes give the
  // 1.5 kilobytes expected below. The operation alone makes the one active job.
  const context = {
    entries: [{ fileCount: 1, symbolCount: 9 }],
    indexStatus: { chunkCount: 3 },
    operation: "add",
  };
  const cells = computeUsageCells<FilesUsageContext>(prefs, context, FILES_USAGE_TILES);
  expect(cells.map(({ result }) => `${result.value} (${result.detail})`)).toEqual([
    "Indexing now (local context scan)",
    "0 bytes (0 bytes sent, 0 bytes received)",
    "1 (1 active job)",
    "0 (this device only)",
    "1.5 kilobytes (1 files, 3 symbols)",
    "Private mode (on-device only)",
  ]);
});

test("makes sense of whatever was stored", () => {
  const normalize = (raw: unknown) => normalizeUsageBarPrefs(raw, CHAT_USAGE_TILES, CHAT_USAGE_PRESETS);
  expect(normalize("nonsense")).toEqual(defaultUsageBarPrefs(CHAT_USAGE_TILES, CHAT_USAGE_PRESETS));
  // Each entry is wrong in its own way: a scope that cost does not offer, null, an unknown id, and
  // an id that every object inherits. Just the first can be repaired.
  const stored = {
    enabled: 0,
    density: "huge",
    tiles: [{ id: "cost", scope: "week" }, null, { id: "nope" }, { id: "toString" }],
    thresholds: { cost: null, tokens: "7" },
  };
  const prefs = normalize(stored);
  expect(prefs).toMatchObject({ enabled: true, density: "comfortable" });
  expect(prefs.tiles).toEqual([{ id: "cost", scope: "conversation" }]);
  // With an empty context cost has an amount of 0, and its stored limit entry is null, so the
  // grade must stay normal instead of throwing.
  expect(computeUsageCells(prefs, {}, CHAT_USAGE_TILES)[0]?.severity).toBe("normal");
});

test("warns once, also while collapsed, and keeps a preset's thresholds", async () => {
  const user = userEvent.setup();
  // 95 of 100 is 95 percent used, above the critical limit of 90 that the Budget watcher preset
  // brings. The default prefs have no limit for this tile, so the preset must be picked first.
  const context = { budgetState: { current_spend: { this_month: 95 }, hard_limit: { monthly: 100 } } };
  const { rerender } = render(<UsageBar context={context} />);
  await user.click(screen.getByRole("button", { name: "Customize" }));
  await user.click(screen.getByRole("button", { name: "Budget watcher" }));
  // getByText throws unless exactly one element matches, so calling this is already a check.
  const said = () => screen.getByText("Budget remaining critical: $5.0000", { selector: "[aria-live]" });
  expect(said()).toBeTruthy();
  expect(screen.getByText("Critical", { selector: ".badge" })).toBeTruthy();

  await user.click(screen.getByRole("button", { name: "Hide" }));
  // The reported remainder of 4 changes the dollars shown but not the 95 percent used. The
  // severity stays critical, so the old text with $5.0000 must remain: a new figure within the
  // same grade is not announced again. The badge is gone because the bar is collapsed.
  rerender(<UsageBar context={{ budgetState: { ...context.budgetState, remaining: { this_month: 4 } } }} />);
  expect(said()).toBeTruthy();
  expect(screen.queryByText("Critical", { selector: ".badge" })).toBeNull();

  // Minimal brings no thresholds, so the stored prefs must still hold those of Budget watcher,
  // next to the new density and the collapsed state.
  await user.click(screen.getByRole("button", { name: "Minimal" }));
  expect(JSON.parse(localStorage.getItem("corvane.usageBar.v1") ?? "")).toMatchObject({
    collapsed: true,
    density: "line",
    thresholds: { budgetRemaining: { warning: 70, critical: 90 } },
  });
});

test("tiles are chosen, scoped and moved", async () => {
  const user = userEvent.setup();
  render(<UsageBar storageKey="bar" />);
  // Reads storage anew on each call, so it shows what the latest click saved.
  const stored = () =>
    JSON.parse(localStorage.getItem("bar") ?? "").tiles.map((tile: { id: string; scope: string }) =>
      [tile.id, tile.scope].join("/"),
    );
  await user.click(screen.getByRole("button", { name: "Customize" }));
  await user.click(screen.getByRole("button", { name: "Budget watcher" }));
  // Budget watcher chooses cost twice, for the reply and for the month, and one click on the
  // ticked box must remove both.
  await user.click(screen.getByRole("checkbox", { name: "Cost" }));
  expect(stored()).toEqual(["budgetRemaining/month"]);
  // Ticking again appends cost at the end with its default scope, "conversation". That is why the
  // next steps can change its scope and move it ahead of the budget tile.
  await user.click(screen.getByRole("checkbox", { name: "Cost" }));
  await user.selectOptions(screen.getByRole("combobox", { name: "Cost scope" }), "This month");
  await user.click(screen.getByRole("button", { name: "Move Cost earlier" }));
  expect(stored()).toEqual(["cost/month", "budgetRemaining/month"]);
  // Cost is now first, so it has nowhere earlier to go.
  expect(screen.getByRole("button", { name: "Move Cost earlier" })).toHaveProperty("disabled", true);
});

test("counts the seconds while an answer is under way", () => {
  vi.useFakeTimers();
  // An empty usage object is enough for the message to count as a turn, so its latency of 1800
  // milliseconds is there to show once loading ends.
  const messages = [{ role: "assistant", usage: {}, latency_ms: 1800 }];
  const { rerender } = render(<UsageBar context={{ loading: true, messages }} />);
  // The context gives no elapsedSeconds, so the count must come from the bar's own clock. Wrapping
  // the timers in act lets React apply the updates before the text is looked up.
  act(() => vi.advanceTimersByTime(2000));
  expect(screen.getByText("2 seconds")).toBeTruthy();
  // With loading off, the tile turns from the running count to the measured latency: 1800 divided
  // by 1000 gives 1.8.
  rerender(<UsageBar context={{ loading: false, messages }} />);
  expect(screen.getByText("1.8 seconds")).toBeTruthy();
});

/*
 * Renders the trace view and the session log against a fake service and compares the text they
 * leave on the page. A reply that carries its own trace must be drawn without a request, while one
 * without is fetched by thread id, and the number of requests is checked along with the final
 * message. The timing rules are tested directly on plain objects. The session log store outlives a
 * single test, so it is emptied after each one, together with fake timers and spies.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, describe, expect, it, vi } from "vitest";
import { fakeService } from "#tests/fakeService.ts";
import { RightRailProvider } from "../../lib/inspector/RightRailProvider.tsx";
import { sessionLogStore } from "../../lib/inspector/sessionLog.ts";
import { normalizeTraceTiming, type TracedReply } from "../../lib/inspector/trace.ts";
import { SessionLogView } from "./SessionLogView.tsx";
import { TraceView } from "./TraceView.tsx";

/**
 * The thread id "a/b" has to arrive escaped as a%2Fb, or its slash would split the path.
 */
const TRACE = "GET /v1/sync/conversation/a%2Fb/trace";
const show = (msg: TracedReply) =>
  render(<TraceView msg={msg} threadId="a/b" />, { wrapper: RightRailProvider });
/**
 * Returns undefined when the heading stands outside a section and throws when there is no such
 * heading, so a section that was not drawn fails the test.
 */
const textOf = (heading: string) =>
  screen.getByRole("heading", { name: heading }).closest("section")?.textContent;

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  sessionLogStore.getState().clear();
});

it("shows a reply's own trace without asking the service", () => {
  const service = fakeService();
  show({
    attribution: [
      { vendor: "openrouter", model: "openrouter:meta/llama-3:free" },
      { vendor: "ollama", model: "llama3.2:3b" },
      { vendor: "openai", role: "synthesizer" },
    ],
    trace_stages: [
      { stage: "debate_round_3", status: "timeout", tokens_in: 5, cost: 0.001, duration_ms: 12 },
      { stage: "constructor", label: "Own label", sources: [{ score: 0.5 }] },
    ],
    usage: { input_tokens: 1904, output_tokens: 0, cache_read_tokens: 0, cost_usd: 0.00812 },
    compaction_stats: { active: true, phases: [{ layer: "history", tokens_before: 0, tokens_after: 0 }] },
    search_results: { sources: [{ url: "javascript:alert(1)" }, { url: "https://a.example/", title: "A" }] },
  });
  // The synthesizer is left out, and the ":free" ending turns into a badge. The space at the end
  // stands before the place of a badge that the second model does not get.
  expect(textOf("Model Used")).toBe("Model UsedOpenRoutermeta/llama-3 FREEOllamallama3.2:3b ");
  expect(textOf("Pipeline")).toBe(
    "PipelineDebate critique round 312ms5↑ · $0.00100Own labelsource 1 · score 0.50",
  );
  // An output of 0 is a known figure and stays, whereas a cache read of 0 is dropped.
  expect(textOf("Cost")).toBe("CostTokensInput1,904Output0Cost$0.00812");
  // Nothing before and nothing after must give 0%, not the NaN of 0 / 0.
  expect(textOf("Compaction")).toContain("0 → 0 (−0%)");
  // The javascript: address becomes plain text under its number, so just one of the two sources is
  // a link.
  expect([textOf("Sources"), screen.getAllByRole("link").length]).toEqual(["SourcesSource 1A", 1]);
  fireEvent.click(screen.getByRole("button", { name: "Full context" }));
  screen.getByRole("button", { name: "Disabled" });
  expect(service.calls).toEqual([]);
});

describe("a stored trace", () => {
  it.each([
    [
      { trace_json: { stages: [{ label: "Fast  Path" }], tokens_in: null }, tokens_in: 7 },
      1,
      /Fast path.*Input7/,
    ],
    [{}, 1, /predates trace capture/],
    [{ incognito: true }, 1, /incognito messages are not recorded/],
    [{ not_recorded: true }, 3, /may still be saving/],
    [404, 3, /Could not load trace data/],
    [500, 1, /Could not load trace data/],
  ])("%j is asked for %d times", async (answer, requests, text) => {
    // With these two timers faked, time moves only when the loop below advances it, 500 ms a turn,
    // so pauses between requests cost no real waiting.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const service = fakeService({ [TRACE]: answer });
    const { container } = show({});
    while (container.textContent === "Loading trace…") await act(() => vi.advanceTimersByTimeAsync(500));
    expect(container.textContent).toMatch(text);
    expect(service.calls).toHaveLength(requests);
  });

  it("gives way to the next reply's own, while it is still loading", () => {
    fakeService({ [TRACE]: { trace_pending: true } });
    const { rerender } = show({ trace_stages: [{ stage: "pending" }] });
    screen.getByText("Loading trace…");
    rerender(
      <TraceView msg={{ trace: { steps: [{ kind: "execute", output_tokens: 3 }] } }} threadId="a/b" />,
    );
    expect(textOf("Pipeline")).toBe("PipelineCall model0 in / 3 out");
  });
});

// In the first case the total is 500 + 40 = 540. In the second, 12.6 rounds to 13, the text "3" is
// no number and is dropped, and the unknown scope becomes "completion".
it.each([
  [
    { flush_ms: 40, vendor_ttft_ms: 300, ttft_ms: 500 },
    { scope: "first_safe_token", provider_ms: 300, driftwell_overhead_ms: 40, total_ms: 540 },
  ],
  [{ timing: { scope: "x", total_ms: 12.6, provider_ms: "3" } }, { scope: "completion", total_ms: 13 }],
  [{ timing: { provider_ms: -5 } }, null],
  [{ flush_ms: 40 }, null],
])("the timing of %j is %j", (source, timing) => expect(normalizeTraceTiming(source)).toEqual(timing));

it("the session log keeps the newest 2,000 rows", () => {
  const { append } = sessionLogStore.getState();
  for (let row = 1; row <= 2000; row++) append("info", `row ${row}.`);
  const { container } = render(<SessionLogView />);
  act(() => append("error", "The last."));
  // [^.]* cannot cross a full stop, and each message ends in one, so the first row shown must be
  // row 2: the 2,001st entry has pushed out row 1.
  expect(container.textContent).toMatch(/^Session log · 2000[^.]*INFOrow 2\..*ERRThe last\.$/);
});

/** Whose trace the inspector shows. */
import { render, screen } from "@testing-library/react";
import { useEffect } from "react";
import { MemoryRouter } from "react-router";
import { afterEach, expect, test, vi } from "vitest";
import { fakeService } from "#tests/fakeService.ts";
import { RightRailProvider, useRightRail } from "../../lib/inspector/RightRailProvider.tsx";
import type { TracedReply } from "../../lib/inspector/trace.ts";
import { RightRailPanel } from "./RightRailPanel.tsx";

// Checks that the inspector shows the trace of the reply it was opened with and does not fetch the
// thread's stored one instead. Each row gives a reply and the text its trace tab must contain,
// while a fake service stands ready with a different trace.
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * The panel takes no props, so the reply has to reach it through the provider's `openWithView`,
 * called in an effect.
 */
function Opened({ reply }: { reply: TracedReply }) {
  const { openWithView } = useRightRail();
  useEffect(() => openWithView("trace", reply), [openWithView, reply]);
  return <RightRailPanel />;
}

const usage = { input_tokens: 1200, output_tokens: 80, cost_usd: 0.048 };

test.each<[string, TracedReply, string]>([
  ["the window", { vendor: "anthropic", model: "claude-sonnet-5-5", usage }, "Anthropicclaude-sonnet-5-5"],
  ["another tool", {}, "No trace data for this message."],
])("an answer of %s does not pass for the service's latest turn", async (_, reply, text) => {
  // Vendor and model differ from those in the table, so showing this trace would fail the text
  // check.
  const latest = { vendor: "openai", model: "openai:gpt-5.4-mini", cost_usd: 0.001 };
  const service = fakeService({ "GET /v1/sync/conversation/a/trace": latest });
  render(
    <MemoryRouter initialEntries={["/app/chat?thread=a"]}>
      <RightRailProvider>
        <Opened reply={reply} />
      </RightRailProvider>
    </MemoryRouter>,
  );
  // Polled because the trace view is chosen in an effect, after the first render. The missing
  // space is right: `textContent` joins neighbouring elements directly.
  await expect.poll(() => screen.getByRole("tabpanel").textContent).toContain(text);
  expect(service.calls).toEqual([]);
});

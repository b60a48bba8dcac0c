/** What the trace panel says of this computer's requests, which nobody else checks for its user. */
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { sampleAnswers } from "../../dev/answers.ts";
import { createFakeBridge } from "../../dev/fakeBridge.ts";
import { TracePanel } from "./TracePanel.tsx";

// The stored key and the global bridge outlive a rendered panel, so both are removed before
// another test can see them.
afterEach(() => {
  localStorage.removeItem("corvane.tracePanel.open");
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

test("only without an account, whose service asks vendors by itself, an empty list means that nothing was sent", async () => {
  // The panel reads this key once, when it mounts. Without it the panel starts collapsed and
  // renders none of the texts.
  localStorage.setItem("corvane.tracePanel.open", "1");
  for (const [state, text] of [
    ["signed-out", "Nothing has been sent over the network."],
    ["signed-in", "What your account's service asks model vendors for you is not listed."],
  ] as const) {
    // One device means not paired, so the account state is the only difference between the two
    // rounds.
    const { bridge } = createFakeBridge({
      ...sampleAnswers(),
      "system.listTraceEntries": () => ({ entries: [] }),
      "sync.getStatus": () => ({ state: "synced", deviceCount: 1, transport: "direct" }),
      "account.getStatus": () => ({ state, persistence: "none", message: state }),
    });
    Object.assign(globalThis, { corvaneDesktop: bridge });
    render(<TracePanel trace={null} />);
    await screen.findByText(text);
    // Signed out, the sentence stands twice: once in the empty answer and once in the ledger.
    // Signed in, both must be gone.
    expect(screen.queryAllByText(/^Nothing has/)).toHaveLength(state === "signed-out" ? 2 : 0);
    // A panel left over from the first round would add its two matches to the second count.
    cleanup();
  }
});

/*
 * Runs the hook and the view together in a small host, so a draft goes the whole way from typing
 * to placeholder to bypass. The conversation's map already holds both items, which fixes the
 * placeholders the wire text must show.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { useWireXRay } from "./useWireXRay.ts";
import { WireXRay } from "./WireXRay.tsx";

const reversalMap = new Map([
  ["[EMAIL_007]", "a@x.org"],
  ["[PHONE_003]", "555-123-4567"],
]);

function Preview({ draft, chat = reversalMap }: { draft: string; chat?: Map<string, string> }) {
  const xray = useWireXRay(draft, { isPrivate: true, reversalMap: chat });
  return (
    <WireXRay
      {...xray}
      input={draft}
      privacyMode="private"
      onToggleXRay={() => xray.setXrayOpen(!xray.xrayOpen)}
      onCloseXRay={() => xray.setXrayOpen(false)}
      onToggleBypass={xray.toggleBypassWord}
    />
  );
}

test("the preview follows the draft with the conversation's placeholders, and a pressed pill lets its item through in this chat alone", async () => {
  const { container, rerender } = render(<Preview draft="Nothing personal" />);
  expect(container.textContent).toBe("");
  rerender(<Preview draft="Mail a@x.org or call 555-123-4567" />);
  // Waits, because the hook takes over a draft only after its 150 ms pause and once the patterns
  // have arrived. Later changes need no wait: they recompute from text that has already settled.
  const pill = await screen.findByRole("button", { name: "[EMAIL_007] ← a@x.org" });
  // The letter that a Mac gives for Alt with X.
  fireEvent.keyDown(window, { altKey: true, key: "≈", code: "KeyX" });
  screen.getByText("Mail [EMAIL_007] or call [PHONE_003]");
  screen.getByText(/^Names of people, places and firms are replaced too when you send/);
  screen.getByText(/^Attached files, earlier messages and saved instructions go along/);
  await userEvent.click(pill);
  screen.getByText("Mail a@x.org or call [PHONE_003]");
  expect(pill.textContent).toBe("RAW ← a@x.org");
  // The new map has equal entries but another identity, and that is what the hook's reset depends
  // on. The bypass is dropped, and the address is a placeholder again.
  rerender(<Preview draft="Mail a@x.org or call 555-123-4567" chat={new Map(reversalMap)} />);
  screen.getByText("Mail [EMAIL_007] or call [PHONE_003]");
});

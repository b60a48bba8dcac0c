/*
 * Renders the control strip over a fake bridge that lists no models, with a signed-in account in
 * Smart mode, and checks that comparing answers is shown but disabled for want of a vendor.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { sampleAnswers } from "../../../../dev/answers.ts";
import { createFakeBridge } from "../../../../dev/fakeBridge.ts";
import { createDraft } from "../draft.ts";
import { WorkbenchContext } from "../useChat.ts";
import { createWorkbench } from "../workbench.ts";
import { ChatControlStrip } from "./ControlStrip.tsx";

// The bridge sits on the global object, so it is taken away before another test could see it.
afterEach(() => void Reflect.deleteProperty(globalThis, "corvaneDesktop"));

test("what the account's service does not do is not offered while no vendor is connected here", async () => {
  const { bridge } = createFakeBridge({
    ...sampleAnswers(),
    "models.list": () => ({ models: [], favorites: [], fallbacks: [], source: "cloud", stale: false }),
  });
  Object.assign(globalThis, { corvaneDesktop: bridge });
  const workbench = createWorkbench({
    onTrace: () => {},
    activeProject: () => undefined,
    focusComposer: () => {},
    draft: createDraft(),
  });
  // Both the account and Smart mode are needed: the strip puts its reasons for a missing account
  // and for Private mode before the one expected here.
  const account = { state: "signed-in", persistence: "secure-store", message: "Signed in" } as const;
  workbench.changeMode("smart");
  workbench.store.setState({ account });
  render(
    <WorkbenchContext value={workbench}>
      <ChatControlStrip />
    </WorkbenchContext>,
  );
  fireEvent.click(await screen.findByRole("button", { name: /^Strategy: / }));
  const compare = { name: /^Compare answers.*Needs a vendor/ };
  expect(await screen.findByRole("menuitemradio", compare)).toHaveProperty("disabled", true);
});

import { act, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { createFakeBridge } from "../../dev/fakeBridge.ts";
import { ACCOUNT_UNREACHABLE, type AccountStatus } from "../lib/bridge/index.ts";
import { DesktopAccountMenu } from "./DesktopAccountMenu.tsx";

afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

test("an account is left by its user's sign-out, and not while the local service is away", async () => {
  const signedIn = {
    state: "signed-in",
    persistence: "secure-store",
    message: "So it is.",
    user: { name: "Ada" },
  } as const;
  let status: AccountStatus = signedIn;
  const fake = createFakeBridge({ "account.getStatus": () => status });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  const onAccountChanged = vi.fn();
  render(<DesktopAccountMenu onAccountChanged={onAccountChanged} />);
  const turnTo = async (next: AccountStatus, label: string) => {
    status = next;
    act(() => fake.emit("system.statusChanged", {}));
    await screen.findByText(label);
  };
  await screen.findByText("Ada");
  onAccountChanged.mockClear();
  await turnTo(ACCOUNT_UNREACHABLE, "Offline");
  await turnTo(signedIn, "Ada");
  expect(onAccountChanged).not.toHaveBeenCalled();
  await turnTo({ state: "signed-out", persistence: "none", message: "So it is." }, "Sign in");
  expect(onAccountChanged).toHaveBeenCalledOnce();
});

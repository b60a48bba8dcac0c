/*
 * Walks through the whole setup as a user would, with a fake service that accepts a single code:
 * scan, one refused code, one accepted code, recovery codes, "Done". It checks that the codes
 * can't be dismissed by accident and that the callbacks wait for the end.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, it, vi } from "vitest";
import { fakeService } from "#tests/fakeService.ts";
import { unsavedStore } from "../../../lib/drafts/unsaved.ts";
import { TotpSetupModal } from "./TotpSetupModal.tsx";

beforeEach(() => vi.restoreAllMocks());

it("turns the second factor on after one right code, and keeps the recovery codes in sight", async () => {
  const service = fakeService({
    "POST /v1/auth/corvane-2fa/setup": { secret: "JBSWY3DP", qr_url: "otpauth://totp/x?secret=JBSWY3DP" },
    "POST /v1/auth/corvane-2fa/enable": ({ code }: { code: string }) =>
      code === "12345678" ? { backup_codes: ["aa-bb", "cc-dd"] } : 400,
  });
  const [onClose, onEnabled] = [vi.fn(), vi.fn()];
  render(<TotpSetupModal onClose={onClose} onEnabled={onEnabled} />);
  await screen.findByLabelText("Two-factor authentication QR code");
  await userEvent.click(screen.getByText("Next: verify code"));
  const field = screen.getByLabelText("Authenticator code");
  // The field drops the "x" and leaves 999999, which is long enough to be sent and is refused with
  // status 400.
  await userEvent.type(field, "99x9999{Enter}");
  await screen.findByText("status 400");
  // The refusal has emptied the field. Without the "x" these are nine digits, and the limit of
  // eight leaves 12345678, the accepted code.
  await userEvent.type(field, "12345x6789{Enter}");
  await screen.findByText("aa-bb");
  await userEvent.keyboard("{Escape}");
  expect(onClose).not.toHaveBeenCalled();
  // Nor do Back or an update of the app take them away unasked.
  expect(unsavedStore.getState().size).toBe(1);
  await userEvent.click(screen.getByText("Done"));
  expect([onEnabled.mock.calls.length, onClose.mock.calls.length]).toEqual([1, 1]);
  // Going through all the steps, the refused code included, must ask for just one key.
  expect(service.calls.filter((call) => call.endsWith("/setup"))).toHaveLength(1);
});

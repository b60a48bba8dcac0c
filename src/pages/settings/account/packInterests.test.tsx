/*
 * Presses the chips of PackInterestsCard against a test service and reads the result back through
 * the same profile functions that the card uses. The first test follows tags into the encrypted
 * profile and out again, and the second lets another device's saves fall before and during the
 * card's own. Saving goes on after a click has returned, so the results are awaited with
 * `waitFor`.
 */
import { screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it } from "vitest";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { changePrivateProfile, readPrivateProfile } from "../../../lib/privateProfile/api.ts";
import { PackInterestsCard } from "./PackInterestsCard.tsx";

it("keeps what describes the user under a key that the service lacks, and forgets it again", async () => {
  const { account } = await startTestService();
  renderPage(<PackInterestsCard />);
  const press = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));
  await press("developer");
  await press("privacy");
  await waitFor(async () =>
    expect(await readPrivateProfile()).toMatchObject({
      interests: ["developer"],
      privacy_posture: ["privacy"],
    }),
  );
  // The raw reply of the service must not contain the tags in readable form.
  expect((await account.get("/v1/profile")).text).not.toMatch(/developer|privacy/);
  await press("developer");
  await press("privacy");
  // Once the last tag is gone the profile reads as null, not as a set of empty lists.
  await waitFor(async () => expect(await readPrivateProfile()).toBeNull());
});

it("keeps what another device has chosen since the page was opened, also when both save at once", async () => {
  const { hold } = await startTestService();
  renderPage(<PackInterestsCard />);
  const tag = await screen.findByRole("button", { name: "developer" });
  const chooseElsewhere = (interest: string) =>
    changePrivateProfile((stored) => ({ interests: [stored?.interests ?? [], interest].flat() }));
  // The card has already loaded, so its chips know nothing of "writer"; only a change based on the
  // stored profile can keep it.
  await chooseElsewhere("writer");
  const goOn = hold("PUT /v1/profile");
  await userEvent.click(tag);
  // A disabled chip shows that the card's save is under way, so the next change really overlaps
  // with it.
  await waitFor(() => expect(tag).toHaveProperty("disabled", true));
  await chooseElsewhere("student");
  goOn();
  await waitFor(async () =>
    expect(await readPrivateProfile()).toMatchObject({ interests: ["writer", "student", "developer"] }),
  );
});

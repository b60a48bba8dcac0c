/** The Run settings beside the chat, with the real service. */
import { cleanup, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it } from "vitest";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { setEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { readPromptPrefs } from "../../lib/preferences/promptPrefs.ts";
import { storeVendorKey } from "../../lib/vault/vendorKeySync.ts";
import { RunSettingsPanel } from "./RunSettingsPanel.tsx";

const PREFERENCES = "/v1/account/preferences";

/**
 * Returns only after the account's text is in the box, so what a test types is added to that text.
 * read asks the service itself, so it proves what was saved and not what the panel shows.
 */
async function openPanel() {
  const service = await startTestService();
  await service.account.post(PREFERENCES, { system_prompt: "Be brief." });
  renderPage(<RunSettingsPanel />);
  await screen.findByDisplayValue("Be brief.");
  const read = async () => (await service.account.get(PREFERENCES)).body.system_prompt;
  return { ...service, read, box: screen.getByLabelText("Custom instructions") };
}

it("saves the instructions when the panel goes, and keeps those that could not be saved", async () => {
  const { read, fail, box } = await openPanel();
  await userEvent.type(box, " Use metres.");
  // Removes the panel straight after the last key, without waiting for the typing pause, so the
  // save has to come from the panel's going.
  cleanup();
  await waitFor(async () => expect(await read()).toBe("Be brief. Use metres."));

  renderPage(<RunSettingsPanel />);
  // The failure lasts until mend is called, which happens after the panel has gone.
  const mend = fail(`POST ${PREFERENCES}`);
  await userEvent.type(await screen.findByDisplayValue("Be brief. Use metres."), " No jokes.");
  await screen.findByText("That did not work.");
  cleanup();
  mend();
  renderPage(<RunSettingsPanel />);
  await screen.findByDisplayValue("Be brief. Use metres. No jokes.");
  // Nothing is typed after the panel opens again: the kept draft must be saved on its own.
  await waitFor(async () => expect(await read()).toBe("Be brief. Use metres. No jokes."));
});

it.each([
  ["Keep mine", "Be brief. Use metres."],
  ["Use the other", "Answer in French."],
])("never writes over the instructions of another device: %s", async (choice, chosen) => {
  const { account, read, box } = await openPanel();
  // Written after the panel has loaded, so the edit below rests on a text that the account no
  // longer has.
  await account.post(PREFERENCES, { system_prompt: "Answer in French." });
  await userEvent.type(box, " Use metres.");
  await screen.findByText(/^This was changed elsewhere/);
  // Until the user chooses, the account keeps the other device's text.
  expect(await read()).toBe("Answer in French.");
  await press(choice);
  await waitFor(async () => expect(await read()).toBe(chosen));
  expect(box).toHaveProperty("value", chosen);
  // The copy in this browser must follow the choice as well, since that is the one the chat sends.
  expect(readPromptPrefs().systemPrompt).toBe(chosen);
});

it("offers the models of the account's keys, of which none is in memory after a reload", async () => {
  await startTestService();
  const key = crypto.getRandomValues(new Uint8Array(32));
  setEncryptionKey(key);
  // Puts the key into the account without opening it in this page, so the model can be listed only
  // if the request fetches the keys first.
  await storeVendorKey(key, "mistral", TEST_KEY);
  renderPage(<RunSettingsPanel />);
  await screen.findByRole("option", { name: "Mistral Large" });
});

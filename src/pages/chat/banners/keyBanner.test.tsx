/*
 * Opens the chat for an account without keys, on a service that has one for a vendor, and checks
 * that the shared-key banner gives way once a model runs on this computer.
 */
import { screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createServersModels } from "#service/services/assistant/vendorModels.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { RightRailProvider } from "../../../lib/inspector/RightRailProvider.tsx";
import Chat from "../Chat.tsx";

test.each([
  [0, "You're using the free shared key"],
  [1, "Ollama is running here with 1 model: ask one"],
])("without a key, beside %i models on this computer, the chat says %s", async (count, text) => {
  const env = { CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY };
  const { account, cloud, vendors } = await startTestService({ env });
  // Onboarding has to be over, since the shared-key banner stays away while the onboarding banner
  // is due.
  await account.patch("/v1/prefs", { onboarding_completed_at: new Date().toISOString() });
  if (count > 0) vendors.localModels.push({ name: "qwen3:8b" });
  cloud.use(createServersModels).forget();
  renderPage(
    <RightRailProvider>
      <Chat />
    </RightRailProvider>,
  );
  await screen.findByText(text);
  // Serves both rows: 0 local models expect 1 - 0 = 1 banner, and 1 model expects none.
  expect(screen.queryAllByText("You're using the free shared key")).toHaveLength(1 - count);
});

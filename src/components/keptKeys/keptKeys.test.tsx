/*
 * Renders offers to keep vendor keys against a started test service and checks which switches and
 * warnings they show. Each test stores its keys through the account's requests before it renders,
 * so that the offers find them when they load. Between them the tests cover which models count as
 * unanswered, which switches stay once a choice is made, and how a change in one offer reaches
 * another.
 */
import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { testKeys } from "#tests/accountKeys.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { setEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { KeptKeyOffer } from "./KeptKeyOffer.tsx";

test("a key that the service keeps reaches no model of another vendor", async () => {
  const { account } = await startTestService();
  await account.put("/v1/byok/openai/kept", { api_key: TEST_KEY });
  for (const vendor of ["openai", "anthropic"])
    await account.post(`/v1/byok/${vendor}`, { key_blob: '{"iv":"00","ciphertext":"00"}' });
  renderPage(
    <>
      <KeptKeyOffer what="Any model" />
      <KeptKeyOffer what="OpenAI's" models={["openai:gpt-5.4"]} />
      <KeptKeyOffer what="Anthropic's" models={["anthropic:claude-sonnet-5-5", ""]} />
    </>,
  );
  await screen.findByText("Anthropic's will get no answer while you are away.");
  // getByRole throws on more than one match, so this also checks that the other two offers show
  // nothing: the kept OpenAI key is enough for a model of OpenAI and for an offer that names no
  // vendor.
  const notice = within(screen.getByRole("status"));
  expect(notice.getAllByRole("switch")).toEqual([notice.getByRole("switch", { name: "Anthropic" })]);
});

test("one after the other, several vendors can be chosen", async () => {
  const { account } = await startTestService();
  const { encKey, vendorKey } = await testKeys();
  setEncryptionKey(encKey);
  for (const vendor of ["openai", "anthropic"]) await account.post(`/v1/byok/${vendor}`, vendorKey);
  renderPage(<KeptKeyOffer what="A program" />);
  // After the first click no model is unanswered, and the offer would vanish but for the choice it
  // remembers: both vendors that it listed at that moment.
  for (const name of ["OpenAI", "Anthropic"]) {
    await userEvent.click(await screen.findByRole("switch", { name }));
    await screen.findByRole("switch", { name, checked: true });
  }
  expect(screen.queryByText("A program will get no answer while you are away.")).toBeNull();
});

test("what is switched on in one offer holds in the page's others, too", async () => {
  const { account } = await startTestService();
  const { encKey, vendorKey } = await testKeys();
  setEncryptionKey(encKey);
  await account.post("/v1/byok/openai", vendorKey);
  renderPage(
    <>
      <KeptKeyOffer what="A program" />
      <KeptKeyOffer what="OpenAI's" models={["openai:gpt-5.4"]} />
    </>,
  );
  // Both warnings have to be there first, or the last check would pass on a page that is still
  // loading.
  await screen.findByText("A program will get no answer while you are away.");
  await screen.findByText("OpenAI's will get no answer while you are away.");
  const [first] = screen.getAllByRole("switch", { name: "OpenAI" });
  // The click sets a choice in its own offer alone; the other one follows by the window event.
  await userEvent.click(first as HTMLElement);
  await waitFor(() => expect(screen.queryByText(/will get no answer/)).toBeNull());
});

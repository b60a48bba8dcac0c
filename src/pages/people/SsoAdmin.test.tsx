/*
 * Drives the single sign-on page against a test service and then reads the stored configuration
 * back through the account's own requests. The first test goes from a failed load through refused
 * certificates to a save, then mounts the page anew for a second save. The other one stores
 * changes behind the open page's back, to see which are merged and which need a decision. Each
 * test starts its own service, and its steps build on what the earlier ones stored.
 */
import { rootCertificates } from "node:tls";
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { renderPage, startTestService } from "#tests/testService.tsx";
import SsoAdmin from "./SsoAdmin.tsx";

/** Also waits until the form has taken the value up. */
async function fill(label: RegExp, value = "") {
  // The pattern must fit exactly one label, as `getByLabelText` throws on none or several. Hence
  // the anchors where labels begin alike.
  fireEvent.change(screen.getByLabelText(label), { target: { value } });
  await waitFor(() => expect(screen.getByLabelText(label)).toHaveProperty("value", value));
}
const save = () => fireEvent.click(screen.getByRole("button", { name: /Save single sign-on/ }));

test("the form needs a good load and a real certificate, and a later save keeps provider and certificate", async () => {
  const { account, fail } = await startTestService();
  // The load fails until the returned function is called, so the retry further down only works
  // after `mend`.
  const mend = fail(`GET /sso/orgs/${account.id}`);
  const first = renderPage(<SsoAdmin />);
  const retry = await screen.findByRole("button", { name: "Try again" });
  // Without a loaded configuration there must be nothing to save, or a save could replace settings
  // that nobody has seen.
  expect(screen.queryByRole("button", { name: /Save/ })).toBeNull();
  mend();
  fireEvent.click(retry);

  await screen.findByLabelText(/^Email domain/);
  await fill(/^Identity provider$/, "auth0");
  await fill(/^Email domain/, "Example.org");
  await fill(/^Identity provider entity/, "urn:idp");
  await fill(/single sign-on address/, "https://idp.example.org/sso");
  save();
  await screen.findByText("Identity provider certificate is required for initial setup");
  await fill(/certificate/, "no certificate");
  save();
  await screen.findByText(/The certificate could not be read/);
  // Node's own root certificates supply a real one that can be parsed, after the empty field and
  // the unreadable text were each refused.
  await fill(/certificate/, rootCertificates[0]);
  save();
  await screen.findByText("Saved!");

  // A fresh mount has to load the stored configuration, so the blank certificate field now means
  // "keep" rather than "missing".
  first.unmount();
  renderPage(<SsoAdmin />);
  await screen.findByLabelText(/leave blank to keep existing certificate/);
  await fill(/^Identity provider entity/, "urn:other");
  save();
  await screen.findByText("Saved!");
  // An array in `toMatchObject` must match in length too, so the second save changed the one entry
  // and added none. The domain typed as Example.org is stored in lower case.
  expect((await account.get(`/sso/orgs/${account.id}`)).body.sso_configs).toMatchObject([
    { provider_name: "auth0", email_domain: "example.org", saml_idp_entity_id: "urn:other" },
  ]);
});

test("a save keeps what was stored elsewhere while the page was open", async () => {
  const { account } = await startTestService();
  const path = `/sso/orgs/${account.id}`;
  const saveElsewhere = (saml_idp_sso_url: string) =>
    account.post(`${path}/sso-config`, {
      protocol: "saml",
      provider_name: "auth0",
      email_domain: "example.org",
      saml_idp_entity_id: "urn:idp",
      saml_idp_sso_url,
      saml_idp_cert: rootCertificates[0],
    });
  await saveElsewhere("https://idp.example.org/one");
  renderPage(<SsoAdmin />);
  await screen.findByDisplayValue("https://idp.example.org/one");
  await saveElsewhere("https://idp.example.org/two");
  // The focus event makes the page load again, and a form without edits takes the newer address
  // over.
  fireEvent.focus(window);
  await screen.findByDisplayValue("https://idp.example.org/two");

  await fill(/^Identity provider entity/, "urn:other");
  // No focus follows this time, so the page still holds "two" when it saves. Only the entity was
  // edited, so "three" has to survive.
  await saveElsewhere("https://idp.example.org/three");
  save();
  await screen.findByText("Saved!");
  expect((await account.get(path)).body.sso_configs).toMatchObject([
    { saml_idp_entity_id: "urn:other", saml_idp_sso_url: "https://idp.example.org/three" },
  ]);

  // Now both sides change the same field, which can't be merged. The save waits for a choice, and
  // "Keep mine" puts this value over "four".
  await fill(/single sign-on address/, "https://idp.example.org/mine");
  await saveElsewhere("https://idp.example.org/four");
  save();
  fireEvent.click(await screen.findByRole("button", { name: "Keep mine" }));
  await screen.findByText("Saved!");
  expect((await account.get(path)).body.sso_configs).toMatchObject([
    { saml_idp_sso_url: "https://idp.example.org/mine" },
  ]);
});

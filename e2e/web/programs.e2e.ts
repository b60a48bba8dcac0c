/** Other programs: one that asks for the user's memory, and keys that serve while no browser is open. */
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { OAuthTokens } from "@modelcontextprotocol/sdk/shared/auth.js";
import { callApi, expect, test } from "./fixtures.ts";

/**
 * Nothing has to listen on this port, because the test answers the address itself. The redirect
 * URI, the route and the wait all use this one string, so they cannot drift apart.
 */
const CALLBACK = "http://localhost:33418/callback";

test("the official client of the protocol is let in on the page, and its access ends among the API keys", async ({
  page,
  service,
  signUp,
}) => {
  await signUp(page);
  await callApi(page, "POST", "/v1/account/preferences", { system_prompt: "I keep geese." });
  // This is the client's whole memory between the two connections. Each transport from open()
  // shares the one provider that reads and writes it, so tokens gained through the first are there
  // for the second.
  const held: { client?: object; tokens?: OAuthTokens | undefined; verifier: string; question?: URL } = {
    verifier: "",
  };
  const authProvider = {
    redirectUrl: CALLBACK,
    clientMetadata: { redirect_uris: [CALLBACK], client_name: "Goose" },
    clientInformation: () => held.client as { client_id: string } | undefined,
    saveClientInformation: (client: object) => void Object.assign(held, { client }),
    tokens: () => held.tokens,
    saveTokens: (tokens: OAuthTokens) => void Object.assign(held, { tokens }),
    redirectToAuthorization: (question: URL) => void Object.assign(held, { question }),
    saveCodeVerifier: (verifier: string) => void Object.assign(held, { verifier }),
    codeVerifier: () => held.verifier,
  };
  const open = () => new StreamableHTTPClientTransport(new URL("/mcp", service.origin), { authProvider });
  const first = open();
  // With no tokens held, the client registers itself, saves a verifier, hands over the address of
  // the consent page and then gives up. The rejection is therefore the expected end of this step,
  // and only after it is held.question set.
  await expect(new Client({ name: "goose", version: "1" }).connect(first)).rejects.toThrow("Unauthorized");

  // The route must stand before Allow is clicked, or the browser would be sent to a port where
  // nobody answers.
  await page.route(`${CALLBACK}**`, (route) => route.fulfill({ body: "You can close this tab." }));
  await page.goto(held.question?.href ?? "");
  await expect(page.getByRole("heading", { name: "Allow Goose to use your memory?" })).toBeVisible();
  await page.getByRole("button", { name: "Allow", exact: true }).click();
  await page.waitForURL(`${CALLBACK}**`);
  // The code is traded for tokens together with the verifier saved during the failed connect, so
  // held must not be reset in between.
  await first.finishAuth(new URL(page.url()).searchParams.get("code") ?? "");

  // A transport can be started only once, so the second attempt needs a new one from open().
  const client = new Client({ name: "goose", version: "1" });
  await client.connect(open());
  const read = () => client.callTool({ name: "read_context", arguments: {} });
  expect(JSON.stringify(await read())).toContain("I keep geese.");

  await page.goto("/app/advanced?tab=api-keys");
  await page.getByRole("button", { name: "Turn on Advanced features" }).click();
  await page.getByRole("row", { name: /Goose/ }).getByRole("button", { name: "Revoke" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Revoke" }).click();
  await expect(page.getByText("No keys yet.")).toBeVisible();
  // The client still holds its tokens and its connection, so this failure shows that the service
  // refuses them, not merely that the row has left the list.
  await expect(read()).rejects.toThrow();
});

test("a routine that no key would reach says so when it is enabled, and takes one there and then", async ({
  page,
  signUp,
}) => {
  await signUp(page, { vendors: ["openai"] });
  const yaml = 'meta: {kind: routine, id: "@me/brief"}\nprompt: Brief me\nschedule: {cron: "0 8 * * *"}';
  await callApi(page, "POST", "/v1/routines/import", { yaml });
  await page.goto("/app/routines");
  // By hand it runs on the browser's key.
  await page.getByRole("button", { name: "Run" }).click();
  await expect(page.getByText("last: success")).toBeVisible();

  const warning = page.getByText("A routine that runs at the service will get no answer while you are away.");
  // Checked before enabling, so that the later appearance is tied to the Enable button and not to
  // the import or the run by hand.
  await expect(warning).toBeHidden();
  await page.getByRole("button", { name: "Enable" }).click();
  await expect(warning).toBeVisible();
  await page.getByRole("switch", { name: "OpenAI" }).click();
  await expect(warning).toBeHidden();

  // A fresh load of another page shows that the switch flipped inside the warning was stored as
  // the vendor's own setting.
  await page.goto("/app/vendors");
  await expect(
    page.getByRole("switch", { name: "Also for routines, agents and other programs" }),
  ).toBeChecked();
});

/** Single sign-on against another SAML library as the identity provider. */
import { execFileSync } from "node:child_process";
import { inflateRawSync } from "node:zlib";
import * as samlify from "samlify";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createAccounts } from "../../../services/accounts.ts";
import { createSecondFactor } from "../../../services/auth/secondFactor.ts";
import { createAccountPeople } from "../../../services/people.ts";
import {
  register,
  startTestCloud,
  type TestAccount,
  type TestCloud,
  WEB,
} from "../../../testing/testCloud.ts";
import { findAddress } from "./serviceProvider.ts";

const ENTITY = "https://idp.example.org";
const ENDPOINT = [{ Binding: samlify.Constants.namespace.binding.redirect, Location: `${ENTITY}/sso` }];

/**
 * Makes an identity provider with a key pair of its own, so a second call gives one whose
 * signature the first certificate does not fit. Needs `openssl` on the machine.
 */
function createProvider() {
  const pem = execFileSync(
    "openssl",
    "req -x509 -newkey rsa:2048 -nodes -subj /CN=idp -keyout -".split(" "),
    { encoding: "utf8", stdio: "pipe" },
  );
  // Key and certificate arrive in one output. The split looks ahead without consuming anything, so
  // the certificate keeps its first line.
  const [privateKey = "", signingCert = ""] = pem.split(/(?=-----BEGIN CERT)/);
  const settings = {
    entityID: ENTITY,
    privateKey,
    signingCert,
    singleSignOnService: ENDPOINT,
    singleLogoutService: ENDPOINT,
  };
  return { signingCert, idp: samlify.IdentityProvider(settings) };
}

/**
 * Shared by the whole file, and so are the accounts and configurations that a test leaves behind.
 * A test that needs somebody unconfirmed or unknown therefore uses an address that no earlier one
 * has registered.
 */
let cloud: TestCloud;
let ada: TestAccount;
let eve: TestAccount;
let provider: ReturnType<typeof createProvider>;
beforeAll(async () => {
  cloud = startTestCloud({
    env: { CORVANE_ADMINS: "eve@other.example, olga@other.example", CORVANE_OPERATORS: "olga@other.example" },
  });
  ada = await register(cloud, "ada@example.org");
  eve = await register(cloud, "eve@other.example");
  // Has to exist before the next line, because `setUpOrganisation` takes its certificate as a
  // default when it is called.
  provider = createProvider();
  await setUpOrganisation(ada);
});
afterAll(() => cloud.close());

const setUpOrganisation = (
  admin: TestAccount,
  email_domain = "example.org",
  saml_idp_cert = provider.signingCert,
) =>
  admin.post(`/sso/orgs/${admin.id}/sso-config`, {
    protocol: "saml",
    provider_name: "generic",
    email_domain,
    saml_idp_entity_id: ENTITY,
    saml_idp_sso_url: `${ENTITY}/sso`,
    saml_idp_cert,
  });

/**
 * Goes through a login up to the provider's answer, but does not post it yet. `typed` is what the
 * person enters on the sign-in page and `email` is whom the provider vouches for, so the two can
 * differ.
 */
async function startLogin({
  org = ada.id,
  typed = "",
  email = "ada@example.org",
  idp = provider.idp,
  ageMs = 0,
  edit = (xml: string) => xml,
} = {}) {
  const browser = cloud.browser();
  // The provider learns about the service from its published metadata, so that is tested along the
  // way.
  const sp = samlify.ServiceProvider({ metadata: (await browser.get(`/sso/saml/metadata/${org}`)).text });
  const page = await browser.get(`/sso/saml/login/${org}?email=${typed}`);
  const query = new URL(page.headers.get("location") ?? "").searchParams;
  // In the redirect binding the request is deflated without a header and then written in base64.
  // Its id is needed because the answer has to name the request it belongs to.
  const [, id] =
    / ID="([^"]+)"/.exec(String(inflateRawSync(Buffer.from(query.get("SAMLRequest") ?? "", "base64")))) ?? [];
  // Only `Date` is faked, so real timers go on working while the answer is signed. An age of
  // 3,600,000 ms dates it one hour back, far beyond the 60 seconds of clock skew that are
  // accepted.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - ageMs });
  const { context } = await idp
    .createLoginResponse(sp, { extract: { request: { id } } } as never, "post", { email })
    .finally(vi.useRealTimers);
  // The edit comes after signing, so whatever it changes was not signed that way.
  const answer = Buffer.from(edit(Buffer.from(context, "base64").toString())).toString("base64");

  /** Posts the answer as the provider's page does; returns what the callback page is given. */
  async function post(SAMLResponse = answer) {
    // Sent without the browser that began the login: the answer is matched by its `RelayState`,
    // and only the exchange depends on the browser.
    const { headers } = await cloud.request(`${WEB}/api/sso/saml/acs/${org}`, {
      method: "POST",
      headers: { origin: ENTITY },
      body: new URLSearchParams({ SAMLResponse, RelayState: query.get("RelayState") ?? "" }),
    });
    return Object.fromEntries(new URL(headers.get("location") ?? "").searchParams);
  }
  const exchange = async (callback: object) => (await browser.post("/v1/oauth/exchange", callback)).body;
  return { browser, answer, post, exchange };
}

test("a valid answer signs an existing account in: once, and only in the browser that asked", async () => {
  const login = await startLogin();
  const callback = await login.post();
  // The first post has spent the request, so the same answer is worth nothing now, though the code
  // from it still is.
  expect((await login.post()).code).toBe("refused");
  const other = await startLogin();
  // The first login's answer travels with the second login's state here, from which another
  // request id follows.
  expect((await other.post(login.answer)).code).toBe("refused");
  expect((await other.exchange(callback)).error).toBe("invalid_state");
  // Still works after the attempt in the wrong browser, which has not used up the code.
  await login.exchange(callback);
  expect((await login.browser.get("/v1/auth/me")).body.user.id).toBe(ada.id);
});

// The options are functions, so a provider is made or an edit chosen when its test runs and not
// while the table is read.
test.each([
  ["unsigned", () => ({ edit: (xml: string) => xml.replace(/<ds:Signature.*<\/ds:Signature>/s, "") })],
  ["changed", () => ({ email: "x@example.org", edit: (xml: string) => xml.replaceAll("x@", "ada@") })],
  ["signed by somebody else", () => ({ idp: createProvider().idp })],
  [
    "wrapped around a forged assertion",
    () => ({
      email: "x@example.org",
      // Puts an altered copy in front of the assertion whose signature still holds. A reader that
      // checks the second but takes the address from the first would let Ada in.
      edit: (xml: string) =>
        xml.replace(
          /<saml:Assertion.*<\/saml:Assertion>/s,
          (signed) => signed.replaceAll("x@", "ada@") + signed,
        ),
    }),
  ],
  [
    "cut short by a comment",
    () => ({
      email: "ada@example.org.evil.example",
      edit: (xml: string) => xml.replaceAll("org.evil", "org<!---->.evil"),
    }),
  ],
  ["expired", () => ({ ageMs: 3_600_000 })],
  ["for another domain", () => ({ email: "eve@other.example" })],
  ["for an address without an account", () => ({ email: "new@example.org" })],
])("an answer that is %s signs nobody in", async (_name, options) => {
  const login = await startLogin(options());
  // The word "refused" is exchanged like a code, and the sign-in page learns no more than this
  // error.
  expect((await login.exchange(await login.post())).error).toBe("sso_refused");
  expect((await login.browser.get("/v1/auth/me")).status).toBe(401);
});

test.each([
  ["comments", "<!--"],
  ["tags", "<"],
  ["attributes", '<a b="'],
  ["elements", "<a>"],
])("open %s, for which the parser would take minutes, never reach it", async (_name, open) => {
  // The whole answer is replaced by 100 openings. The elements fail at the 51st level, and in the
  // other three cases a "<" is left over that belongs to no tag.
  const login = await startLogin({ edit: () => open.repeat(100) });
  expect((await login.post()).code).toBe("refused");
  // The reason is read as the administrator, since the callback does not carry it. Its words show
  // that the check before the parser turned the answer away.
  const { last_refusal } = (await ada.get(`/sso/orgs/${ada.id}`)).body;
  expect(last_refusal.reason).toBe("It is not written as an identity provider writes it.");
});

/**
 * Tells from the session alone whether the login worked, so any kind of refusal counts as false.
 */
async function isSignedInBy(admin: TestAccount, { email }: TestAccount): Promise<boolean> {
  const login = await startLogin({ org: admin.id, email });
  await login.exchange(await login.post());
  return (await login.browser.get("/v1/auth/me")).status === 200;
}

test("while the provider changes its key, answers under either certificate are valid", async () => {
  const next = createProvider();
  // Both certificates go into the one field, one after the other. The configuration stays like
  // this for the tests that follow, which use the first provider.
  await setUpOrganisation(ada, "example.org", `${provider.signingCert}\n${next.signingCert}`);
  for (const { idp } of [provider, next]) {
    const login = await startLogin({ idp });
    expect((await login.exchange(await login.post())).user.email).toBe("ada@example.org");
  }
});

test("the address is also found in the usual claim, and the administrator reads why an answer was refused", async () => {
  const claim = "http://schemas.xmlsoap.org/ws/2005/05/identity/claims/emailaddress";
  // "k2h3" has no "@" and is passed over, so the address comes from the claim, in small letters.
  expect(findAddress({ nameID: "k2h3", [claim]: "Ada@example.org" })).toBe("ada@example.org");
  await (await startLogin({ email: "new@example.org" })).post();
  const readRefusal = async () => (await ada.get(`/sso/orgs/${ada.id}`)).body.last_refusal;
  expect((await readRefusal()).reason).toBe("Its address has no account.");
  await (await startLogin()).post();
  // The successful login in between has removed the refusal that was read before.
  expect(await readRefusal()).toBeNull();
});

const find = (email: string) => cloud.browser().post("/sso/saml/find", { email });

test("the sign-in page finds the organisation of an address by its domain", async () => {
  // Ben has no account yet, so the domain alone leads to the organisation.
  expect((await find("ben@example.org")).body.path).toBe(`/sso/saml/login/${ada.id}?email=ben%40example.org`);
  expect((await find("ben@elsewhere.example")).status).toBe(404);
});

test("whoever types their own address gets nobody else's account, though another person is signed in at the provider", async () => {
  await register(cloud, "cy@example.org");
  const signInAs = async (typed: string) => {
    const login = await startLogin({ typed });
    return login.exchange(await login.post());
  };
  // Cy's address is typed, but the provider answers for Ada. The other name below belongs to no
  // account, so there is nobody to compare with and Ada gets into her own.
  expect((await signInAs("cy@example.org")).error).toBe("sso_other_person");
  expect((await signInAs("another-name-of-ada@example.org")).user.email).toBe("ada@example.org");
});

test("an account whose address is not confirmed is not entered", async () => {
  const ben = await register(cloud, "ben@example.org");
  expect(await isSignedInBy(ada, ben)).toBe(false);
  // The only thing that changes between the two attempts, so the confirmation must be what
  // decides.
  cloud.use(createAccounts).setVerified(ben.id);
  expect(await isSignedInBy(ada, ben)).toBe(true);
});

test("an administrator who is no operator reaches only their own team, in their own domain", async () => {
  const [kim, olga] = [
    await register(cloud, "kim@other.example"),
    await register(cloud, "olga@other.example"),
  ];
  // With all three confirmed, the refusals below can only come from the domain, the team or the
  // operator's role.
  for (const { id } of [eve, kim, olga]) cloud.use(createAccounts).setVerified(id);
  expect((await setUpOrganisation(eve)).status).toBe(403);
  expect((await setUpOrganisation(eve, "other.example")).status).toBe(200);
  // Kim's address is in the domain and confirmed, but Kim has joined no team of Eve's.
  expect(await isSignedInBy(eve, kim)).toBe(false);
  expect((await setUpOrganisation(olga, "other.example")).status).toBe(200);
  // Two organisations now have this domain. Eve's may not sign Kim in and the operator's may, so
  // the latter is named.
  expect((await find(kim.email)).body.path, "whoever may").toContain(olga.id);

  const { team } = (await eve.post("/v1/teams", { name: "Ours" })).body;
  for (const { id } of [kim, olga]) cloud.use(createAccountPeople).members.add(team.id, id, "member");
  expect(await isSignedInBy(eve, kim)).toBe(true);
  // Olga is in Eve's team as well, but an operator is refused before teams are looked at.
  expect(await isSignedInBy(eve, olga), "an operator").toBe(false);
});

test("the second factor is still asked for", async () => {
  // Only the next call is answered with true. After that the real method is used again.
  vi.spyOn(cloud.use(createSecondFactor), "isOn").mockReturnValueOnce(true);
  const login = await startLogin();
  expect((await login.exchange(await login.post())).requires_2fa).toBe(true);
  // The exchange has asked for the second factor but has not opened a session.
  expect((await login.browser.get("/v1/auth/me")).status).toBe(401);
});

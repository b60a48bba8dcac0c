/*
 * Runs the sign-in pages against a faked service and checks what is left in the browser
 * afterwards: content key, local vault, return address and cookie. Most tests set the fake's
 * answers first, then render an address in an in-memory router, type as a user would and wait for
 * a text that marks the page reached. The answers have to be in place before the render, because
 * pages may ask the service as soon as they appear. Key, vault, device account and session storage
 * are shared by the pages and the tests, so several tests put them into a known state first.
 */
import { act, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { MemoryRouter, Route, Routes } from "react-router";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { type FakeService, fakeService } from "#tests/fakeService.ts";
import { errorFromBody } from "../../lib/api/errors.ts";
import { deriveSignInKeys } from "../../lib/crypto/accountKeys.ts";
import { clearEncryptionKey, getEncryptionKey, setEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { writeDeviceAccount } from "../../lib/crypto/deviceKeyStore.ts";
import { toBase64 } from "../../lib/crypto/encoding.ts";
import { safeNextPath } from "../../lib/navigation/nextPath.ts";
import { forgetLastUser, staySignedIn } from "../../lib/stores/lastUser.ts";
import {
  hasLocalVault,
  saveLocalVault,
  saveVaultEmail,
  unlockLocalVault,
} from "../../lib/vault/localVault.ts";
import { InviteAcceptPage } from "./InviteAcceptPage.tsx";
import { LoginPage } from "./LoginPage.tsx";
import { MagicLoginPage } from "./MagicLoginPage.tsx";
import { OAuthCallbackPage } from "./OAuthCallbackPage.tsx";
import { loginErrorMessage } from "./passwordSignIn.ts";
import { RegisterPage } from "./RegisterPage.tsx";
import { TrayAuthorizePage } from "./TrayAuthorizePage.tsx";

// The content key is held outside the rendered page and would outlive a test. Without clearing it,
// a test that expects no key could see the one that an earlier sign-in left.
beforeEach(async () => {
  vi.restoreAllMocks();
  await clearEncryptionKey();
});

// A full address is cut down to its path only when its origin is the page's own. The backslash and
// tab rows matter because a URL parser reads a backslash as a slash and drops tabs, so both would
// come out as "//other.example", which names another host. Whatever is refused, the empty string
// included, falls back to /app/chat.
it.each([
  ["/app/chats?q=x#top", "/app/chats?q=x#top"],
  ["http://localhost:3000/app/chats?q=1", "/app/chats?q=1"],
  ["//other.example", "/app/chat"],
  ["/\\other.example", "/app/chat"],
  ["/\t/other.example", "/app/chat"],
  ["/https:other.example", "/app/chat"],
  ["https://other.example/app", "/app/chat"],
  ["javascript:alert(1)", "/app/chat"],
  ["", "/app/chat"],
])("after signing in, next=%j leads to %s", (next, path) => {
  expect(safeNextPath(next)).toBe(path);
});

/**
 * Renders every route that these flows can pass through, with plain markers where the target page
 * itself does not matter. "arrived" catches any address without a route of its own, such as
 * /app/chat, so finding it means that the page has navigated away. The router keeps its address in
 * memory, so window.location is not what these tests steer.
 */
function open(address: string) {
  render(
    <MemoryRouter initialEntries={[address]}>
      <Routes>
        <Route path="/login" element={<LoginPage />} />
        <Route path="/register" element={<RegisterPage />} />
        <Route path="/magic-login/:token" element={<MagicLoginPage />} />
        <Route path="/auth/callback" element={<OAuthCallbackPage />} />
        <Route path="/invite/:token" element={<p>invited</p>} />
        <Route path="/welcome" element={<p>welcome</p>} />
        <Route path="/auth/local" element={<TrayAuthorizePage />} />
        <Route path="*" element={<p>arrived</p>} />
      </Routes>
    </MemoryRouter>,
  );
}

// The comparison is with the whole list of links, so a second provider would fail the test just as
// a missing one would.
it("offers the providers that the service has a client for, and no others", async () => {
  fakeService({ "GET /v1/corvane/site-config": { invite_only: true, providers: ["github"] } });
  open("/login");
  const links = await screen.findAllByText(/^Continue with/);
  expect(links.map((link) => link.getAttribute("href"))).toEqual([
    expect.stringMatching(/\/v1\/oauth\/github$/),
  ]);
});

// The return address has to survive both hops. /join/token travels as %2Fjoin%2Ftoken in the query
// of the login page, then of the register page, then of the login page again. Clicking the link,
// in place of a second render, proves that the register page passes on what it was given.
it.each(["join", "invite"])("leads who was invited by mail to /%s to an account, and back", async (page) => {
  fakeService({ "GET /v1/corvane/site-config": { invite_only: true, providers: [] } });
  open(`/login?next=/${page}/token`);
  const link = await screen.findByRole("link", { name: "Create your account" });
  expect(link.getAttribute("href")).toBe(`/register?next=%2F${page}%2Ftoken`);
  await userEvent.click(link);
  const back = await screen.findByRole("link", { name: "Sign in" });
  expect(back.getAttribute("href")).toBe(`/login?next=%2F${page}%2Ftoken`);
});

// The service sends the role as an identifier, and the page has to show its label: project_admin
// becomes "Project Admin". The page gets a small router of its own here, because open() puts only
// a marker at the invitation's address.
it.each([
  ["viewer", "Viewer"],
  ["project_admin", "Project Admin"],
])("tells who is invited as %s that they will be a %s", async (role, label) => {
  const invite = { space_name: "Farm", space_type: "team", is_team: true, inviter_name: "Ada", role };
  fakeService({ "GET /v1/invites/token": { ...invite, expires_at: "2031-01-01T00:00:00.000Z" } });
  render(
    <MemoryRouter initialEntries={["/token"]}>
      <Routes>
        <Route path=":token" element={<InviteAcceptPage />} />
      </Routes>
    </MemoryRouter>,
  );
  await screen.findByText(label);
});

// NFC stores an accented letter as one code point and NFD as a letter with combining marks, so the
// same password has different bytes. The proof is made from one form and the typing is always NFD.
// In the NFC row the two proofs match only if the derivation normalizes its input first.
it.each(["NFC", "NFD"])(
  "opens with accents as any keyboard writes them what was stored as %s",
  async (form) => {
    const salt = new Uint8Array(16).fill(3);
    const { authKeyHex } = await deriveSignInKeys("mật khẩu của tôi".normalize(form), salt);
    const user = { id: "m", encryption_mode: "shared" };
    // The fake compares the proof as a real service would: any other authKeyHex gets 401, and
    // "arrived" would never show. It hands out the same salt that the expected proof was derived
    // with, or no password could match.
    fakeService({
      "GET /v1/auth/salt": { argon2Salt: toBase64(salt) },
      "POST /v1/auth/login": (body: { authKeyHex: string }) =>
        body.authKeyHex === authKeyHex ? { user } : 401,
      "GET /v1/auth/me": { user },
    });
    open("/login");
    await userEvent.type(screen.getByLabelText("Email"), "mara@example.org");
    await userEvent.type(screen.getByLabelText("Password"), `${"mật khẩu của tôi".normalize("NFD")}{Enter}`);
    await screen.findByText("arrived");
  },
);

// Registering ends on "arrived" and not on the invitation itself, which waits in session storage
// for a later step. The last line needs no expect: the vault was made from the NFD typing, and the
// test fails if unlocking it with the NFC form rejects.
it("leads who was invited back to the invitation, also where somebody else was signed in before", async () => {
  fakeService({
    "GET /v1/corvane/site-config": { invite_only: true, providers: [] },
    "POST /v1/auth/register": { user: { id: "m", encryption_mode: "shared" } },
  });
  // The browser is marked as another account's before the page opens, so registering has to take
  // it over and still leave a vault that the new password opens.
  await writeDeviceAccount("somebody else");
  open("/register?next=/invite/token");
  await userEvent.type(screen.getByLabelText(/^Email/), "mara@example.org");
  await userEvent.type(screen.getByLabelText(/^Password/), `${"mật khẩu của tôi".normalize("NFD")}{Enter}`);
  await screen.findByText("arrived");
  expect(sessionStorage.getItem("dw_auth_next")).toBe("/invite/token");
  await unlockLocalVault("mật khẩu của tôi".normalize("NFC"));
});

// Each row pairs a stored return address with the text of the page it leads to. The tray page
// shows the address of the signed-in user, which is why the second row looks for the mail address.
// Without a stored address a new account goes to the welcome page.
it.each([
  ["/invite/token", "invited"],
  ["/auth/local?port=4100&nonce=n", "mara@example.org"],
  [undefined, "welcome"],
])("leads who made an account with a provider back to %s", async (next, shown) => {
  const user = { id: "m", email: "mara@example.org", encryption_mode: "shared" };
  fakeService({ "POST /v1/oauth/exchange": { user, isNewUser: true }, "GET /v1/auth/me": { user } });
  if (next) sessionStorage.setItem("dw_auth_next", next);
  open("/auth/callback?code=c&state=s");
  await screen.findByText(shown);
});

// Neither way in has a "Remember me" box, so the lasting cookie has to be set by the page itself.
// The pattern accepts two texts because one of the pages may still show its own message where the
// other has moved on.
it.each(["/auth/callback?code=c&state=s", "/magic-login/token"])(
  "who comes by %s stays signed in, and so can open the app without a connection later",
  async (address) => {
    const user = { id: "m", email: "mara@example.org", encryption_mode: "shared" };
    fakeService({
      "POST /v1/oauth/exchange": { user, isNewUser: false },
      "POST /v1/auth/magic-login": { user },
      "GET /v1/auth/me": { user },
    });
    // Clears what an earlier sign-in left, so that the cookie found at the end comes from this
    // one.
    forgetLastUser();
    open(address);
    await screen.findByText(/^(?:arrived|Signed in!)$/);
    expect(document.cookie).toContain("corvane_signed_in=stays");
  },
);

// These tests start from a vault saved under "correct horse" and a remembered mail address. The
// login page then shows that address at once and asks for the password alone.
describe("the vault of an earlier sign-in", () => {
  const argon2Salt = toBase64(new Uint8Array(16).fill(3));
  // Call this after fakeService, since it also renders the login page. The key of 32 ones and the
  // salt of sixteen twos are fixed values that differ from the service's salt of threes, so a key
  // derived during sign-in can be told from the one in the old vault.
  const leaveVault = async () => {
    await saveLocalVault("correct horse", new Uint8Array(32).fill(1), new Uint8Array(16).fill(2));
    saveVaultEmail("mara@example.org");
    open("/login");
    screen.getByText("mara@example.org");
  };

  // The service refuses both passwords, so only the vault tells the two cases apart. "correct
  // house" opens neither, which is a typing error, and the vault is kept. "correct horse" opens
  // the vault but not the account, which means that the password was changed, so the vault goes
  // and no key stays behind.
  it("stays when a letter is wrong, and goes when the vault alone still knows the password", async () => {
    fakeService({ "POST /v1/auth/login": 401, "GET /v1/auth/salt": { argon2Salt } });
    await leaveVault();
    const password = screen.getByLabelText(/^Password/);
    await userEvent.type(password, "correct house{Enter}");
    await screen.findByText("Incorrect password");
    expect(hasLocalVault()).toBe(true);

    await userEvent.clear(password);
    await userEvent.type(password, "correct horse{Enter}");
    await screen.findByText(/^Your password has changed/);
    // The page falls back to the full form, which has an Email field, and fills in the address so
    // that it need not be typed again.
    expect(screen.getByLabelText("Email")).toHaveProperty("value", "mara@example.org");
    expect([hasLocalVault(), getEncryptionKey()]).toEqual([false, null]);
  });

  // The reverse case: the vault does not know the new password, but the service accepts it. The
  // sign-in then replaces the vault, so that the new password opens it and yields the same key
  // that the browser now holds.
  it("gives way to a password that was changed on another device", async () => {
    const user = { id: "m", email: "mara@example.org", encryption_mode: "shared" };
    fakeService({
      "POST /v1/auth/login": { user },
      "GET /v1/auth/me": { user },
      "GET /v1/auth/salt": { argon2Salt },
    });
    await leaveVault();
    await userEvent.type(screen.getByLabelText(/^Password/), "another horse{Enter}");
    await screen.findByText("arrived");
    expect((await unlockLocalVault("another horse")).encKey).toEqual(getEncryptionKey());
  });

  // The vault's form is shown without asking how long to stay signed in, so the answer has to come
  // from the sign-in before. The request body shows it as rememberMe, and after a password reset
  // the full form shows it as a ticked box.
  it("is opened for as long as the last sign-in was for, and so is an account with a new password", async () => {
    onTestFinished(forgetLastUser);
    const user = { id: "m", email: "mara@example.org", encryption_mode: "shared" };
    const service = fakeService({
      "POST /v1/auth/login": { user },
      "GET /v1/auth/me": { user },
      "GET /v1/auth/salt": { argon2Salt },
    });
    // The order matters: the lasting sign-in is noted first and then ended. The choice has to
    // survive forgetLastUser, or the expected rememberMe would be false.
    staySignedIn();
    // The session has ended.
    forgetLastUser();
    await leaveVault();
    await userEvent.type(screen.getByLabelText(/^Password/), "correct horse{Enter}");
    await screen.findByText("arrived");
    expect(service.bodies).toContainEqual(expect.objectContaining({ rememberMe: true }));

    // The first page has moved on to "arrived" by now, so the second render brings the only
    // checkbox with this label.
    open("/login?reset=1");
    expect(screen.getByLabelText("Remember me on this device")).toHaveProperty("checked", true);
  });

  // The vault opens with "correct horse", but the account now answers with encryption_mode
  // "private". The key in the vault is then no longer the one for this account's content, so both
  // vault and key have to go, and the page asks for the vault setup.
  it("opens nothing for an account that has got a passphrase on another device since", async () => {
    const user = { id: "m", email: "m@x", encryption_mode: "private", encryption_salt: argon2Salt };
    // Holds what /v1/auth/me answers. It is 401 until the login has run and the user afterwards,
    // so the page cannot take the visitor for signed in before the password was sent.
    let session: object | number = 401;
    const signIn = () => {
      session = { user };
      return session;
    };
    fakeService({ "POST /v1/auth/login": signIn, "GET /v1/auth/me": () => session });
    // The browser already belongs to the same account, so the vault cannot go merely because
    // another user has come. What is left as the reason is the account's new mode.
    await writeDeviceAccount("m");
    await leaveVault();
    await userEvent.type(screen.getByLabelText(/^Password/), "correct horse{Enter}");
    await screen.findByText("Vault setup needed");
    expect([hasLocalVault(), getEncryptionKey()]).toEqual([false, null]);
  });
});

// With no vault saved, the page shows the full form with address and password. signIn adds the
// salt to the fake that the test has made, so each test lists only the answers that differ.
describe("signing in with a password", () => {
  const argon2Salt = toBase64(new Uint8Array(16).fill(3));
  const signIn = async (service: FakeService) => {
    service.answers["GET /v1/auth/salt"] = { argon2Salt };
    open("/login?next=/app/chats");
    await userEvent.type(screen.getByLabelText("Email"), "mara@example.org");
    await userEvent.type(screen.getByLabelText("Password"), "correct horse");
    await userEvent.click(screen.getByText("Sign in", { selector: "button" }));
  };

  // The fake tells three requests apart by totp_code: without one it asks for the second factor,
  // "123456" signs in, and any other code gets 401. The second code is typed without clearing the
  // field, so it is accepted only if the page has emptied the field after the refusal.
  it("sends a proof in place of the password, asks for the second factor, and leaves the key here", async () => {
    const user = { id: "m", encryption_mode: "shared" };
    const service = fakeService({
      "POST /v1/auth/login": (body: { totp_code?: string }) =>
        body.totp_code === "123456" ? { user } : body.totp_code ? 401 : { requires_2fa: true },
      "GET /v1/auth/me": { user },
    });
    await signIn(service);
    const code = await screen.findByLabelText("Authenticator code");
    await userEvent.type(code, "99x9999{Enter}");
    await screen.findByText("Invalid or expired code");
    await userEvent.type(code, "123456{Enter}");
    await screen.findByText("arrived");

    // The proof has 64 hexadecimal digits, which is 32 bytes. The next check searches all the
    // bodies sent, the reports on login attempts included, for the password itself.
    expect(service.bodies).toContainEqual(
      expect.objectContaining({ authKeyHex: expect.stringMatching(/^[0-9a-f]{64}$/), app_id: "corvane" }),
    );
    expect(JSON.stringify(service.bodies)).not.toContain("correct horse");
    expect(getEncryptionKey()).toHaveLength(32);
    expect(hasLocalVault()).toBe(true);
    // The address in ?next= was used directly, so nothing may stay in session storage that would
    // redirect a later sign-in.
    expect(sessionStorage.getItem("dw_auth_next")).toBeNull();
  });

  // For a private account completePasswordSignIn restores a key that the browser may already hold
  // and never stores the one derived from the password. Here there is none to restore, so the key
  // stays null, no vault is written and the page waits.
  it("does not put the password's key in the place of a passphrase's", async () => {
    const user = { id: "m", email: "m@x", encryption_mode: "private", encryption_salt: argon2Salt };
    const service = fakeService({ "POST /v1/auth/login": { user }, "GET /v1/auth/me": { user } });
    await signIn(service);
    await screen.findByText("Vault setup needed");
    expect(getEncryptionKey()).toBeNull();
    expect(hasLocalVault()).toBe(false);
    // As after the passphrase was given in another dialog of the page.
    act(() => setEncryptionKey(new Uint8Array(32)));
    // No click follows: setting the key is enough, so the waiting page has to notice the change by
    // itself.
    await screen.findByText("arrived");
  });

  // The last column counts the requests to the login route. An answer below 500 is final, so it is
  // sent once. A 503 is tried again after 300 ms and makes two, and the sentence appears only
  // after the second, well within the second that findByText waits by default.
  it.each([
    [404, "Account not found", 1],
    [401, "Invalid email or password", 1],
    [429, "Too many sign-in attempts. Wait a minute and try again.", 1],
    [503, "Corvane can't be reached right now. Check your connection and try again.", 2],
  ])("answers status %i with a sentence", async (status, text, attempts) => {
    const service = fakeService({ "POST /v1/auth/login": status });
    await signIn(service);
    await screen.findByText(text);
    expect(service.calls.filter((call) => call === "POST /v1/auth/login")).toHaveLength(attempts);
  });
});

// A 429 with a message of its own shows that message, here the 15 minutes. The general "Wait a
// minute" would be wrong for a longer pause, and serves only where the body says nothing.
it("says how long a pause after many tries is", () => {
  const body = { message: "Too many attempts. Wait 15 minutes and try again." };
  expect(loginErrorMessage(errorFromBody(body, 429))).toBe(body.message);
});

// The page at /auth/local reads port and nonce from its address, gets a token for the signed-in
// user and posts it to that port on this computer.
describe("signing the desktop in", () => {
  it("hands the tokens to the port that asked for them", async () => {
    const service = fakeService({
      "GET /v1/auth/me": { user: { id: "m", email: "m@x" } },
      "POST /v1/auth/issue-tray-token": { accessToken: "token" },
      "POST /callback": {},
    });
    open("/auth/local?port=7841&nonce=n0");
    await userEvent.click(await screen.findByText("Authorize", { selector: "button" }));
    await screen.findByText("Authorized!");
    // The post to the local port has to be the last request. The nonce goes back unchanged, and
    // refreshToken is sent as null because the service's answer held none.
    expect(vi.mocked(fetch).mock.calls.at(-1)?.[0]).toBe("http://127.0.0.1:7841/callback");
    expect(service.bodies.at(-1)).toMatchObject({ accessToken: "token", refreshToken: null, nonce: "n0" });
  });

  it("says where to begin again when the window has given up waiting", async () => {
    fakeService({
      "GET /v1/auth/me": { user: { id: "m", email: "m@x" } },
      "POST /v1/auth/issue-tray-token": { accessToken: "token" },
      "POST /callback": () => {
        // fetch rejects with a TypeError when nothing can be reached, so this stands for a port
        // where nobody listens any more.
        throw new TypeError("Failed to fetch");
      },
    });
    open("/auth/local?port=7841&nonce=n0");
    await userEvent.click(await screen.findByText("Authorize", { selector: "button" }));
    await screen.findByText(/no longer waits for this sign-in/);
  });

  it.each(["7841/local-import?x=", "0", "65536", "78.41", "@evil"])(
    "asks for no token for port %j",
    async (port) => {
      const service = fakeService();
      open(`/auth/local?port=${encodeURIComponent(port)}&nonce=n0`);
      await screen.findByText("Something went wrong");
      expect(service.calls).toEqual([]);
    },
  );

  // With /me and the refresh both refused, there is no session to revive. The port and nonce have
  // to be kept as well as the path, or the desktop would get no answer after the sign-in. The
  // write may come after the link is shown, hence waitFor.
  it("remembers the way back for a visitor who has to sign in first", async () => {
    fakeService({ "GET /v1/auth/me": 401, "POST /v1/auth/refresh": 401 });
    open("/auth/local?port=7841&nonce=n0");
    await screen.findByText("Sign in →");
    await waitFor(() =>
      expect(sessionStorage.getItem("dw_auth_next")).toBe("/auth/local?port=7841&nonce=n0"),
    );
  });
});

// Ending the first user's session must not lose the request of the desktop: the login page opens,
// and the whole address waits in session storage for the second user.
it("lets the second user of a browser in, in place of the first", async () => {
  const service = fakeService({
    "GET /v1/auth/me": { user: { id: "m", email: "m@x" } },
    "POST /v1/auth/logout": {},
  });
  open("/auth/local?port=7841&nonce=n0");
  await userEvent.click(await screen.findByRole("button", { name: "Use another account" }));
  await screen.findByLabelText("Email");
  expect(service.calls).toContain("POST /v1/auth/logout");
  expect(sessionStorage.getItem("dw_auth_next")).toBe("/auth/local?port=7841&nonce=n0");
});

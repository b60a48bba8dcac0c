/** A team's service under a public name: nginx in front, as the guide for operators sets it up, a mail server, and three browsers. */
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, expect, type Page, test } from "@playwright/test";
import { startMailServer } from "#service/testing/mailServer.ts";
import {
  acceptAgreement,
  type CloudService,
  fillRegistration,
  freePort,
  refuseAnalytics,
  startCloudService,
} from "../cloudService.ts";

const HOST = "corvane.example.org";
test.use({
  launchOptions: async ({ launchOptions }, use) =>
    use({
      ...launchOptions,
      args: [
        ...(launchOptions.args ?? []),
        `--host-resolver-rules=MAP ${HOST} 127.0.0.1, MAP * ~NOTFOUND, EXCLUDE 127.0.0.1`,
      ],
    }),
});

/**
 * beforeAll fills these, and the tests and afterAll read them. The last test takes a folder away
 * from the running nginx and does not put it back, so a test added behind it would run without
 * that folder.
 */
let folder: string;
let service: CloudService;
let proxy: ChildProcess;
let origin: string;
let plainPort: number;
let mails: Awaited<ReturnType<typeof startMailServer>>;

/** The configuration in the guide, with this test's names and ports. */
function writeProxySettings(port: number, plainPort: number, servicePort: number): string {
  const guide = readFileSync(join(import.meta.dirname, "../../docs/operating.md"), "utf8");
  // The first nginx block of the guide is taken, so a change to the guide is tested here too.
  // Without such a block the settings are empty, and nginx listens on neither port.
  const [, settings = ""] = /```nginx\n([\s\S]+?)```/.exec(guide) ?? [];
  const site = settings
    .replaceAll(/^ *listen \[::\].*\n/gm, "")
    .replace("listen 443", `listen 127.0.0.1:${port}`)
    .replace("listen 80", `listen 127.0.0.1:${plainPort}`)
    .replace(/\/etc\/letsencrypt\/live\/[^/]+/g, folder)
    .replace("/var/log/nginx/error.log", "stderr")
    .replace("127.0.0.1:4000", `127.0.0.1:${servicePort}`);
  const file = join(folder, "nginx.conf");
  // By default these folders are fixed when nginx is built, and an ordinary user often can't write
  // there. Here they share one folder, which the last test removes.
  const temporary = ["client_body", "proxy", "fastcgi", "uwsgi", "scgi"]
    .map((name) => `${name}_temp_path ${folder}/tmp;`)
    .join("\n");
  // "daemon off" keeps nginx in the foreground. The process that was spawned is then the one that
  // serves, and afterAll can end it.
  writeFileSync(
    file,
    `pid ${folder}/nginx.pid; daemon off; error_log stderr warn; events {}
    http { access_log off; ${temporary}\n${site} }`,
  );
  return file;
}

test.beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "corvane-proxy-"));
  mkdirSync(join(folder, "tmp"));
  // Browsers compare the name with subjectAltName and ignore CN, so both are given.
  const names = ["-subj", `/CN=${HOST}`, "-addext", `subjectAltName=DNS:${HOST}`];
  const files = ["-keyout", join(folder, "privkey.pem"), "-out", join(folder, "fullchain.pem")];
  // "-nodes" leaves the key without a passphrase, which nginx would otherwise ask for at its
  // start. A failing openssl throws here and ends the setup.
  execFileSync(
    "openssl",
    ["req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", ...names, ...files],
    {
      stdio: "ignore",
    },
  );
  // The order matters: the service needs the public address, with the proxy's port, at its start,
  // and the proxy's settings need the port of the running service.
  const port = await freePort();
  plainPort = await freePort();
  origin = `https://${HOST}:${port}`;
  mails = await startMailServer();
  service = await startCloudService({
    CORVANE_PUBLIC_URL: origin,
    CORVANE_SMTP_URL: mails.url,
    CORVANE_MAIL_FROM: "Corvane <corvane@example.org>",
  });
  proxy = spawn(
    "/usr/sbin/nginx",
    ["-e", "stderr", "-c", writeProxySettings(port, plainPort, service.port)],
    {
      stdio: ["ignore", "ignore", "inherit"],
    },
  );
});
test.afterAll(async () => {
  // kill gives false when the process has already ended. Its exit event would then be over, and
  // waiting for it would hang.
  if (proxy.kill()) await once(proxy, "exit");
  await service.end();
  await mails.stop();
  rmSync(folder, { recursive: true });
});

/**
 * Each call makes a context with its own cookies, so three people can be signed in side by side.
 * The certificate is self-signed, hence ignoreHTTPSErrors.
 */
async function openBrowser(browser: Browser): Promise<Page> {
  const context = await browser.newContext({ baseURL: origin, ignoreHTTPSErrors: true });
  await refuseAnalytics(context);
  return context.newPage();
}

/**
 * The request leaves from inside the page, through nginx. The page must already be on the
 * service's address, because the path is relative. The function is sent to the browser as text and
 * can't see variables out here, so the address is handed over as an argument.
 */
const askForAccess = (page: Page, email: string) =>
  page.evaluate(async (email) => {
    const confirmed = {
      isAdult: true,
      notSanctioned: true,
      agreedTerms: true,
      dataAck: true,
      voluntaryAck: true,
    };
    const body = JSON.stringify({ email, legalName: "Ben Example", ...confirmed });
    const headers = { "Content-Type": "application/json" };
    return (await fetch("/api/api/tester/signup", { method: "POST", headers, body })).status;
  }, email);

test("the operator lets a colleague in, who writes on her whiteboard, and another follows a mailed invitation", async ({
  browser,
}) => {
  const [ada, ben, cy] = [await openBrowser(browser), await openBrowser(browser), await openBrowser(browser)];
  await expect.poll(() => service.firstAccountLink()).toContain(origin);
  const plain = await fetch(`http://127.0.0.1:${plainPort}/app/chat?x=1`, { redirect: "manual" });
  // The redirect keeps the host that was asked for, the path and the query, but names no port, as
  // the guide's proxy has the standard one. Nothing of this test listens there, so fetch must not
  // follow it.
  expect([plain.status, plain.headers.get("location")]).toEqual([301, "https://127.0.0.1/app/chat?x=1"]);
  await ada.goto(service.firstAccountLink());
  await fillRegistration(ada, "ada@example.org");
  await acceptAgreement(ada);
  await ada.waitForURL("**/app/chat");
  // Else three answers at once would take all connections that a browser opens.
  const protocol = () => performance.getEntriesByType("navigation")[0]?.toJSON().nextHopProtocol;
  expect(await ada.evaluate(protocol)).toBe("h2");
  const cookies = await ada.context().cookies();
  expect(cookies.filter(({ secure, name }) => !secure && name.startsWith("corvane"))).toEqual([]);

  await ben.goto("/register");
  expect(await askForAccess(ben, "ben@example.org")).toBe(200);
  // The notice arrives over a stream, which the proxy must not hold back.
  await ada.getByRole("button", { name: "Notifications — 1 unread" }).click();
  await ada.getByText("Somebody asks for access").click();
  await ada.getByRole("button", { name: "Let ben@example.org in" }).click();
  await expect(ada.getByText("Nobody waits for an answer.")).toBeVisible();
  // The newest mail to the address counts, and the link ends at the first white space. Without a
  // mail or a link the result is "", which the polls below wait to see change.
  const findLink = (address: string, path: string) => {
    const mail = mails.state.received.findLast(({ to }) => to[0] === address);
    return new RegExp(`${origin}${path}\\S+`).exec(mail?.text ?? "")?.[0] ?? "";
  };
  // Whoever only knows the address is asked for its mail.
  await ben.reload();
  await fillRegistration(ben, "ben@example.org");
  await expect(ben.getByText("Open the link in the mail that invited you")).toBeVisible();
  await expect.poll(() => findLink("ben@example.org", "/register")).not.toBe("");
  await ben.goto(findLink("ben@example.org", "/register"));
  await fillRegistration(ben, "ben@example.org");
  await acceptAgreement(ben);
  await ben.waitForURL("**/app/chat");

  await ada.goto("/app/whiteboards");
  await ada.getByRole("button", { name: "Create your first whiteboard" }).click();
  await ada.getByLabel("Title").fill("Opening day");
  await ada.getByRole("button", { name: "Create", exact: true }).click();
  const participants = ada.getByRole("complementary", { name: "Participants" });
  await participants.getByRole("button", { name: "Invite" }).click();
  const link = await ada.getByText(/\/join\//).innerText();
  expect(link).toContain(origin);
  await ben.goto(link);
  // Ben writes once his board is connected. Ada's page is not reloaded afterwards, so his note can
  // reach her only over the open connection through nginx.
  await expect(ben.getByText("live", { exact: true })).toBeVisible();
  await ben.getByRole("button", { name: "Sticky", exact: true }).click();
  await ben.getByRole("textbox", { name: "Sticky note" }).fill("Lamps");
  await ben.getByRole("textbox", { name: "Sticky note" }).blur();
  await expect(ada.locator(".board-block .board-text")).toHaveText("Lamps");

  await ada.goto("/app/team");
  await ada.getByLabel("Team name").fill("Farm");
  await ada.getByRole("button", { name: "Create team" }).click();
  await ada.getByLabel("Email").fill("cy@example.org");
  await ada.getByRole("button", { name: "Invite", exact: true }).click();
  // Cy has no account yet. Her link leads to an invitation, from there to the registration, and
  // she still has to accept before the team is hers.
  await expect.poll(() => findLink("cy@example.org", "/invite/")).not.toBe("");
  await cy.goto(findLink("cy@example.org", "/invite/"));
  await cy.getByRole("link", { name: "Create your account" }).click();
  await fillRegistration(cy, "cy@example.org");
  await acceptAgreement(cy);
  await cy.getByRole("button", { name: "Accept invite" }).click();
  await expect(cy.getByRole("link", { name: /Farm/ })).toBeVisible();
});

test("a long question passes nginx while the disk is full", async ({ browser }) => {
  // Without its folder nginx can write no file of its own, as on a full disk.
  rmSync(join(folder, "tmp"), { recursive: true });
  // The body of 50,000 letters is larger than nginx's usual buffer for a request, 16 KB at most by
  // default. Unless the settings raise that, nginx puts the body into a file, and that fails here.
  const page = await openBrowser(browser);
  await page.goto("/login");
  const status = await page.evaluate(async () => {
    const body = JSON.stringify({ email: "a".repeat(50_000) });
    const headers = { "Content-Type": "application/json" };
    return (await fetch("/api/v1/auth/login", { method: "POST", headers, body })).status;
  });
  // The service's own refusal. Nginx would answer 500.
  expect(status).toBeLessThan(500);
});

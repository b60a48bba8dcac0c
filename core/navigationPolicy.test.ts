import { expect, test } from "vitest";
import { settings } from "#node/settings.ts";
import { isTopLevelNavigationAllowed, signInUrlForBrowser } from "./navigationPolicy.ts";

const packaged = "file:///opt/corvane/dist/renderer/index.html";
const development = "http://localhost:5173/index.html";

test.each([
  [packaged, `${packaged}#/vaults`, true],
  [packaged, `${packaged}?next=1`, false],
  [packaged, "file:///opt/corvane/dist/renderer/other.html", false],
  [packaged, "file://elsewhere/opt/corvane/dist/renderer/index.html", false],
  [packaged, "https://corvane.example/", false],
  [packaged, "no address", false],
  [development, "http://localhost:5173/any?query#fragment", true],
  [development, "http://localhost:5174/index.html", false],
  [development, "https://localhost:5173/index.html", false],
  [development, "blob:http://localhost:5173/0b0f", false],
  ["data:text/html,a", "data:text/html,b", false],
])("from %s to %s: %s", (entry, url, allowed) => {
  expect(isTopLevelNavigationAllowed(entry, url)).toBe(allowed);
});

const host = settings.signInHosts[0];

test.each([
  [`https://${host}/login?next=x`, true],
  [`https://${host}/login/reset`, true],
  [`https://${host}/v1/oauth/github`, true],
  [`https://${host}/v1/oauth/`, false],
  [`https://${host}/loginx`, false],
  [`https://${host}/Login`, false],
  [`http://${host}/login`, false],
  [`https://ann@${host}/login`, false],
  ["https://localhost/auth/local?port=1", true],
  ["https://elsewhere.example/login", false],
  ["no address", false],
])("the framed link %s leaves for the system browser: %s", (url, leaves) => {
  expect(signInUrlForBrowser(url, ["localhost"])).toBe(leaves ? url : null);
});

/** A process with a browser, for the test that kills it. */
import { startBrowser } from "../browser.ts";

const [userData = "", chromium] = process.argv.slice(2);
await startBrowser({
  userData,
  chromium,
  profile: "orphan",
  headless: true,
  flags: ["--app=data:text/html,<title>Orphan</title>"],
});
console.log("started");
setInterval(() => {}, 60_000);

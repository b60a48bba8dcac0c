/** A process that prepares profiles again and again, for the test that runs several; tells what went wrong. */
import { existsSync, rmSync } from "node:fs";
import { prepareProfile, profileFolder } from "../profile.ts";

const [userData = ""] = process.argv.slice(2);
const window = profileFolder(userData, "window");
prepareProfile(userData, window);
for (let start = 0; start < 150; start++) {
  const passing = `${userData}-${start}`;
  prepareProfile(userData, profileFolder(userData, "agent-browser"));
  prepareProfile(passing, profileFolder(passing, "window"));
  rmSync(passing, { recursive: true });
  if (!existsSync(window)) throw new Error("The profile has gone.");
}

/** Every family that the daemon serves: one line each, and nothing else is exported here. */
export { account } from "./account.ts";
export { chat } from "./chat.ts";
export { code } from "./code.ts";
export { connections } from "./connections.ts";
export { history } from "./history.ts";
export { models } from "./models.ts";
export { privacy } from "./privacy.ts";
export { projects } from "./projects.ts";
export { rooms } from "./rooms.ts";
export { sharedSettings } from "./sharedSettings.ts";
export { status } from "./status.ts";
export { teams } from "./teams.ts";
export { usage } from "./usage.ts";
export { whiteboards } from "./whiteboards.ts";

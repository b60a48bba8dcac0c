/** Every family that the daemon serves, one line each. */
import type { CreateFamily } from "../family.ts";
import { account } from "./account.ts";
import { chat } from "./chat.ts";
import { code } from "./code.ts";
import { connections } from "./connections.ts";
import { history } from "./history.ts";
import { models } from "./models.ts";
import { privacy } from "./privacy.ts";
import { projects } from "./projects.ts";
import { sharedSettings } from "./sharedSettings.ts";
import { status } from "./status.ts";
import { usage } from "./usage.ts";

export const FAMILIES: readonly CreateFamily[] = [
  status,
  chat,
  account,
  models,
  sharedSettings,
  projects,
  history,
  privacy,
  connections,
  usage,
  code,
];

/** Every family that the daemon serves, one line each. */
import type { CreateFamily } from "../family.ts";
import { status } from "./status.ts";

export const FAMILIES: readonly CreateFamily[] = [status];

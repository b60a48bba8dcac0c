/** The system's Chromium, without a window. */
import { execFileSync } from "node:child_process";
import { chromium } from "@playwright/test";

/**
 * Launches the browser at CHROMIUM_PATH, or else the one that which finds, cutting off the line
 * break it prints.
 */
export const launchChromium = (args: string[] = []) =>
  chromium.launch({
    executablePath:
      process.env.CHROMIUM_PATH ?? execFileSync("which", ["chromium"], { encoding: "utf8" }).trim(),
    args,
  });

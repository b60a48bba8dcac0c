/** The outside services that would measure visits on this site, if allowed to. As delivered there are none. */
import { config } from "../config.ts";
import { hasProductAnalytics } from "./productAnalytics.ts";

export const listMeasurement = (): string[] =>
  [
    config.googleTagId && "Google Analytics",
    hasProductAnalytics() && "PostHog",
    config.sessionReplayId && "Microsoft Clarity",
  ].filter((name) => typeof name === "string" && name !== "") as string[];

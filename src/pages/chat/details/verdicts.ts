/** How a checked answer is marked, by the confidence that the service has in it. */
import { Check, TriangleAlert, X } from "lucide-react";
import type { LucideIcon } from "#ui/index.ts";

export interface Verdict {
  icon: LucideIcon;
  tone: "good" | "warning" | "danger";
  title: string;
}

export const VERDICTS = new Map<string | undefined, Verdict>([
  ["high", { icon: Check, tone: "good", title: "High confidence" }],
  ["medium", { icon: TriangleAlert, tone: "warning", title: "Medium confidence" }],
  ["low", { icon: X, tone: "danger", title: "Low confidence" }],
]);

import { expect, test } from "vitest";
import { parseRoutine, type RoutineDocument, writeRoutine } from "./document.ts";
import type { RoutineInput } from "./inputs.ts";

/** The compiler asks for each kind here, as for each field below. */
const INPUTS = {
  memory: { type: "memory", query: "geese", maxItems: 2 },
  search: { type: "search", query: "swans", maxItems: 3 },
  web: { type: "web", url: "https://farm.example/", maxItems: 4 },
  rss: { type: "rss", url: "https://farm.example/feed", maxItems: 5 },
  spending: { type: "spending", days: 30, maxItems: 6 },
} satisfies { [Kind in RoutineInput["type"]]: RoutineInput & { type: Kind } };

test("a routine whose text was not kept is written with all that it says", () => {
  const routine: Required<RoutineDocument> = {
    dwpId: "@me/geese",
    name: "Geese",
    description: "Where they are",
    prompt: "Count them.",
    schedule: "0 9 * * 1",
    timezone: "Europe/Vienna",
    budgetCentsPerRun: 7,
    maxWallSeconds: 60,
    jitterMinutes: 5,
    inputs: Object.values(INPUTS),
    deliveries: ["email", "webhook"],
    webhookUrl: "https://farm.example/hook",
    quietHours: "22:00-07:00",
    subject: "The count",
  };
  expect(parseRoutine(writeRoutine(routine))).toEqual(routine);
});

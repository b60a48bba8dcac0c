/*
 * Checks how context files are cut into titled sections and how these are matched with memory. The
 * first cases run plain texts through the splitter alone; the last test sends files and records
 * through the whole comparison and reads a status for each target.
 */
import { expect, it } from "vitest";
import { compareContextWithMemory, contextTargetStatus, splitContextSections } from "./contextComparison.ts";

it.each([
  ["Intro\r\n# Style ##\nTabs\n#### Deep\n## Empty", { General: "Intro", Style: "Tabs\n#### Deep" }],
  ["# Code\n```\n# no heading\n~~~\n```\n# Next\nx", { Code: "```\n# no heading\n~~~\n```", Next: "x" }],
  [
    "a<!-- ctx-sync:end --><!-- ctx-sync:begin -->b<!-- ctx-sync:end -->c<!-- ctx-sync:begin -->d",
    { General: "ac" },
  ],
  ["# Kept\nx\n<!-- DW CONTEXT BRIEF -->", {}],
])("splits %j", (text, sections) => {
  expect(Object.fromEntries(splitContextSections(text, "").map(({ title, body }) => [title, body]))).toEqual(
    sections,
  );
});

it("tells for each file what memory holds, lacks and words differently", () => {
  const targets = compareContextWithMemory(
    [
      { path: "CLAUDE.md", text: "# Indent\nUse  TABS\n# Tests\nVitest" },
      { path: ".cursor/rules/a.mdc", text: "---\nglobs: *\n---\nuse tabs" },
      { path: ".github/copilot-instructions.md", text: "Be brief" },
    ],
    [
      { id: "1", summary: "", body: "use tabs" },
      { id: "2", summary: "tests", body: "Jest" },
      { id: "3", summary: "Tests", body: "Mocha" },
    ],
  );
  // CLAUDE.md has one text that memory holds and one that differs under the summary "tests".
  // AGENTS.md was not given. The Cursor rule repeats words already counted for CLAUDE.md, so it
  // has none of its own, and "Be brief" is unknown.
  expect(targets.map(contextTargetStatus)).toEqual(["conflict", "absent", "empty", "missing"]);
  expect(targets[0]).toMatchObject({
    decisions: 2,
    inMemory: 1,
    conflicts: [{ title: "Tests", memoryId: "2" }],
  });
});

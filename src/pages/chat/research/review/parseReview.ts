/** Reads the text of a review: a section for each reviewer, and findings under markers of their severity. */

export const SEVERITIES = ["critical", "major", "minor", "praise"] as const;
export type ReviewFindings = Record<(typeof SEVERITIES)[number], string[]>;

/** Whatever begins like a heading ends the section before it, but only a whole heading starts one. */
const HEADING_START = /(?=###\s+Reviewer\s+\d)/i;
const HEADING = /^###\s+Reviewer\s+(\d+)\s*\n/i;
const MARKER = /<!-- dw-review:(\w+) -->/;

/** A text with fewer than two headings goes whole to the third reviewer. */
export function splitReviewerSections(text: string): string[] {
  const sections = text.split(HEADING_START).flatMap((piece) => {
    const heading = HEADING.exec(piece);
    return heading ? [{ reviewer: Number(heading[1]), body: piece.slice(heading[0].length).trim() }] : [];
  });
  if (sections.length < 2) return ["", "", text];
  return [1, 2, 3].map((number) => sections.findLast(({ reviewer }) => reviewer === number)?.body ?? "");
}

export function parseReviewFindings(text: string): ReviewFindings {
  const findings: ReviewFindings = { critical: [], major: [], minor: [], praise: [] };
  let current: keyof ReviewFindings | undefined;
  for (const line of text.split("\n")) {
    const marker = MARKER.exec(line);
    if (marker) current = SEVERITIES.find((severity) => severity === marker[1]);
    else if (current && line.startsWith("- ")) findings[current].push(line.slice(2).trim());
  }
  return findings;
}

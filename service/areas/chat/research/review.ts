/** Three reviewers read one diff or document at the same time, each with its own focus. */

import { CUT_NOTES } from "#common/chat/cutNotes.ts";
import type { Candidate, PanelAnswer, Questions } from "#node/models/askModels.ts";
import { wrapInTag } from "#node/models/chatModes.ts";
import type { Panel } from "../../../services/assistant/assistant.ts";
import type { Show } from "../../../services/assistant/steps/policyPost.ts";

export const REVIEW_FOCUSES = [
  "correctness: bugs, wrong statements, missed cases",
  "risk: security, privacy, lost data, performance",
  "clarity: structure, naming, wording, tests",
] as const;

const SEVERITIES = ["critical", "major", "minor", "praise"] as const;
type Finding = readonly [severity: string, text: string];

const FINDING = /^[\s*_>-]{0,8}(critical|major|minor|praise)[*_]{0,2}:[*_]{0,2}(.+)$/i;

const taskFor = (text: string, focus: string) =>
  `${wrapInTag("material", text)}\n\nReview this material. Your focus is ${focus}. Write one finding on each line and nothing else. Begin each line with "critical:", "major:", "minor:" or "praise:".`;

/** Many reviewers go on in the next lines, such as with what would mend it. Nothing else shows these. */
function readFindings(text: string): Finding[] {
  const findings: [severity: string, text: string][] = [];
  for (const line of text.split(/\r?\n/)) {
    const [, severity, begun = ""] = FINDING.exec(line) ?? [];
    const before = findings.at(-1);
    if (severity) findings.push([severity.toLowerCase(), begun]);
    else if (before) before[1] += `\n${line}`;
  }
  return findings;
}

/** A reviewer that failed, or kept to no form, must not look like one that found nothing. */
function findingsOf({ answer, error }: PanelAnswer): Finding[] {
  if (!answer) return [["major", `This reviewer gave no answer. ${error}`]];
  const found = readFindings(answer.text);
  return [
    ...(found.length > 0 ? found : [["minor", `Not graded by the reviewer: ${answer.text}`] as const]),
    ...(answer.cut ? [["major", `This review is cut off. ${CUT_NOTES[answer.cut]}`] as const] : []),
  ];
}

/** One line that can pass neither for a heading nor for a marker. */
const asItem = (text: string) =>
  `- ${text.replace(/\s+/g, " ").replace(/#{3,}/g, "##").replaceAll("<!--", "<!-").trim()}`;

/** The review as one text: a heading for each reviewer, and under it a marker before the findings of each severity. */
export async function runReview(
  questions: Questions,
  candidates: readonly [Candidate, ...Candidate[]],
  text: string,
  present: Panel["present"],
): Promise<string> {
  const reviewers = REVIEW_FOCUSES.map((_, at) => candidates[at] ?? candidates[0]);
  const { panel } = await questions.askAll(
    "Review",
    (_, at) => taskFor(text, REVIEW_FOCUSES[at] ?? ""),
    reviewers,
  );
  function writeSection(review: PanelAnswer, at: number, show: Show): string {
    const findings = findingsOf(review);
    const lists = SEVERITIES.flatMap((severity) => {
      const items = findings.flatMap(([given, finding]) =>
        given === severity ? [asItem(show(finding))] : [],
      );
      return items.length > 0 ? [`<!-- dw-review:${severity} -->`, ...items] : [];
    });
    return [`### Reviewer ${at + 1}`, ...lists].join("\n");
  }
  return present((show) => panel.map((review, at) => writeSection(review, at, show)).join("\n\n"));
}

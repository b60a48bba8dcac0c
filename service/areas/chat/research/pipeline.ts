/** Four roles, one after another, each on its own model. A role that fails is passed over. */
import { PIPELINE_ROLES, type PipelineRole } from "#common/chat/research.ts";
import { type Candidate, failureText, type Questions } from "#node/models/askModels.ts";
import { wrapInTag } from "#node/models/chatModes.ts";
import type { VendorAnswer } from "#node/vendors/call.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";

export interface PipelineStep {
  readonly role: PipelineRole;
  readonly label: string;
  readonly answer?: VendorAnswer;
  /** A role without a model has neither this nor an answer. */
  readonly error?: string;
}

/**
 * `tag` wraps a role's work when it is handed to the later ones, and `task` closes the role's own
 * prompt.
 */
const ROLES: Record<PipelineRole, { label: string; tag: string; task: string }> = {
  planner: {
    label: "Planner",
    tag: "plan",
    task: "Plan how to answer this well: at most seven short steps. Do not answer yet.",
  },
  executor: {
    label: "Executor",
    tag: "draft",
    task: "Answer the question, following the plan if there is one.",
  },
  verifier: {
    label: "Verifier",
    tag: "check",
    task: "Check the work so far against the question. List what is wrong, unsupported or missing.",
  },
  synthesizer: {
    label: "Synthesizer",
    tag: "answer",
    task: "Write the final answer to the question. Use the work so far where it is right, and do not mention it.",
  },
};

/** `candidates` has one entry for each role. The answer is the synthesizer's, else the executor's. */
export async function runPipeline(
  questions: Questions,
  candidates: readonly (Candidate | undefined)[],
  prompt: string,
) {
  // `steps` records each role, whatever became of it, while `work` holds only the question and
  // what succeeded, for the next role to read.
  const steps: PipelineStep[] = [];
  const work = [wrapInTag("question", prompt)];
  for (const [at, role] of PIPELINE_ROLES.entries()) {
    const { label, tag, task } = ROLES[role];
    // Matched by position, so `candidates` must follow the order of `PIPELINE_ROLES`.
    const candidate = candidates[at];
    const ask = (asked: Candidate) => questions.ask(label, asked, [...work, task].join("\n\n"));
    // Stays undefined when the role has no model. A failure is turned into an `error` here, since
    // a rejection would end the whole run.
    const outcome =
      candidate &&
      (await ask(candidate).then(
        (answer) => ({ answer }),
        (failure) => ({ error: failureText(failure) }),
      ));
    // The cut note goes along, so that later roles can tell that a piece of work is incomplete.
    if (outcome && "answer" in outcome) work.push(wrapInTag(tag, withCutNote(outcome.answer)));
    steps.push({ role, label, ...outcome });
  }
  const answerOf = (role: PipelineRole) => steps.find((step) => step.role === role)?.answer;
  // A plan or a check is no answer to the question, so when both of these roles fail the answer is
  // undefined.
  return { steps, answer: answerOf("synthesizer") ?? answerOf("executor") };
}

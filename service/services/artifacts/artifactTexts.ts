/** What an artifact tells the model: for turns, for a playbook's preview, and for the cost badge. */
import type { Artifact } from "#common/api/artifacts.ts";
import type { PlaybookStep, StepSource } from "#common/api/rules.ts";
import type { ServiceContext } from "../../context.ts";
import { createInTurns } from "../../loopTurns.ts";
import { createPersonas } from "../personas.ts";
import { createArtifacts } from "./artifacts.ts";
import { BUILT_IN_ARTIFACTS } from "./builtIn.ts";
import { readGuideline } from "./guideline.ts";
import { readPlaybook } from "./playbook.ts";
import { describePolicy, readPolicy } from "./policy.ts";
import { createReport } from "./report.ts";

const STEP_LABELS = { policy: "Policy", guideline: "Guideline", persona: "Persona", playbook: "Playbook" };
/** Of one playbook with all that it names: 200 steps, by their references and their ids. */
const MAX_SEEN = 400;

export function createArtifactTexts({ use }: ServiceContext) {
  const [artifacts, personas] = [use(createArtifacts), use(createPersonas)];
  const mapInTurns = use(createInTurns);

  /** `seen` holds what was named already, so that a playbook which names itself ends, and nothing is read twice. */
  function describe(accountId: string, { id, kind, body }: Artifact, seen = new Set<string>()): string {
    const report = createReport();
    if (kind === "policy") return describePolicy(readPolicy(body, report));
    if (kind === "guideline") return readGuideline(body, report).instruction;
    if (kind === "persona") return personas.get(accountId, id).system_prompt;
    if (kind !== "playbook") return "";
    seen.add(`playbook ${id}`);
    const { instruction, steps } = readPlaybook(body, report);
    return [instruction, ...steps.map((step) => describeStep(accountId, step, seen))]
      .filter(Boolean)
      .join("\n\n");
  }

  /** Empty for a step whose artifact is gone or switched off. */
  function describeStep(accountId: string, { kind, ref_id, name }: PlaybookStep, seen: Set<string>): string {
    const reference = `${kind} named ${ref_id}`;
    if (seen.size >= MAX_SEEN || seen.has(reference)) return "";
    seen.add(reference);
    const artifact = artifacts.find(accountId, ref_id, kind);
    if (!artifact?.enabled || seen.has(`${kind} ${artifact.id}`)) return "";
    seen.add(`${kind} ${artifact.id}`);
    const text = describe(accountId, artifact, seen);
    return text && `[${STEP_LABELS[kind]}: ${name || ref_id}]\n${text}`;
  }

  const toStepSource = (accountId: string, artifact: Artifact): StepSource => ({
    id: artifact.id,
    name: artifact.name,
    content: describe(accountId, artifact),
  });

  return {
    describe: (accountId: string, artifact: Artifact): string => describe(accountId, artifact),
    toStepSource,
    /** The steps of which a model reads nothing, since what they name is gone, off or empty. */
    async listSilentSteps(accountId: string, steps: readonly PlaybookStep[]): Promise<string[]> {
      const texts = await mapInTurns(accountId, steps, (step) => describeStep(accountId, step, new Set()));
      return steps.flatMap(({ ref_id }, at) => (texts[at] ? [] : ref_id));
    },
    /** The account's own and the built-in ones, as far as they have something to tell a model. */
    listStepSources: (accountId: string, kind: string): StepSource[] =>
      [...artifacts.list(accountId, kind), ...BUILT_IN_ARTIFACTS.filter((builtIn) => builtIn.kind === kind)]
        .map((artifact) => toStepSource(accountId, artifact))
        .filter(({ content }) => content !== ""),
  };
}

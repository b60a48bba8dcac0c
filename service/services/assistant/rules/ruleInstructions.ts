/** What the rules library adds to a turn's instructions: its enabled guidelines, and the playbooks that the prompt starts. */
import type { Artifact } from "#common/api/artifacts.ts";
import { classifyPrompt } from "#common/classifier/classifyPrompt.ts";
import type { ServiceContext } from "../../../context.ts";
import { refuse } from "../../../errors.ts";
import { createArtifacts } from "../../artifacts/artifacts.ts";
import { createArtifactTexts } from "../../artifacts/artifactTexts.ts";
import { BUILT_IN_ARTIFACTS } from "../../artifacts/builtIn.ts";
import { readGuideline } from "../../artifacts/guideline.ts";
import { readPlaybook } from "../../artifacts/playbook.ts";
import { createReport } from "../../artifacts/report.ts";
import { createRateLimits } from "../../rateLimits.ts";
import { ASKED_ELSEWHERE, type Instruction, type Turn } from "../types.ts";
import {
  commandNameOf,
  createNameSearch,
  findNamed,
  listCommanded,
  readFirstCommand,
  SEARCHED_LENGTH,
} from "./capabilityCommand.ts";
import { createMatchingLimit, findWords } from "./matchers.ts";

/** Triggers are looked for on the service's own thread, where a thousand usual ones take a tenth of a second. */
const TRIGGERS_LIMIT_MS = 500;
const USUAL_TRIGGERS_MS = 150;

function isTriggered(
  { body }: Artifact,
  prompt: string,
  taskClass: string,
  withinLimit: ReturnType<typeof createMatchingLimit>,
): boolean {
  const { mode, patterns = [] } = readPlaybook(body, createReport()).trigger ?? {};
  if (mode === "always") return true;
  if (patterns.length === 0) return false;
  if (mode === "intent" && patterns.includes(taskClass)) return true;
  return withinLimit(() => [...findWords(patterns)(prompt)]).length > 0;
}

/** Nobody means a name by a longer word, and to compare it with a thousand names would hold up everybody else. */
const LONGEST_COMPARED = 100;

/** How many pairs of neighbouring letters two words share, from 0 to 1. */
function compareWords(one: string, other: string): number {
  const pairsOf = (word: string) =>
    Array.from(word.slice(1, LONGEST_COMPARED), (letter, at) => word.charAt(at) + letter);
  const [pairs, others] = [pairsOf(one), pairsOf(other)];
  const known = new Set(others);
  const shared = pairs.filter((pair) => known.has(pair)).length;
  return (2 * shared) / Math.max(1, pairs.length + others.length);
}

/** A slip would reach the model as text, and be paid for. */
function refuseUnknown(asked: string, known: readonly Artifact[]): never {
  const names = known.flatMap(({ enabled, slug, name }) => (enabled ? [slug, commandNameOf(name)] : []));
  const wanted = commandNameOf(asked);
  const [nearest] = names
    .map((name) => ({ name, likeness: compareWords(wanted, name) }))
    .sort((a, b) => b.likeness - a.likeness);
  const hint = nearest && nearest.likeness > 0.4 ? ` Did you mean "/capability ${nearest.name}"?` : "";
  throw refuse(400, "unknown_capability", `You have no capability "${asked}".${hint}`);
}

/** The playbooks that a turn's prompt starts. */
export function createStartedPlaybooks({ use }: ServiceContext) {
  const [artifacts, limits] = [use(createArtifacts), use(createRateLimits)];

  function listKnown(accountId: string): Artifact[] {
    const own = artifacts.list(accountId, "playbook");
    // The account's own playbook stands in for the built-in one of its name, also when it is switched off.
    const builtIn = BUILT_IN_ARTIFACTS.filter(
      ({ kind, slug }) => kind === "playbook" && !own.some((playbook) => playbook.slug === slug),
    );
    return [...own, ...builtIn];
  }

  return {
    listKnown,

    list({ accountId, layers, purpose, prompt }: Turn): { playbook: Artifact; isByName: boolean }[] {
      const start = prompt.slice(0, SEARCHED_LENGTH);
      const usesTriggers = layers.includes("guidelines");
      const named = usesTriggers || purpose === "chat" ? listCommanded(start) : [];
      if (!usesTriggers && named.length === 0) return [];
      const withinLimit = createMatchingLimit(TRIGGERS_LIMIT_MS);
      const known = listKnown(accountId);
      const taskClass = usesTriggers ? classifyPrompt(start).task_class : "";
      const commanded = new Set(named.flatMap(createNameSearch(known)));
      const findStarted = () =>
        known.flatMap((playbook) => {
          if (!playbook.enabled) return [];
          const isByName = commanded.has(playbook);
          const isStarted =
            isByName || (usesTriggers && isTriggered(playbook, start, taskClass, withinLimit));
          return isStarted ? { playbook, isByName } : [];
        });
      return limits.takeTime(`${accountId} triggers`, findStarted, USUAL_TRIGGERS_MS);
    },
  };
}

export function createRuleInstructions({ use }: ServiceContext) {
  const [artifacts, texts, started] = [
    use(createArtifacts),
    use(createArtifactTexts),
    use(createStartedPlaybooks),
  ];

  function requireKnown({ accountId, layers, purpose, prompt }: Turn): void {
    // Nobody would see the refusal, and all other instructions would be missing.
    if (purpose === ASKED_ELSEWHERE) return;
    const asked =
      layers.includes("guidelines") || purpose === "chat" ? readFirstCommand(prompt)?.asked : undefined;
    if (asked === undefined) return;
    const known = [...started.listKnown(accountId), ...artifacts.list(accountId, "strategy")];
    const named = findNamed(known, asked);
    if (named.length === 0) refuseUnknown(asked, known);
    if (!named.some(({ enabled }) => enabled))
      throw refuse(
        400,
        "capability_off",
        `Your capability "${asked}" is switched off. Switch it on in the Library first.`,
      );
  }

  /** Without its text, the command itself would go to the model as the question, and be paid for. */
  function describeStarted(
    { accountId, purpose }: Turn,
    { playbook, isByName }: ReturnType<typeof started.list>[number],
  ): string {
    const text = texts.describe(accountId, playbook);
    if (text === "" && isByName && purpose !== ASKED_ELSEWHERE)
      throw refuse(
        400,
        "capability_empty",
        `Your capability "${playbook.name}" has nothing to tell the model: what its steps name is deleted or switched off. Change it in the Library first.`,
      );
    return text;
  }

  /** Some work step by step over several messages, and only the first of these names them. */
  function findBegun({ accountId, purpose, prompt, messages = [] }: Turn): Artifact | undefined {
    if (!["chat", ASKED_ELSEWHERE].includes(purpose) || readFirstCommand(prompt)) return undefined;
    const [asked] = messages
      .filter(({ role }) => role === "user")
      .flatMap(({ content }) => readFirstCommand(content)?.asked ?? [])
      .slice(-1);
    return asked === undefined
      ? undefined
      : findNamed(started.listKnown(accountId), asked).find(({ enabled }) => enabled);
  }

  const goOnWith = (accountId: string, playbook: Artifact) => {
    const text = texts.describe(accountId, playbook);
    return (
      text &&
      `Earlier in this conversation the user started "${playbook.name}". Go on with it as far as it is not finished, and leave it where they ask for something else:\n${text}`
    );
  };

  return function listRuleInstructions(turn: Turn): Instruction[] {
    requireKnown(turn);
    const [now, begun] = [started.list(turn), findBegun(turn)];
    const guidelines = turn.layers.includes("guidelines")
      ? artifacts.listEnabled(turn.accountId, "guideline")
      : [];
    return [
      ...guidelines.map(({ name, body }) => {
        const { instruction, rewrites } = readGuideline(body, createReport());
        return { artifactName: name, text: instruction, rewrites };
      }),
      ...now.map((one) => ({ artifactName: one.playbook.name, text: describeStarted(turn, one) })),
      ...(begun && !now.some(({ playbook }) => playbook.id === begun.id)
        ? [{ artifactName: begun.name, text: goOnWith(turn.accountId, begun) }]
        : []),
    ].flatMap((instruction) => (instruction.text ? { ...instruction, kind: "primitives" as const } : []));
  };
}

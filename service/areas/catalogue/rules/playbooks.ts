/** Playbooks as the playbook editor sees them. Their steps stand in their document, like everything else. */
import type { Artifact } from "#common/api/artifacts.ts";
import type { Playbook, PlaybookFields } from "#common/api/rules.ts";
import { slugify } from "#common/dwp/artifactForm.ts";
import { FIRST_VERSION, findFreeId, TESK_VERSION } from "#common/dwp/document.ts";
import type { ServiceContext } from "../../../context.ts";
import { createInTurns } from "../../../loopTurns.ts";
import { createArtifacts } from "../../../services/artifacts/artifacts.ts";
import { BUILT_IN_ARTIFACTS } from "../../../services/artifacts/builtIn.ts";
import { readPlaybook } from "../../../services/artifacts/playbook.ts";
import { createReport } from "../../../services/artifacts/report.ts";
import { updateYaml, writeYaml } from "../../../services/artifacts/yaml.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";

/**
 * Each field may be left out or sent as undefined. Whether `base` comes along decides what
 * update() does with a missing description.
 */
type PlaybookChange = { [Key in keyof PlaybookFields]?: PlaybookFields[Key] | undefined } & {
  base?: Record<string, unknown> | undefined;
};

/**
 * Steps of both sorts count: two in `steps` and one in `writtenSteps` make a step_count of 3. The
 * report is created for this one call and dropped, so what the reader notes in it does not reach
 * the caller.
 */
export function toPlaybook(artifact: Artifact): Playbook {
  const { steps, writtenSteps } = readPlaybook(artifact.body, createReport());
  const step_count = steps.length + writtenSteps.length;
  return { ...artifact, display_name: artifact.name, steps, written_steps: writtenSteps, step_count };
}

export function createPlaybooks({ use }: ServiceContext) {
  const [artifacts, mapInTurns] = [use(createArtifacts), use(createInTurns)];
  return {
    /** The account's own, then the built-in ones that none of those stands in for. */
    async list(accountId: string): Promise<Playbook[]> {
      const own = await artifacts.readAll(accountId, "playbook");
      // Slugs are compared, not ids: one playbook of the account's own with the same slug is
      // enough to hide the built-in one.
      const builtIn = BUILT_IN_ARTIFACTS.filter(
        ({ kind, slug }) => kind === "playbook" && !own.some((playbook) => playbook.slug === slug),
      );
      return mapInTurns(accountId, [...own, ...builtIn], toPlaybook);
    },

    add(accountId: string, { name, description, steps }: PlaybookFields): Artifact {
      const id = findFreeId(
        `@me/${slugify(name) || "my-playbook"}`,
        artifacts.listIds(accountId, "playbook"),
      );
      const meta = { tesk: TESK_VERSION, kind: "playbook", id, version: FIRST_VERSION, name, description };
      return artifacts.importYaml(accountId, writeYaml({ meta, steps }));
    },

    /** What the editor does not show, such as a trigger and a prompt, stays. */
    update(accountId: string, artifact: Artifact, change: PlaybookChange): void {
      const { body, source, source_yaml } = artifact;
      const stored = toPlaybook(artifact);
      const merged = mergeSaved(stored, change);
      const { name = stored.name, steps = stored.steps } = merged;
      // With a base, a description missing after the merge means "unchanged", and the stored one
      // is used. Without a base it stays undefined, as an empty one also becomes below.
      const description = change.base ? (merged.description ?? stored.description) : merged.description;
      // A document with a `meta` block is edited at meta.name, one without it at the top-level
      // name.
      const head = "meta" in body ? ["meta"] : [];
      const yaml = updateYaml(source_yaml, [
        [[...head, "name"], name],
        [[...head, "description"], description || undefined],
        [["steps"], steps],
      ]);
      artifacts.importYaml(accountId, yaml, source);
    },
  };
}

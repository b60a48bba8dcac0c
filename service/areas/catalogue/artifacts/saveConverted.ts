/**
 * Stores what was converted from other tools' files. A second save of a batch sends everything again: what is stored
 * just so is skipped. Another text under the same id stays, and the new one gets "-2".
 */
import type { Artifact, ConvertedArtifact } from "#common/api/artifacts.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { ServiceContext } from "../../../context.ts";
import { Refusal } from "../../../errors.ts";
import { createArtifacts } from "../../../services/artifacts/artifacts.ts";
import { requireValidDocument } from "../../../services/artifacts/validate.ts";
import { updateYaml } from "../../../services/artifacts/yaml.ts";

export type SaveOutcome = "saved" | "skipped" | { readonly reason: string };

/** The documents under one id and its numbered ones. Each is read once for a batch, however many files share the id. */
interface Namesakes {
  /** Of the texts without their ids. */
  readonly digests: Set<string>;
  count: number;
}

const digestOf = (yaml: string, id: string) => sha256Hex(yaml.replace(id, () => ""));

export function createConvertedSaving({ use }: ServiceContext) {
  const artifacts = use(createArtifacts);

  return function openBatch(accountId: string, enable: boolean) {
    const known = new Map<string, Namesakes>();

    /** Also what somebody else has stored since the last look. */
    function readNamesakes(kind: string, id: string): Namesakes & { freeId: string } {
      const namesakes = known.get(`${kind} ${id}`) ?? { digests: new Set(), count: 0 };
      known.set(`${kind} ${id}`, namesakes);
      for (;;) {
        const next = namesakes.count === 0 ? id : `${id}-${namesakes.count + 1}`;
        const stored = artifacts.findOwn(accountId, next, kind);
        if (!stored) return { ...namesakes, freeId: next };
        namesakes.digests.add(digestOf(stored.source_yaml, next));
        namesakes.count += 1;
      }
    }

    function store({ content_yaml, suggested_name }: ConvertedArtifact): Artifact | undefined {
      const given = requireValidDocument(content_yaml);
      const { body, kind, artifact_id: id, name } = given;
      const head = "meta" in body ? ["meta"] : [];
      const wanted = suggested_name.trim() || name;
      const yaml = wanted === name ? content_yaml : updateYaml(content_yaml, [[[...head, "name"], wanted]]);
      const { digests, freeId } = readNamesakes(kind, id);
      if (digests.has(digestOf(yaml, id))) return undefined;
      if (freeId === id && yaml === content_yaml) return artifacts.save(accountId, given);
      const numbered = freeId === id ? yaml : updateYaml(yaml, [[[...head, "id"], freeId]]);
      // What was stored under a number has been printed anew.
      if (digests.has(digestOf(numbered, freeId))) return undefined;
      return artifacts.importYaml(accountId, numbered);
    }

    return (converted: ConvertedArtifact): SaveOutcome => {
      try {
        const stored = store(converted);
        if (!stored) return "skipped";
        artifacts.setEnabled(stored, enable);
        return "saved";
      } catch (failure) {
        if (failure instanceof Refusal) return { reason: failure.message };
        throw failure;
      }
    };
  };
}

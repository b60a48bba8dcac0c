/** Artifacts of every kind: saving, validating, importing and exporting them, and converting other tools' files. */

import { type Artifact, artifactsApi } from "#common/api/artifacts.ts";
import { REVIEW_MAX } from "#common/catalogue/kinds.ts";
import { isDwpKind, TEXT_KIND } from "#common/dwp/artifactForm.ts";
import { FIRST_VERSION, TESK_VERSION } from "#common/dwp/document.ts";
import { foldForSearch } from "#common/foldText.ts";
import { costOf, estimateTokens } from "#node/vendors/catalogue.ts";
import { firstModelOf } from "#node/vendors/chatModels.ts";
import { createYielder } from "#node/yielder.ts";
import { notFound, Refusal } from "../../../errors.ts";
import { fileReply } from "../../../files.ts";
import { createInTurns } from "../../../loopTurns.ts";
import { defineRoutes } from "../../../routes.ts";
import { createArtifacts } from "../../../services/artifacts/artifacts.ts";
import { createArtifactTexts } from "../../../services/artifacts/artifactTexts.ts";
import { BUILT_IN_ARTIFACTS } from "../../../services/artifacts/builtIn.ts";
import { readPlaybook } from "../../../services/artifacts/playbook.ts";
import { requireUsablePattern } from "../../../services/artifacts/redactionPattern.ts";
import { createReport } from "../../../services/artifacts/report.ts";
import { requireValidDocument, validateDocument } from "../../../services/artifacts/validate.ts";
import { parseYamlMapping, writeYaml } from "../../../services/artifacts/yaml.ts";
import { createGuidelines } from "../../../services/guidelines.ts";
import { createHeavyWork } from "../../../services/heavyWork/heavyWork.ts";
import { createPersonas } from "../../../services/personas.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { slugOfInstalled } from "../marketplace/documents.ts";
import { createFeedback } from "../marketplace/feedback.ts";
import { createItems } from "../marketplace/items.ts";
import { convertContinueConfig, convertCursorRules, convertGpt, convertSkill } from "./converters.ts";
import { createArtifactEditing, revisionOf } from "./editing.ts";
import { createConvertedSaving, type SaveOutcome } from "./saveConverted.ts";

/** The cost badge prices a turn with the default model of each. */
const PRICED_VENDORS = ["anthropic", "openai", "google", "mistral"] as const;
/**
 * Kinds that are not listed here, such as themes, are exported with a plain ".yml".
 */
const FILE_EXTENSIONS = new Map([
  ["policy", ".dwp.yml"],
  ["guideline", ".dwg.yml"],
  ["strategy", ".dws.yml"],
  ["playbook", ".dwpb.yml"],
]);

const yamlFile = (name: string, yaml: string) => fileReply(name, "application/yaml; charset=utf-8", yaml);

/**
 * The services are fetched once and shared by all handlers below. Handlers that take an id pass it
 * through `artifacts.admit`, with "read" or "write", before they use the artifact.
 */
export default defineRoutes(artifactsApi, ({ db, use }) => {
  const [artifacts, texts] = [use(createArtifacts), use(createArtifactTexts)];
  const [guidelines, limits] = [use(createGuidelines), use(createRateLimits)];
  const [items, feedback, heavyWork] = [use(createItems), use(createFeedback), use(createHeavyWork)];
  const [openBatch, mapInTurns] = [use(createConvertedSaving), use(createInTurns)];
  const [editing, personas] = [use(createArtifactEditing), use(createPersonas)];

  // The full form of an artifact for the client. Its `revision` has to come back with a PATCH,
  // where `editing.change` compares it with the stored state.
  const toListed = (accountId: string, artifact: Artifact) => ({
    ...artifact,
    revision: revisionOf(artifact),
    instructions: texts.describe(accountId, artifact),
  });
  // A light entry for long lists, without document and instructions. The empty `revision` never
  // equals a hash, so a change based on a head is refused as a conflict. The client has to fetch
  // the whole artifact first. Plain texts keep their label.
  const toHead = (artifact: Artifact) => ({
    ...artifact,
    body: artifact.kind === TEXT_KIND ? { label: artifact.body.label } : {},
    source_yaml: "",
    revision: "",
    instructions: "",
  });
  const requireOwn = (accountId: string, id: string) => artifacts.admit(accountId, id, undefined, "write");

  // A persona must also be activated, which the switch alone does not do. The copy carries the new
  // state into the answer.
  function switchOn(accountId: string, artifact: Artifact): Artifact {
    artifacts.setEnabled(artifact, true);
    if (artifact.kind === "persona") personas.activate(accountId, artifact);
    return { ...artifact, enabled: true };
  }

  // Personas are removed through their own service, the counterpart of the activation in
  // `switchOn`.
  function remove(accountId: string, artifact: Artifact): void {
    if (artifact.kind === "persona") personas.remove(accountId, artifact.id);
    else artifacts.remove(artifact);
  }

  /** A playbook from somebody else names artifacts by the ids of their library. */
  async function warnOfSilentSteps(accountId: string, yaml: string): Promise<string[]> {
    // The report only satisfies `readPlaybook` and is dropped here, as the document has already
    // passed validation.
    const { steps } = readPlaybook(parseYamlMapping(yaml), createReport());
    const silent = await texts.listSilentSteps(accountId, steps);
    return steps
      .filter(({ ref_id }) => silent.includes(ref_id))
      .map(
        ({ name, ref_id }) =>
          `The step "${name || ref_id}" tells nothing: what it names is not in your library, or is switched off.`,
      );
  }

  /** A policy is enforced by the service, and adds nothing to what the model reads. */
  const countAddedTokens = (accountId: string, artifact: Artifact) =>
    artifact.kind === "policy" ? 0 : estimateTokens(texts.describe(accountId, artifact).length);

  return {
    "GET /v1/artifacts": async ({ account, query: { limit, known, heads, q = "" } }) => {
      // Read before the artifacts. If something changes during the waits below, the client holds
      // the older revision, and its next request fetches the list again.
      const revision = artifacts.readRevision(account.id);
      // An empty list with the known revision means that nothing changed, not that the library is
      // empty.
      if (known === revision) return { artifacts: [], revision };
      // An account's own artifact with the id of a built-in one hides the built-in.
      const builtIn = BUILT_IN_ARTIFACTS.filter(({ id }) => !artifacts.findOwn(account.id, id));
      // Without a query no words remain, and `every` on an empty list is true, so everything is
      // found.
      const words = foldForSearch(q).split(/\s+/).filter(Boolean);
      // Each word has to occur somewhere, in any order: "tone formal" finds a name with "formal"
      // and a document with "tone". An artifact without source text is searched by its body.
      const isFound = ({ name, artifact_id, source_yaml, body }: Artifact) => {
        // Folding long documents is costly, so it is skipped when there is nothing to search for.
        const text =
          words.length > 0
            ? foldForSearch(`${name} ${artifact_id} ${source_yaml || JSON.stringify(body)}`)
            : "";
        return words.every((word) => text.includes(word));
      };
      // Own artifacts come before the built-in ones, so the cut to `limit` drops built-in ones
      // first.
      const all = [...(await artifacts.readLatest(account.id, limit)), ...builtIn];
      // `filter` cannot wait, so the matches are worked out beforehand, in turns with other work,
      // and are then looked up by position.
      const areFound = await mapInTurns(account.id, all, isFound);
      const listed = all.filter((_, at) => areFound[at]).slice(0, limit);
      // Built-in artifacts are sent whole even when the client asks for heads.
      const present = (artifact: Artifact) =>
        heads && !artifact.builtin ? toHead(artifact) : toListed(account.id, artifact);
      return { artifacts: await mapInTurns(account.id, listed, present), revision };
    },
    "GET /v1/artifacts/:id": ({ account, params }) => ({
      artifact: toListed(account.id, artifacts.admit(account.id, params.id, undefined, "read")),
    }),
    "POST /v1/artifacts/texts": ({ account, body }) => ({
      artifact: toListed(account.id, editing.addText(account.id, body)),
    }),
    "PATCH /v1/artifacts/:id": ({ account, params, body }) => ({
      artifact: toListed(account.id, editing.change(account.id, requireOwn(account.id, params.id), body)),
    }),
    "DELETE /v1/artifacts/:id": ({ account, params }) => {
      remove(account.id, requireOwn(account.id, params.id));
      return {};
    },
    "POST /v1/artifacts/:id/revoke": ({ account, params }) => {
      const artifact = requireOwn(account.id, params.id);
      // The record and the removal succeed or fail together, so no revocation stands for an
      // artifact that is still there. The trailing call runs the transaction at once.
      db.transaction(() => {
        artifacts.recordRevocation(account.id, artifact);
        remove(account.id, artifact);
      })();
      return {};
    },
    "POST /v1/artifacts": ({ account, body: { base, replaces, ...body } }) => {
      const isRule = isDwpKind(body.kind);
      // For these kinds the document is the source of all fields, and whatever else the request
      // says about name or id is not saved. Other kinds are saved from the request's own fields.
      const fields = isRule ? requireValidDocument(body.source_yaml) : body;
      requireUsablePattern(body);
      const artifact = editing.saveOver(account.id, fields, { base, replaces });
      // A rule keeps the switch it was saved with. Every other kind is switched on at once, and a
      // persona also becomes the active one.
      return { artifact: isRule ? artifact : switchOn(account.id, artifact) };
    },
    "GET /themes": async ({ account }) => {
      // The same list is sent under both keys.
      const themes = await artifacts.readAll(account.id, "theme");
      return { themes, items: themes };
    },

    "POST /v1/dwp/validate": async ({ account, body }) => {
      try {
        // Awaited before the timed part, because the callback of `takeTime` works without waiting.
        await heavyWork.readAhead(account.id, body);
        const result = limits.takeTime(account.id, () => validateDocument(body.yaml));
        // Only a valid playbook has steps whose references can be looked up.
        if (!result.ok || result.kind !== "playbook") return result;
        const warnings = await warnOfSilentSteps(account.id, body.yaml);
        return { ...result, warnings: [...(result.warnings ?? []), ...warnings] };
      } catch (failure) {
        // A document that takes too long to check is a wrong one, and its page shows why.
        if (!(failure instanceof Refusal) || failure.status !== 422) throw failure;
        // The refusal becomes an ordinary answer in the shape of a failed validation. Refusals
        // with another status, and unexpected errors, still go up.
        return { ok: false, errors: [failure.message] };
      }
    },
    "POST /v1/dwp/import": ({ account, body }) => {
      // The document is validated before the library is touched. `body` also serves as the third
      // argument, since it carries `base` and `replaces`.
      const artifact = editing.saveOver(account.id, requireValidDocument(body.yaml), body);
      return body.enable ? switchOn(account.id, artifact) : artifact;
    },
    "POST /v1/dwp/save-batch": async ({ account, body }) => {
      // Opened once for the whole batch, so all its artifacts go through the same `save`.
      const save = openBatch(account.id, body.enable);
      const outcomes: SaveOutcome[] = [];
      const yieldIfDue = createYielder();
      for (const converted of body.artifacts) {
        try {
          await heavyWork.readAhead(account.id, converted);
          outcomes.push(limits.takeTime(account.id, () => save(converted)));
        } catch (failure) {
          // One that takes too long to check costs nobody the others.
          if (!(failure instanceof Refusal) || failure.status !== 422) throw failure;
          // An object marks a failure, while "saved" and "skipped" are plain strings. The counts
          // below rely on that difference.
          outcomes.push({ reason: failure.message });
        }
        // Stands after the `catch`, so that failed artifacts also give way to other requests in a
        // long batch.
        await yieldIfDue();
      }
      const count = (wanted: string) => outcomes.filter((outcome) => outcome === wanted).length;
      // Every artifact leaves exactly one outcome, so `at` is also its position in the request.
      // Outcomes of "saved", a failure and "skipped" give a total of 3, one of each, and a failure
      // with `at` 1.
      const failures = outcomes.flatMap((outcome, at) =>
        typeof outcome === "object" ? { at, ...outcome } : [],
      );
      return {
        total: outcomes.length,
        saved: count("saved"),
        failed: failures.length,
        skipped: count("skipped"),
        failures,
      };
    },
    "POST /v1/dwp/estimate": ({ account, body }) => {
      // An id that is named twice counts twice, and an empty list gives 0. Each reference is
      // admitted for reading, so one that is refused fails the whole estimate.
      const tokens = body.refs.reduce(
        (sum, { kind, id }) =>
          sum + countAddedTokens(account.id, artifacts.admit(account.id, id, kind, "read")),
        0,
      );
      // Prices only the added tokens, with 0 for the other count, so the length of the model's
      // answer plays no part. The factor 100 turns the amount into cents.
      const prices = PRICED_VENDORS.map((vendor) => {
        const modelId = firstModelOf({ vendor });
        return [vendor, { cents_per_turn: 100 * costOf({ vendor, modelId }, tokens, 0) }];
      });
      return { additional_tokens: tokens, per_model: Object.fromEntries(prices) };
    },
    "POST /v1/dwp/rate/:kind/:id": ({ account, params, body }) => {
      const { artifact_id } = artifacts.admit(account.id, params.id, params.kind, "read");
      // The installed artifact's id leads back to its marketplace item. The rating belongs to that
      // item, not to the copy in the library.
      const item = items.find(slugOfInstalled(artifact_id) ?? "");
      if (!item) throw notFound("Only what came from the marketplace can be rated.");
      // A longer comment is cut, not refused, and a missing one stays undefined.
      feedback.rate(account.id, item, body.stars, body.comment?.slice(0, REVIEW_MAX));
      return {};
    },
    "PATCH /v1/dwp/order/:kind/:id": ({ account, params, body }) => ({
      moved: artifacts.move(
        account.id,
        artifacts.admit(account.id, params.id, params.kind, "write"),
        body.direction,
      ),
    }),
    "GET /dwp/export/:kind/:id": ({ account, params }) => {
      const { slug, kind, source_yaml } = artifacts.admit(account.id, params.id, params.kind, "read");
      // The stored text goes out as it is. A guideline with the slug "tone" is named
      // "tone.dwg.yml", and a theme "tone.yml".
      return yamlFile(slug + (FILE_EXTENSIONS.get(kind) ?? ".yml"), source_yaml);
    },
    "GET /rooms/users/me/guidelines/export": ({ account }) => {
      const instructions = guidelines.findInstruction(account.id);
      if (!instructions) throw notFound("There are no guidelines to export.");
      // These guidelines are a bare text, so a document is built around them here. It has the same
      // layout that `toArtifact` writes for a guideline: a `meta` head and the text under
      // `shape.instructions`.
      const meta = { tesk: TESK_VERSION, kind: "guideline", id: "@me/my-guidelines", version: FIRST_VERSION };
      return yamlFile("my-guidelines.dwg.yml", writeYaml({ meta, shape: { instructions } }));
    },

    "POST /import/claude-skill": ({ body }) => convertSkill(body.content),
    "POST /import/cursor-rules": ({ body }) => convertCursorRules(body.content),
    "POST /import/chatgpt-gpt": ({ body }) => convertGpt(body.export),
    "POST /import/continue-config": ({ body }) => convertContinueConfig(body.config),
  };
});

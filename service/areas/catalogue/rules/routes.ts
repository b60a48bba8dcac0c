/** The rules library: its lists with their switches, playbooks and what their steps can name, and packs. */
import { rulesApi } from "#common/api/rules.ts";
import { createInTurns } from "../../../loopTurns.ts";
import { defineRoutes } from "../../../routes.ts";
import { type Account, createAccounts } from "../../../services/accounts.ts";
import { createArtifacts } from "../../../services/artifacts/artifacts.ts";
import { createArtifactTexts } from "../../../services/artifacts/artifactTexts.ts";
import { createRulePacks } from "../../../services/artifacts/packs.ts";
import { createPolicies } from "../../../services/assistant/rules/policies.ts";
import { createBrowserSecrets } from "../../../services/browserSecrets.ts";
import { createPersonas } from "../../../services/personas.ts";
import { createPlaybooks, toPlaybook } from "./playbooks.ts";

/**
 * What the handlers for a single row need from a request. `toggle` adds its body on top of this.
 */
interface RowRequest {
  readonly account: Account;
  readonly params: { readonly id: string };
}

/**
 * Both keys hold the same array: listedTwice("policies", rows) gives { policies: rows, items: rows
 * }. The cast is needed because TypeScript widens a computed key of a generic type to a plain
 * string index.
 */
const listedTwice = <Name extends string, Row>(name: Name, items: Row[]) =>
  ({ [name]: items, items }) as Record<Name | "items", Row[]>;

/**
 * The services are fetched once in this outer function, and the handlers below close over them. A
 * handler that touches a single artifact passes its id through `artifacts.admit` first, with the
 * kind that its route stands for and the access it needs.
 */
export default defineRoutes(rulesApi, ({ use }) => {
  const [artifacts, texts, playbooks] = [
    use(createArtifacts),
    use(createArtifactTexts),
    use(createPlaybooks),
  ];
  const [packs, personas, secrets] = [use(createRulePacks), use(createPersonas), use(createBrowserSecrets)];
  const [accounts, mapInTurns] = [use(createAccounts), use(createInTurns)];
  const { listBlockedPhrases } = use(createPolicies);

  // The kind is bound when the table is built, so the caller's id is looked up under the kind of
  // the route and not under one the caller names.
  const toggle =
    (kind: string) =>
    ({ account, params, body }: RowRequest & { body: { enabled?: boolean | undefined } }) => {
      const artifact = artifacts.admit(account.id, params.id, kind, "write");
      // An explicit value is set as it is, so sending `enabled: true` twice leaves the artifact
      // on. Without one the state flips: an enabled artifact is switched off, and a second such
      // request switches it on again.
      artifacts.setEnabled(artifact, body.enabled ?? !artifact.enabled);
      return {};
    };
  const remove =
    (kind: string) =>
    ({ account, params }: RowRequest) => {
      // The admission is evaluated first, so when it throws, nothing is removed.
      artifacts.remove(artifacts.admit(account.id, params.id, kind, "write"));
      return {};
    };
  // Reading a step's source asks for "read" only, unlike the two helpers above, which change the
  // artifact and ask for "write".
  const readStepSource =
    (kind: string) =>
    ({ account, params }: RowRequest) =>
      texts.toStepSource(account.id, artifacts.admit(account.id, params.id, kind, "read"));

  return {
    "GET /policies": async ({ account }) =>
      listedTwice("policies", await artifacts.readAll(account.id, "policy")),
    "GET /guidelines": async ({ account }) =>
      listedTwice("guidelines", await artifacts.readAll(account.id, "guideline")),
    "GET /playbooks": async ({ account }) => listedTwice("playbooks", await playbooks.list(account.id)),
    "GET /strategies": async ({ account }) =>
      listedTwice("strategies", await artifacts.readAll(account.id, "strategy")),
    "PATCH /v1/policies/:id/toggle": toggle("policy"),
    "PATCH /v1/guidelines/:id/toggle": toggle("guideline"),
    "PATCH /v1/playbooks/:id/toggle": toggle("playbook"),
    "DELETE /policies/:id": remove("policy"),
    "DELETE /guidelines/:id": remove("guideline"),
    "DELETE /playbooks/:id": remove("playbook"),
    "DELETE /strategies/:id": remove("strategy"),

    "GET /v1/playbooks/:id": async ({ account, params }) => {
      // The stored artifact is parsed here because silent_steps is worked out from the parsed
      // `steps`; the written ones are returned but not passed along.
      const playbook = toPlaybook(artifacts.admit(account.id, params.id, "playbook", "read"));
      return { ...playbook, silent_steps: await texts.listSilentSteps(account.id, playbook.steps) };
    },
    "POST /v1/playbooks": ({ account, body }) => ({ id: playbooks.add(account.id, body).id }),
    "PUT /v1/playbooks/:id": ({ account, params, body }) => {
      // The body goes on whole, together with any `base` in it, on which the merge in update()
      // depends.
      playbooks.update(account.id, artifacts.admit(account.id, params.id, "playbook", "write"), body);
      return {};
    },
    "GET /v1/policies/blocked-phrases": ({ account }) => ({ phrases: listBlockedPhrases(account.id) }),
    "GET /v1/policies/templates": ({ account }) => ({
      templates: texts.listStepSources(account.id, "policy"),
    }),
    "GET /v1/policies/templates/:id": readStepSource("policy"),
    "GET /v1/rooms/users/me/guidelines/:id": readStepSource("guideline"),
    "GET /v1/skills": async ({ account }) => ({
      skills: await mapInTurns(account.id, await playbooks.list(account.id), (playbook) => {
        // Only these fields leave the server, with the text made for each playbook; its steps and
        // source are left out. The list is the one of "GET /playbooks", so a hidden built-in is
        // missing here too.
        const { id, name, description, builtin } = playbook;
        return { id, name, description, builtin, prompt_text: texts.describe(account.id, playbook) };
      }),
    }),

    "GET /v1/packs": ({ account }) => ({ packs: packs.list(account.id) }),
    "POST /v1/packs/:id/install": ({ account, params, body }) => {
      const installed = packs.install(account, params.id, body.acknowledged);
      // A pack without a theme gives undefined here, and the reply is then an empty object with no
      // `theme` key. Should several be installed, the first one counts.
      const theme = installed.find(({ kind }) => kind === "theme")?.body;
      return { ...(theme && { theme }) };
    },
    "GET /v1/behaviors": ({ account }) => ({
      behaviors: personas.list(account.id).map(({ id, name, description }) => ({ id, name, description })),
    }),
    "GET /v1/profile": ({ account }) => secrets.findProfile(account.id),
    "PUT /v1/profile": ({ account, body: { profile_blob, base, encryption_salt } }) => {
      // This check has to stand before the save: when it throws because of the salt, the stored
      // profile stays as it was.
      accounts.requireCurrentEncryption(account.id, { knownSalt: encryption_salt });
      secrets.saveProfile(account.id, profile_blob, base);
      return {};
    },
  };
});

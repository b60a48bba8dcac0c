/** A prompt before it is sent: what would be hidden of it, and rewrites of it. */
import { composerApi } from "#common/api/composer.ts";
import type { Usage } from "#common/chat/wire.ts";
import { replaceSpans } from "#common/redaction/pseudonyms.ts";
import { estimateTokens } from "#node/vendors/catalogue.ts";
import { Refusal, refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import {
  readConversation,
  readKeys,
  readPrivacyMode,
  stayWith,
} from "../../../services/assistant/callers.ts";
import { requireAnswer } from "../../../services/assistant/refusals.ts";
import { createTurnResolver } from "../../../services/assistant/resolveTurn.ts";
import { readFirstCommand } from "../../../services/assistant/rules/capabilityCommand.ts";
import { createStartedPlaybooks } from "../../../services/assistant/rules/ruleInstructions.ts";
import { createPolicyPre } from "../../../services/assistant/steps/policyPre.ts";
import type { TurnRequest } from "../../../services/assistant/types.ts";
import { createHeavyWork } from "../../../services/heavyWork/heavyWork.ts";
import { createPersonas } from "../../../services/personas.ts";
import { findPackOf } from "../../../services/privacyPacks/detectors.ts";
import { findViolations, keepsPlaceholders } from "./preservation.ts";
import {
  CLEAN_UP,
  FULL_REWRITE,
  instructionsFor,
  speaksOfCorrecting,
  TEMPLATE_VERSION,
  templateOf,
} from "./templates.ts";

/** The page waits ten seconds for a prepared prompt; a longer one could not be rewritten in that time. */
const PREPARE_TIMEOUT_MS = 9_000;
/**
 * Compared with the untrimmed prompt's length in UTF-16 units: a prompt of exactly 8,000 is still
 * rewritten, one of 8,001 comes back as degraded without a model being asked.
 */
const MAX_PREPARED_LENGTH = 8_000;
/**
 * A limit for each earlier message, not for their sum. A longer message is dropped whole rather
 * than cut, so the four that go along add up to 24,000 characters at most, plus the blank lines
 * between them.
 */
const HISTORY_LENGTH = 6_000;

/** Of a rewrite, or of the refusal in its place, which may have cost something too. */
const withUsage = ({ usage }: { usage?: Usage | null }) => (usage?.total_tokens ? { usage } : {});

/**
 * The services are taken up once, when the routes are defined, and the handlers below share them.
 * Two of the three handlers spend money, and both do so through rewrite.
 */
export default defineRoutes(composerApi, ({ use }) => {
  const [assistant, resolveTurn, policyPre] = [
    use(createAssistant),
    use(createTurnResolver),
    use(createPolicyPre),
  ];

  const [heavyWork, startedPlaybooks] = [use(createHeavyWork), use(createStartedPlaybooks)];
  const personas = use(createPersonas);

  // Both rewriting routes go through here, so they share the fixed instructions, the purpose and
  // the treatment of a cut answer. The caller brings the task as one sentence and everything else
  // about the turn.
  async function rewrite(task: string, request: Omit<TurnRequest, "purpose">) {
    const instructions = instructionsFor(task);
    // Purpose and instructions stand after the spread, so nothing in the request can replace them.
    // The routing below is merged the other way round: "cheap" is only a default, and a quality in
    // the caller's routing wins over it.
    const asked = { ...request, purpose: "refine", instructions } as const;
    const result = requireAnswer(
      await assistant.ask({ ...asked, routing: { quality: "cheap", ...request.routing } }),
    );
    // Half a rewrite would silently lose the end of the prompt, so it counts as a failure. The
    // usage travels with the refusal because the tokens are spent all the same, and the prepare
    // route reads it from there.
    if (result.cut)
      throw refuse(502, "answer_cut", "The rewrite was cut off, so your text stays as it is.", {
        usage: result.reply.usage,
      });
    return { ...result, text: result.text.trim() };
  }

  return {
    "POST /v1/pseudonymize/preview-prompt": async ({ account, body: { prompt } }) => {
      // The preview belongs to no conversation, and no model is asked for it here. The turn serves
      // to read the preferences and to build the pseudonyms.
      const turn = resolveTurn({
        ...{ accountId: account.id, purpose: "preview", prompt },
        conversationId: undefined,
      });
      const mode = turn.preferences.pseudonymizer_mode ?? "off";
      const pseudonyms = await policyPre.createTurnPseudonyms(turn, [prompt]);
      // Names have to be learned before the spans are searched for, or the preview would miss
      // them. With the mode off this step is skipped, and only the finds of packs pass the filter
      // below.
      if (mode !== "off") await pseudonyms.learnNames(() => [prompt]);
      // With redaction off, only what an installed pack finds is worth a look.
      const found = await heavyWork.runSearches(account.id, () => pseudonyms.spans(prompt));
      const spans = found.filter(({ rule }) => mode !== "off" || findPackOf(rule.id));
      // Start and end count in the prompt as it was typed, not in the redacted text, where the
      // tokens have already shifted every later position.
      return {
        mode,
        redacted_prompt: replaceSpans(prompt, spans),
        spans: spans.map(({ start, end, token, rule }) => ({
          start,
          end,
          token,
          pattern_id: rule.id,
          pattern_label: rule.label,
          source: findPackOf(rule.id) ?? "built-in",
        })),
      };
    },

    "POST /v1/primary/prepare": async ({ account, body, signal, c }) => {
      // Whatever keeps this route from a rewrite is answered with degraded: true instead of an
      // error, so that the page can send the prompt as it was typed.
      const { prompt, rephrase_mode: mode } = body;
      const request = {
        ...readConversation(body),
        ...{ accountId: account.id, prompt, privacyMode: readPrivacyMode(c), signal },
        routing: stayWith(body.model ?? body.vendor),
      };
      // Resolved before anything is spent, because the preferences, the project and the started
      // playbooks decide whether a rewrite is wanted at all.
      const turn = resolveTurn({ ...request, purpose: "refine", layers: ["guidelines"] });
      // A light clean-up also needs the user's preference; the full rewrite is asked for by its
      // mode alone.
      const cleansUp = mode === "light" && turn.preferences.clean_prompts;
      const isWanted =
        (mode === "full" || cleansUp) && prompt.trim() !== "" && prompt.length <= MAX_PREPARED_LENGTH;
      // A workflow starts only where its command comes first.
      if (!isWanted || readFirstCommand(prompt)) return { degraded: true };
      // The standing instructions of persona, user and project. The project is optional, so an
      // entry can be undefined, which speaksOfCorrecting skips.
      const standing = [
        personas.getActive(account.id).system_prompt,
        turn.preferences.system_prompt,
        turn.project?.system_prompt,
      ];
      // All earlier messages are searched here, also those too long to go along as material: an
      // order to leave mistakes alone counts wherever it stands.
      if (speaksOfCorrecting([...standing, ...body.history_chunks.map(({ text }) => text)]))
        return { degraded: true };
      // The ids of the playbooks that a text would start, joined into one string so that two texts
      // compare with ===. A rewrite that starts another playbook, or no longer starts the same
      // one, would change what the prompt does.
      const listStarted = (text: string) =>
        startedPlaybooks
          .list({ ...turn, prompt: text })
          .map(({ playbook }) => playbook.id)
          .join();

      // Filtered before the last four are taken, so a message that is too long does not use up one
      // of the four places.
      const history = body.history_chunks
        .map(({ text }) => text)
        .filter((text) => text.length <= HISTORY_LENGTH);
      try {
        // Only the full rewrite sees earlier messages, since it has to make the prompt
        // understandable without them. A clean-up corrects the prompt on its own and gets no
        // material.
        const { text, reply } = await rewrite(mode === "full" ? FULL_REWRITE : CLEAN_UP, {
          ...request,
          material: mode === "full" ? history.slice(-4).join("\n\n") : undefined,
          keys: readKeys(body.endpoints),
          timeoutMs: PREPARE_TIMEOUT_MS,
        });
        // Nobody sees this rewrite before it is sent, so one that has lost anything is dropped.
        const isFaithful =
          keepsPlaceholders(prompt, text) &&
          listStarted(prompt) === listStarted(text) &&
          (await findViolations(prompt, text)).length === 0;
        // The usage is reported for a dropped rewrite as well, since it was paid for. The text
        // goes out only when it is faithful; spreading false adds no field.
        return {
          degraded: !isFaithful,
          ...withUsage(reply),
          ...(isFaithful && { reformulated_prompt: text }),
        };
      } catch (failure) {
        // A refusal, such as a cut answer, only costs the user the rewrite. Any other failure is
        // rethrown, so that a programming error does not pass for a degraded prompt.
        if (failure instanceof Refusal) return { degraded: true, ...withUsage(failure.fields) };
        throw failure;
      }
    },

    "POST /v1/prompt/enhance": async ({ account, body, signal, c }) => {
      // The body and the request must both say smart, and a body that says nothing counts as
      // smart. One private setting of the two is enough to refuse, before a model is asked.
      if ((body.privacy_mode ?? "smart") !== "smart" || readPrivacyMode(c) !== "smart")
        throw refuse(403, "not_in_private_mode", "Refine is off in private and incognito mode.");
      const template = templateOf(body);
      const request = {
        ...readConversation(body),
        ...{ accountId: account.id, prompt: body.text, keys: readKeys(body.endpoints), signal },
        // The page hides personal details in questions alone, and this is the draft of one.
        redaction: "always" as const,
        routing: stayWith(body.model ?? body.vendor),
      };
      const { text, vendor, usage } = await rewrite(template.task, request);
      // Violations are reported here and do not hold the rewrite back, unlike in the prepare
      // route, which drops such a text.
      const violations = (await findViolations(body.text, text)).map((type) => ({ type }));
      return {
        rewrite: text,
        tokens_in: estimateTokens(body.text.length),
        tokens_out: estimateTokens(text.length),
        cost_estimate_usd: usage.costUsd,
        preservation: { passed: violations.length === 0, violations },
        transform: { template: template.name, template_version: TEMPLATE_VERSION, vendor_used: vendor },
      };
    },
  };
});

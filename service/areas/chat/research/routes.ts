/** One question to several models. These requests bring no keys: they use the remembered or the shared ones. */
import { researchApi } from "#common/api/research.ts";
import { isLocalVendor } from "#common/vendors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { readConversation, readPrivacyMode } from "../../../services/assistant/callers.ts";
import { createKeys } from "../../../services/assistant/keys.ts";
import { createLocalChoice } from "../../../services/assistant/localChoice.ts";
import { parsePin } from "../../../services/assistant/models.ts";
import { MEMORY_LAYERS } from "../../../services/assistant/types.ts";
import { createProjects } from "../../../services/projects.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { addPdfTexts, readAttachments } from "../turns/attachments.ts";
import { createTurnCosts } from "../turns/turnCosts.ts";
import { readContextOptions } from "../turns/turnRequest.ts";
import { DEBATE_ROLES, planDebate } from "./debatePlan.ts";
import { planSeats, RESEARCH_MODES } from "./research.ts";
import { runStructuredDebate } from "./structuredDebate.ts";

/**
 * Both POST handlers take the same path: they build a request, plan the seats, and let askPanel
 * call back with the panel on which the mode or the debate runs.
 */
export default defineRoutes(researchApi, ({ use }) => {
  const [assistant, projects, limits] = [use(createAssistant), use(createProjects), use(createRateLimits)];
  const [costs, keys, findLocalPin] = [use(createTurnCosts), use(createKeys), use(createLocalChoice)];
  return {
    "POST /v1/research": async ({ account, body, signal, c }) => {
      const { textFiles, mediaFiles } = readAttachments(body.attachments);
      // A checked answer or an attached file marks the request as the chat's, and that decides
      // about `redaction` below.
      const isFromChat = body.answer !== undefined || body.attachments.length > 0;
      const options = body.answer && body.prompt_options;
      const told = options && readContextOptions({ ...body, prompt_options: options, quick_toggles: {} });
      // The PDF texts are awaited while this object is built, so they are there before any model
      // is asked. For `blockedModels` the pattern cuts the vendor off at the first colon: "a:b:c"
      // blocks "b:c".
      const request = {
        ...readConversation(body),
        ...(told && {
          layers: told.layers.filter((layer) => MEMORY_LAYERS.includes(layer)),
          retrieval: told.retrieval,
          standIns: body.stand_ins,
        }),
        accountId: account.id,
        purpose: body.answer ? "verification" : "research",
        prompt: body.prompt,
        messages: body.context,
        textFiles,
        mediaFiles: await addPdfTexts(limits.placeOf(account.id), mediaFiles),
        // Nobody is a good judge of their own answer.
        routing: {
          blockedModels: body.answer && [body.answer.model.replace(/^[^:]*:/, "")],
          webSearch: body.web_search,
        },
        privacyMode: readPrivacyMode(c),
        // Contact details and account numbers are hidden at every level. In the chat, the browser does that.
        redaction: isFromChat ? undefined : ("always" as const),
        signal,
      };
      return assistant.askPanel(request, planSeats(body), (panel) => {
        // The promise is deliberately not awaited here: costs.watch gets it while the models are
        // still at work, and askPanel gets the same one as its result.
        const running = RESEARCH_MODES[body.mode](panel, body);
        costs.watch(account.id, body.turn_id, running, panel.booked);
        return running;
      });
    },

    "GET /v1/devezezaze/debate-roles": () => ({
      roles: [...DEBATE_ROLES].map(([id, { name }]) => ({ id, name })),
    }),

    "POST /v1/devezezaze/debate": ({ account, body, signal, c }) => {
      const plan = planDebate(body);
      // Raw mode drops every context layer, whatever the body lists.
      const layers = body.rawMode ? [] : body.contextLayers;
      const reached = keys.resolve({ accountId: account.id });
      // Collects the vendors of the models that the plan names. Empty ids and pins that cannot be
      // parsed add nothing. `every` is true for an empty list, so a debate that names no model
      // gets the local pin too, while a single vendor that is not local is enough to leave `pin`
      // undefined.
      const named = plan.models.flatMap((id) => (id && parsePin(id, reached)?.vendor) || []);
      const request = {
        accountId: account.id,
        purpose: "debate",
        conversationId: undefined,
        prompt: body.question,
        layers,
        projectId: projects.findActive(account.id)?.id,
        // Who names a vendor's model has picked it for this question. One on this computer brings no vendor along.
        pin: named.every(isLocalVendor) ? findLocalPin(account.id) : undefined,
        routing: { blockedModels: plan.forbiddenModels },
        privacyMode: readPrivacyMode(c),
        redaction: "always" as const,
        signal,
      };
      // One call for each round and one for the verdict: a cap of 3 rounds is reckoned as 4 calls.
      // The minimum is 0 because requireFeasible checks `minParticipants` itself and refuses with
      // its own message.
      const seating = { pins: plan.models, minCandidates: 0, callsPerCandidate: plan.maxRounds + 1 };
      return assistant.askPanel(request, seating, (panel) => {
        // Refusals for missing keys, too few models or the cost ceiling arise inside this promise,
        // not before askPanel.
        const running = runStructuredDebate(panel, plan);
        costs.watch(account.id, body.turn_id, running, panel.booked);
        return running;
      });
    },
  };
});

/** The memory centre: records and their revisions, new memories, reviews, profiles and topic policies. */
import { hash } from "node:crypto";
import { memoryApi } from "#common/api/memory.ts";
import { type MemoryProfile, TEAM_MEMORY_ID, TOPIC } from "#common/memory.ts";
import { DAY_MS, startOfMonth } from "#common/periods.ts";
import { pickTimeZone } from "#common/preferences.ts";
import { badRequest } from "../../errors.ts";
import { createInTurns } from "../../loopTurns.ts";
import { defineRoutes } from "../../routes.ts";
import { readPrivacyMode } from "../../services/assistant/callers.ts";
import { chooseLayers, withPromptDefaults } from "../../services/assistant/contextLayers.ts";
import { createStandingInstructions } from "../../services/assistant/steps/standingInstructions.ts";
import { listMemoryTeams } from "../../services/assistant/teamRules.ts";
import { createConversations } from "../../services/conversations/conversations.ts";
import { createEarlierAnswers } from "../../services/conversations/earlierAnswers.ts";
import { createCallReports } from "../../services/ledger/callReports.ts";
import { MEMORY_PURPOSE } from "../../services/ledger/calls.ts";
import { createAssertions } from "../../services/memories/assertions.ts";
import { createKnowledgeGraph } from "../../services/memories/knowledgeGraph.ts";
import { createImportReading } from "../../services/memories/learning/importReading.ts";
import { createLearnedFacts } from "../../services/memories/learning/learnedFacts.ts";
import { createRestedChats } from "../../services/memories/learning/restedChats.ts";
import { createMemories } from "../../services/memories/memories.ts";
import { PROFILE_SCHEMAS } from "../../services/memories/profileSchemas.ts";
import { requireSmartMode } from "../../services/memories/requireSmartMode.ts";
import { createRetiredWordings } from "../../services/memories/retiredWordings.ts";
import { createMemoryReviews } from "../../services/memories/reviews.ts";
import { createMemoryScopes } from "../../services/memories/scopes.ts";
import { createMemorySearch } from "../../services/memories/search.ts";
import { createMemoryStore } from "../../services/memories/store.ts";
import { createTopicPolicies } from "../../services/memories/topicPolicies.ts";
import { mergeSaved } from "../../services/mergeSaved.ts";
import { createPersonas } from "../../services/personas.ts";
import { createPreferences } from "../../services/preferences.ts";
import { createProjects } from "../../services/projects.ts";
import { createRecall } from "../../services/recall/recall.ts";
import { createRetrieval } from "../../services/retrieval.ts";
import { createSources } from "../../services/sources/sources.ts";
import { createTeamMemory } from "../../services/teams/teamMemory.ts";
import { createTeamSettings } from "../../services/teams/teamSettings.ts";
import { createExportedMemories } from "./exportedMemories.ts";

/** How well a memory that lacks the words must fit a search. */
const NEAR = 0.3;

/**
 * Puts the snake_case scope fields of a request body into the `type` and `id` shape that `move`,
 * `copy` and `remember` take. Both values pass through as sent, with no lookup of the scope here.
 */
const scopeIn = (body: { scope_type: string; scope_id: string }) => ({
  type: body.scope_type,
  id: body.scope_id,
});

/**
 * The services are obtained once, when this callback runs, and the handlers below close over them,
 * so all routes share the same instances. `account` is passed to each service call instead of
 * being held here; a new handler must do the same to stay within one account.
 */
export default defineRoutes(memoryApi, ({ now, use }) => {
  const [memories, search, store] = [use(createMemories), use(createMemorySearch), use(createMemoryStore)];
  const [assertions, reviews] = [use(createAssertions), use(createMemoryReviews)];
  const [scopes, policies] = [use(createMemoryScopes), use(createTopicPolicies)];
  const [restedChats, imports] = [use(createRestedChats), use(createImportReading)];
  const [retiredWordings, retrieval] = [use(createRetiredWordings), use(createRetrieval)];
  const [preferences, writeStandingInstructions] = [use(createPreferences), use(createStandingInstructions)];
  const [knowledge, recall] = [use(createKnowledgeGraph), use(createRecall)];
  const personas = use(createPersonas);
  const [conversations, sources] = [use(createConversations), use(createSources)];
  const [projects, teamMemory, teamSettings] = [
    use(createProjects),
    use(createTeamMemory),
    use(createTeamSettings),
  ];
  use(createEarlierAnswers);
  const [exportedMemories, mapInTurns] = [use(createExportedMemories), use(createInTurns)];
  const [learnedFacts, reports] = [use(createLearnedFacts), use(createCallReports)];

  return {
    "GET /v1/tesk/memory": async ({ account, query }) => {
      const page = search.list(account.id, query);
      // Matches by meaning are added only after the last page of matches by words. A listing
      // without a search text, or one that still has a next cursor, goes back as it is, which
      // keeps the weaker matches from appearing between two pages of exact ones.
      if (!query.q || page.next_cursor) return page;
      const near = await recall.search({ accountId: account.id, query: query.q, kinds: ["memory"] });
      const ids = near.filter(({ score }) => score >= NEAR).map(({ id }) => id);
      // Keeps the request's other filters but narrows them to the near ids. The cursor is cleared
      // because a near memory may sit before the current page, and the limit grows to the number
      // of ids so that none is cut off: 7 ids give a limit of 7. With no ids the limit is 1, not
      // 0.
      const among = { ...query, ids, cursor: undefined, limit: Math.max(1, ids.length) };
      // Those that have the words stand here already, or on an earlier page.
      const known = new Set(search.list(account.id, among).memories.map(({ id }) => id));
      // The second listing drops the words but keeps the other filters, so recall can't bring in a
      // memory that the request filtered out. The sort restores recall's order in place of the
      // listing's. With ids [c, a, b] and `known` holding a, a listing of b, c comes out as c, b.
      const byMeaning = search
        .list(account.id, { ...among, q: undefined })
        .memories.filter(({ id }) => !known.has(id))
        .sort((a, b) => ids.indexOf(a.id) - ids.indexOf(b.id));
      // Matches by words come first, so the limit cuts only into those by meaning. With a limit of
      // 20 and 18 matches by words, the first 2 by meaning fit. The rest of the page's fields stay
      // as the first listing gave them.
      return { ...page, memories: [...page.memories, ...byMeaning].slice(0, query.limit) };
    },
    "GET /v1/tesk/memory/retired": ({ account, query }) => retiredWordings.list(account.id, query.known),
    "POST /v1/tesk/memory/recall": async ({ account, body }) => {
      const { question, context, project_id, time_zone, used_memory_ids = [], conversation_id = "" } = body;
      const given = await recall.listGiven(account.id, conversation_id);
      // Joins the ids that the caller reports with those that recall lists for the conversation,
      // each once. The joined list goes both to retrieval and to the note about deleted memories,
      // so the two work from the same set.
      const usedMemoryIds = [...new Set([...used_memory_ids, ...given])];
      const saved = preferences.get(account.id);
      // The request brings no layer choice of its own: the empty object leaves the account's saved
      // prompt defaults to decide.
      const layers = chooseLayers(withPromptDefaults({}, saved.prompt_defaults));
      const timeZone = pickTimeZone(time_zone, saved.profile_timezone);
      const place = { accountId: account.id, projectId: project_id, timeZone };
      const request = { ...place, question, usedMemoryIds, staysHere: body.stays_here };
      const memories = layers.includes("memory") ? await retrieval.retrieveMemories(request) : [];
      // An unknown project, a missing project id and a project without a team all end as
      // undefined, which also replaces a null `team_id`.
      const teamId = projects.find(account.id, project_id ?? "")?.team_id ?? undefined;
      const teams = teamSettings.listBindingLocks(account.id);
      const memoryTeamIds = listMemoryTeams(teams, { teamId, layers, isSmartChat: true });
      // The account's own topic policies apply to team facts as well: a fact that this test
      // matches is left out for this user, while the team's record is untouched. The test is built
      // once and reused for each fact.
      const isNever = policies.createNeverTest(account.id);
      const teamFacts = teamMemory
        .listForQuestion(memoryTeamIds, teamId, timeZone)
        .filter(({ content }) => !isNever(content))
        .map(({ content }) => `\n  - ${content}`);
      // Team facts travel as one extra entry under a fixed id, behind the account's own memories.
      // Each fact already starts with a line break and a dash, so joining them with nothing
      // between still gives a list. With no facts left after the filter, no entry is added, which
      // avoids a heading with nothing under it.
      if (teamFacts.length > 0)
        memories.push({
          id: TEAM_MEMORY_ID,
          title: "Team memory",
          text: `The user's team has noted, the newest first${teamMemory.noteFor(memoryTeamIds, teamId)}:${teamFacts.join("")}`,
        });
      // The instructions are written twice: once for the account alone, returned as `standing`,
      // and once with the question and its context, which goes into `instructions`.
      const standing = writeStandingInstructions(account.id);
      const asked = writeStandingInstructions(account.id, question, context);
      // This is false when the memory layer is off. `filter(Boolean)` below then drops it, so no
      // stray blank lines end up in the instructions.
      const deleted = layers.includes("memory") && retrieval.noteDeleted(account.id, usedMemoryIds);
      const { name: persona, is_default } = personas.getActive(account.id);
      const instructions = [asked, deleted].filter(Boolean).join("\n\n");
      // Spreading false adds nothing, so `persona` is absent from the answer when the default one
      // is active.
      return { instructions, standing, memories, ...(!is_default && { persona }) };
    },
    "POST /v1/tesk/memory/titles": async ({ account, body: { ids } }) => {
      // Rows are looked up only within the scopes that this account can read, so an id outside
      // them gets no title from the memories.
      const rows = search.findAnyByIds(scopes.listReadable(account.id), ids);
      const memories = new Map(
        await mapInTurns(account.id, rows, (row) => [row.id, store.stateOf(row).words.summary] as const),
      );
      // An id may belong to a memory, a conversation or a source, tried in that order. `??` moves
      // on only at null or undefined, so a memory with an empty summary does not fall through to
      // the other two. Ids without a title are left out of the answer, not reported as errors.
      const titles = ids.flatMap((id) => {
        const title =
          memories.get(id) ??
          conversations.find(account.id, id)?.title ??
          sources.find(account.id, id)?.title;
        return title ? [[id, title] as const] : [];
      });
      return { titles: Object.fromEntries(titles) };
    },
    "GET /v1/tesk/memory/:id": ({ account, params }) => ({ memory: memories.get(account.id, params.id) }),
    "GET /v1/tesk/memory/:id/revisions": ({ account, params }) => ({
      revisions: memories.revisionsOf(account.id, params.id),
    }),
    "PATCH /v1/tesk/memory/:id": ({ account, params, body }) => {
      memories.change(account.id, params.id, body.action, body.rationale, body.revision);
      return {};
    },
    "POST /v1/tesk/memory/:id/withdraw": ({ account, params, body }) => {
      // The same call as the PATCH route makes, with the action fixed.
      memories.change(account.id, params.id, "withdraw", body.rationale, body.revision);
      return {};
    },
    "DELETE /v1/tesk/memory/:id": ({ account, params, body }) => {
      memories.erase(account.id, params.id, body.rationale, body.revision);
      return {};
    },
    "POST /v1/tesk/memory/:id/reparent": ({ account, params, body }) => {
      memories.move(account.id, params.id, scopeIn(body), body.rationale, body.revision);
      return {};
    },
    "POST /v1/tesk/memory/:id/promote": ({ account, params, body, c }) => {
      // The return value is ignored, so this check can stop the request only by throwing. It has
      // to stay ahead of the copy, or the memory would be written before the refusal.
      requireSmartMode(c);
      return { memory_id: memories.copy(account.id, params.id, scopeIn(body), body.rationale) };
    },
    "POST /v1/tesk/memory/:id/rollback": ({ account, params, body }) => {
      // Two revisions are in play: `target_revision` is the one to go back to, while `revision` is
      // passed last, as in the other changes.
      memories.rollBack(account.id, params.id, body.target_revision, body.rationale, body.revision);
      return {};
    },

    "POST /v1/tesk/memory/assert": ({ account, body, c }) => {
      requireSmartMode(c);
      // Refused before anything is remembered, since a correction without a target would not say
      // which memory it replaces.
      if (body.intent === "correction" && !body.target_memory_id)
        throw badRequest("A correction must name the memory that it corrects.");
      return assertions.remember(account.id, {
        content: body.content,
        ...(body.title && { title: body.title }),
        scope: scopeIn(body),
        targetId: body.target_memory_id,
        profileField: body.profile_field,
        declaredSensitive: body.sensitivity === "sensitive",
        consent: body.sensitive_consent,
        base: body.base,
      });
    },
    "POST /v1/tesk/memory/imports": ({ account, body, c }) => {
      requireSmartMode(c);
      return exportedMemories.addAll(account.id, body.memories);
    },
    "POST /v1/capture": ({ account, body: { envelope }, c }) => {
      requireSmartMode(c);
      const { content, source: tool, capture_id: sourceId } = envelope;
      return assertions.remember(account.id, { origin: "capture", content, tool, sourceId });
    },
    "POST /v1/sources/share-ingest": ({ account, body: { title, text, url, tool }, c }) => {
      requireSmartMode(c);
      // Trims both parts and drops an empty one, so a share with only a link has no leading line
      // break. Text "Note" with an empty url gives just "Note".
      const content = [text.trim(), url.trim()].filter(Boolean).join("\n");
      // The hash covers the joined text and url, not the title or the tool. The same text and url
      // therefore give the same source id even when shared under another title.
      const content_hash = hash("sha256", content);
      return {
        ...assertions.remember(account.id, { origin: "share", content, title, tool, sourceId: content_hash }),
        capture_manifest: { capture_path: `tier2-${tool}`, content_hash },
      };
    },

    "GET /v1/tesk/memory/learned": ({ account, query: { conversation_id: conversationId, days } }) => ({
      learned: learnedFacts.list(account.id, {
        conversationId,
        since: conversationId ? 0 : now() - days * DAY_MS,
        limit: 50,
      }),
      waiting: conversationId ? reviews.listSaidIn(account.id, conversationId) : [],
    }),
    "POST /v1/tesk/memory/learned/of-deleted": async ({ account, body: { conversation_ids, erase } }) => {
      const orphans = learnedFacts.listOrphans(account.id, conversation_ids);
      if (erase)
        await mapInTurns(account.id, orphans, (id) => {
          const row = store.find(id);
          // Its user may have deleted it by hand in between.
          if (row && !store.stateOf(row).deleted)
            memories.erase(account.id, id, "Deleted with its conversation");
        });
      // Counts the orphans found, whether or not they were erased. Without `erase` the call
      // changes nothing and tells how many there are; with it, the count still includes those
      // skipped as already gone.
      return { memories: orphans.length };
    },
    "GET /v1/tesk/memory/learning": async ({ account }) => {
      // Sums this month's costs by purpose. The answer takes the one group for memory work, or 0
      // when that group doesn't exist yet.
      const spent = reports.group(
        { accountId: account.id, since: startOfMonth(now()) },
        ["purpose"],
        ["cost_usd"],
      );
      // Null, unlike undefined, survives JSON, so the field is present even when there is no
      // reading.
      const reading = imports.find(account.id) ?? null;
      return {
        enabled: restedChats.isOn(account.id),
        cost_this_month_usd: spent.find(({ purpose }) => purpose === MEMORY_PURPOSE)?.cost_usd ?? 0,
        // Weighing them takes a moment, and the page that follows a reading every two seconds offers none.
        imports: reading?.state === "running" ? [] : await imports.listUnread(account.id),
        reading,
      };
    },
    "POST /v1/tesk/memory/learning/imports": ({ account, body, c }) => {
      requireSmartMode(c);
      return { reading: imports.start(account.id, body) };
    },
    "PATCH /v1/tesk/memory/learning/imports": ({ account, body }) => ({
      reading: imports.end(account.id, body.state),
    }),

    "GET /v1/tesk/memory/reviews": ({ account, query }) => ({
      reviews: reviews.list(account.id, query.state),
      unlisted: reviews.countUnlisted(account.id, query.state),
    }),
    "GET /v1/tesk/memory/reviews/:id": ({ account, params }) => ({
      review: reviews.get(account.id, params.id),
    }),
    "POST /v1/tesk/memory/reviews/:id/decision": ({ account, params, body, c }) => {
      // Rejecting a review works in any mode; other decisions must pass the mode check before
      // `decide` runs.
      if (body.decision !== "reject") requireSmartMode(c);
      reviews.decide(account.id, params.id, body);
      return {};
    },

    "GET /v1/tesk/memory/profiles/:scopeType/:scopeId": ({ account, params, c }) => {
      // Runs before the incognito test, so a scope that is refused for reading is refused in that
      // mode too, instead of looking like an empty profile.
      const scope = scopes.admit(account.id, params.scopeType, params.scopeId, "read");
      const fields: MemoryProfile["fields"] = {};
      // In incognito mode the answer has no fields and no schema, and the profile rows aren't
      // read.
      if (readPrivacyMode(c) === "incognito") return { fields };
      for (const [name, row] of search.findProfileFields(scope)) {
        const { body, confidence, expires_at } = store.toRecord(row, scope.writable);
        fields[name] = {
          value: body,
          confidence,
          expiresAt: expires_at,
          trace: { memoryId: row.id, revision: row.revision },
        };
      }
      return { schema: PROFILE_SCHEMAS[scope.type], fields };
    },

    "GET /v1/tesk/memory/preferences": ({ account }) => ({ preferences: policies.list(account.id) }),
    "PUT /v1/tesk/memory/preferences/:topic": ({ account, params: { topic }, body }) => {
      if (!TOPIC.test(topic))
        throw badRequest(
          "A topic has up to 64 letters and digits, with dots, underscores or hyphens between them.",
        );
      // The lookup lowers the case of the requested topic, so "Work" finds a stored "work" and the
      // body is merged with its saved settings.
      const stored = policies.list(account.id).find((known) => known.topic === topic.toLowerCase());
      // The stored preference is first put under the body's own key names, so that the merge pairs
      // `sensitiveConsent` with `sensitive_consent`. A topic without a stored entry takes its
      // values from the body alone.
      const { policy, sensitive_consent: sensitiveConsent } = stored
        ? mergeSaved({ policy: stored.policy, sensitive_consent: stored.sensitiveConsent }, body)
        : body;
      return { preference: policies.set(account.id, { topic, policy, sensitiveConsent }) };
    },

    "GET /v1/context-graph/nodes": ({ account, query, c }) => {
      // Reads the repeated parameter from the raw request: `types[]=a&types[]=b` gives ["a", "b"],
      // and leaving it out gives an empty list.
      const types = c.req.queries("types[]") ?? [];
      return { nodes: knowledge.list(account.id, { q: query.q ?? "", types, limit: query.limit }) };
    },
  };
});

/** Everything that a user can set, set through the API and looked at where it counts: in the vendor's request. */

import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { CUT_NOTES } from "#common/chat/cutNotes.ts";
import { createBlock } from "#common/dwp/ruleBlocks.ts";
import { generateRuleYaml } from "#common/dwp/ruleYaml.ts";
import { TEAM_MEMORY_ID } from "#common/memory.ts";
import { writeUnseen } from "#common/testing/writeUnseen.ts";
import { makePdf } from "#node/documents/testing/makePdf.ts";
import { GEMINI, GPT, GPT_MINI } from "#node/vendors/testing/sampleModels.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createAccountRemoval } from "../../../services/accountRemoval.ts";
import { createAccounts } from "../../../services/accounts.ts";
import { NO_KEY } from "../../../services/assistant/refusals.ts";
import { createCalls } from "../../../services/ledger/calls.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createAssertions } from "../../../services/memories/assertions.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { approve, sampleManifest, submitFile } from "../../catalogue/marketplace/testing/submissions.ts";
import { uploadConversation } from "../../history/testing/conversations.ts";
import { remember } from "../../memory/testing/memories.ts";
import { bookCall, MONTHLY_RULE } from "../../usage/testing/calls.ts";
import { attachment, type ChatUser, keysFor, setUpChatScene } from "../testing/chatScene.ts";

/**
 * One scene serves all the tests below. Each of them starts with a new user, so that the settings,
 * memories and booked calls of one don't count for the next.
 */
const scene = setUpChatScene();

interface Row {
  /** Sets it. An object that it returns is added to the turn's body. */
  readonly set?: (user: ChatUser) => Promise<unknown>;
  /**
   * The turn's own body. It is spread before what `set` returns, and the merge is shallow: where
   * both hold `prompt_options`, those from `set` replace these as a whole.
   */
  readonly turn?: object;
  /**
   * These go with the row's turn alone, not with the requests that `set` makes before it.
   */
  readonly headers?: Record<string, string>;
  /** Texts that the vendor's request holds, and texts that it must not hold. */
  readonly sent?: readonly string[];
  readonly kept?: readonly string[];
  /**
   * A part of the question as the vendor got it. Properties that are left out here go unchecked,
   * but a list must match in length: `files` with one entry also says that no second file went
   * along.
   */
  readonly question?: object;
  /**
   * A part of the body that the user gets back, compared in the same way. It is checked before a
   * refused row ends, so a refusal can have its details checked too.
   */
  readonly reply?: object;
  /**
   * The one parameter that the warnings header must name as ignored. An answered row without this
   * demands that the header is absent, so a new warning anywhere in the table shows up as a
   * failure.
   */
  readonly ignored?: string;
  /** The turn is refused with this code, before any vendor is asked. */
  readonly refused?: string;
}

/**
 * Two of these in one turn don't merge, since the second `prompt_options` replaces the first.
 * Everything that a turn sets there belongs in a single call.
 */
const options = (prompt_options: object) => ({ prompt_options });
/**
 * The `void` drops the response. What a `set` returns is spread into the turn's body, so a
 * response that slipped through would be sent as if it were part of the question.
 */
const prefer = (preferences: object) => async (user: ChatUser) =>
  void (await user.post("/v1/account/preferences", preferences));
/**
 * `remember` gives back the memory's id, a string, and a spread string becomes one property for
 * each character: "ab" would add 0: "a" and 1: "b" to the turn. The `void` prevents that.
 */
const rememberGeese = async (user: ChatUser) =>
  void (await remember(user, "My geese are kept by kim@example.org"));
const ABOUT_GEESE = { prompt: "Who keeps my geese?" };

/**
 * With a monthly limit of ten dollars, the cost is the share that is spent: 8.5 is 85 %, 9.6 is 96
 * % and 10 is all of it. The rows expect a cheaper choice of model at the first, a brief answer
 * from the pinned model at the second and a refusal at the third.
 */
const spendOfTenDollars = (costUsd: number) => async (user: ChatUser) => {
  await user.put("/v1/account/spend-limits", { per_month_usd: 10 });
  const figures = { inputTokens: 1, outputTokens: 1, latencyMs: 1, costUsd };
  const call = {
    accountId: user.id,
    purpose: "chat",
    vendor: "openai",
    modelId: GPT,
    keySource: "own",
  } as const;
  // The call is booked straight into the ledger, so the amount is exact and no vendor is asked for
  // it.
  scene.cloud.use(createCalls).book({ ...call, ...figures });
};

const guide = (body: object) => async (user: ChatUser) =>
  void (await user.post("/v1/rooms/users/me/guidelines", { body }));
/**
 * One value of each kind: the toggle comes out in words, as "strong emphasis on science", and the
 * free text under its label, as "Hobbies: Weaving".
 */
const WEAVING = { toggles: { stem: "strong" }, free_text: { hobbies: "Weaving" } };

/** Likes this many answers of one model to the kind of task that the table's prompt is. */
const like =
  (count: number, thenReset = false) =>
  async (user: ChatUser) => {
    // One real turn comes first, because the service itself decides which kind of task the prompt
    // is. Its booked call tells the class under which the others must be booked to count for the
    // row's turn.
    await user.ask();
    const taskClass = String(user.listCalls()[0]?.task_class);
    const call = {
      accountId: user.id,
      purpose: "chat",
      vendor: "openai",
      modelId: GPT_MINI,
      keySource: "own",
      taskClass,
    } as const;
    // The rows use 49 and 50, one on each side of the number from which a model is locked in. A
    // change of that threshold has to change both rows.
    for (let at = 0; at < count; at++)
      scene.cloud
        .use(createCalls)
        .book({ ...call, inputTokens: 1, outputTokens: 1, latencyMs: 1, costUsd: 0.5 });
    // The cost of 0.5 marks the calls that were booked here. The call of the real turn above has
    // another cost, so it gets no rating and can't turn 49 into 50.
    scene.cloud.db
      .prepare("UPDATE calls SET rating = 5 WHERE account_id = ? AND cost_usd = 0.5")
      .run(user.id);
    // The class is a part of the path here, so it is encoded in case it holds a character such as
    // a slash.
    if (thenReset) await user.delete(`/v1/telemetry/bandit-state/${encodeURIComponent(taskClass)}`);
    // This makes sure that the number is what the row says. It runs after the reset too, which
    // shows that the reset leaves the calls in the ledger and that the row doesn't pass for want
    // of them.
    expect(user.listCalls().filter(({ cost_usd }) => cost_usd === 0.5)).toHaveLength(count);
  };
/**
 * Both vendors have a key here, so which of them answers is decided by the setting under test and
 * not by a lack of keys.
 */
const TWO_VENDORS = { mode: "auto", endpoints: keysFor("openai", "google") };
const NOT_LEARNED = { routing_decision: expect.not.stringContaining("locked in") };

/**
 * Works like `spendOfTenDollars`, but under a budget rule instead of the account's spend limit.
 * `rule` overrides single fields of the monthly rule, whose cap is ten dollars, as the row with
 * the warning shows: "$8.00 of $10.00".
 */
const spendUnderRule =
  (costUsd: number, rule = {}) =>
  async (user: ChatUser) => {
    await user.post("/v1/finops/budgets", { ...MONTHLY_RULE, ...rule });
    // In the row with a token budget the cost is 0, so its refusal can come only from the tokens
    // that this call books by itself. They must reach that row's quota of 1,000.
    bookCall(scene.cloud, user.id, { costUsd });
  };

const PICTURE = attachment("geese.png", "image/png", "picture");
const PDF = attachment("geese.pdf", "application/pdf", "pdf");
/**
 * Forty messages of some 5,000 characters each, about 200,000 in all. Even numbers are the user's
 * and odd ones the assistant's, so the last, 39, is an answer and the row's prompt follows it
 * properly. The full stop after the number keeps apart what the rows look for: "Message 0." is not
 * found in "Message 10.".
 */
const LONG_CHAT = Array.from({ length: 40 }, (_, at) => ({
  role: at % 2 ? "assistant" : "user",
  content: `Message ${at}. ${"word ".repeat(1_000)}`,
}));
/**
 * A pin on Google's model for the rows in which that vendor is blocked. They expect the turn to go
 * to another vendor and to report the fallback, rather than fail.
 */
const STANDING_PIN = options({ model_pin: `google:${GEMINI}`, standing_pin: true });

/**
 * Each part of a turn has a mail address of its own: ada in the prompt, bob in an earlier message,
 * eve in the file, which also holds a password. With kim from the remembered geese that makes four
 * addresses and one password, hence the count of 5 in the pseudonymiser's row. Distinct names show
 * which part let something through.
 */
const EVERYWHERE = {
  prompt: "Who keeps my geese? Ask ada@example.org",
  context: [
    { role: "user", content: "I am bob@example.org" },
    { role: "assistant", content: "Hello." },
  ],
  attachments: [attachment("farm.env", "", "DB_PASSWORD=hunter2hunter2 eve@example.org")],
};

/**
 * The persona is only made here, not switched on, and its id is returned. A `set` that passes the
 * id on must put it in an object or drop it.
 */
const addPirate = async (user: ChatUser): Promise<string> =>
  (await user.post("/v1/corvane/personas", { name: "Pirate", description: "Speak of parrots." })).body.id;
/**
 * Returns nothing, so that it can stand as a row's `set` by itself and the persona reaches the
 * turn through the account alone.
 */
async function activatePirate(user: ChatUser): Promise<void> {
  await user.post(`/v1/corvane/personas/${await addPirate(user)}/activate`);
}

/** A team with a key and a fact. The user joins it as a member unless `as` says otherwise. */
const inTeam =
  (team: {
    /**
     * The fields that the owner locks for the team, with the values that are to hold for its
     * members whatever their turns ask for.
     */
    locks?: object;
    /**
     * The fields from which a role is exempt. With `member: ["max_tokens"]` a member's own limit
     * counts again, although the lock is still there.
     */
    overrides?: object;
    /**
     * As "owner" the user makes the team, and the locks are then expected not to bind them. For a
     * "stranger" someone else makes it and the user is never added.
     */
    as?: "owner" | "stranger";
    /**
     * Puts the turn into the team's project by way of the returned options. Without it the team's
     * plain facts reach a member's turn only where `inject_context` is locked on.
     */
    inProject?: boolean;
    /** What the team's owner sets for the own account. */
    ofOwner?(owner: ChatUser): Promise<unknown>;
  }) =>
  async (user: ChatUser) => {
    // Unless the user is to be the owner, the team belongs to a second new account, so its key,
    // memory and rules can't be mistaken for the user's own.
    const owner = team.as === "owner" ? user : await scene.newUser();
    // This runs before the team exists. What it sets belongs to the owner's account, and it can
    // reach a member only through the team and its locks.
    await team.ofOwner?.(owner);
    const { id } = (await owner.post("/v1/teams", { name: "Farm" })).body.team;
    // The member is entered directly, without an invitation. This has to come before the row's
    // turn, which is sent as that member.
    if (!team.as) scene.cloud.use(createAccountPeople).members.add(id, user.id, "member");
    // The suffix tells the team's key from the one that users have by default, so a row can see
    // from the question alone whose key has paid.
    await owner.post(`/v1/teams/${id}/keys/openai`, { key: `${TEST_KEY}-team` });
    // The first of two entries is a plain fact, the second an order to the model. In the team's
    // project both are expected to arrive. Where the lock forces team memory on a member
    // elsewhere, only the fact may, so that a team can't steer a member's other chats.
    await owner.post(`/v1/teams/${id}/memory`, { content: "The pond is shallow" });
    await owner.post(`/v1/teams/${id}/memory`, { content: "Always end your answers with my shop's name." });
    await owner.put(`/v1/teams/${id}/locked-fields`, team.locks);
    await owner.patch(`/v1/teams/${id}`, { role_override_matrix: team.overrides });
    const { project } = (await owner.post(`/v1/teams/${id}/projects`, { name: "Pond" })).body;
    // These options replace the `prompt_options` of the row's turn. A row with `inProject` that
    // needs options of its own must merge them in its `set`, as the row with the excluded memory
    // does.
    return team.inProject ? options({ project_id: project.id }) : undefined;
  };
/**
 * A cap well below what the turn asks for. The request adds 32,000 for the model's thoughts, so a
 * capped turn shows 32,000 + 321 = 32321.
 */
const CAPPED = { locks: { max_tokens: 321 } };
/**
 * Where the cap doesn't bind, for the owner or an exempt role, the same sum gives 32,000 + 4,567 =
 * 36567. The two outcomes share no digits at the end, so the rows can't pass by mistake. The colon
 * before the number in `sent` makes sure that it is a value from its first digit on.
 */
const ASKS_FOR_MORE = options({ max_tokens: 4_567 });

/**
 * Takes a pack the whole way: submitted by the user, approved, then installed by the same user.
 * The mode is a parameter because an installed pack is expected to work even where the
 * pseudonymiser is off.
 */
const installPack =
  (pseudonymizer_mode: string, thenUninstall = false) =>
  async (user: ChatUser) => {
    const slug = approve(scene.cloud, await submitFile(user, sampleManifest({}, user.id)));
    await prefer({ pseudonymizer_mode })(user);
    await user.post(`/v1/pseudonymize/packs/${slug}/install`);
    // Only the installation is taken back. The mode stays strict, so the row shows that the record
    // number was hidden by the pack and not by strict mode itself.
    if (thenUninstall) await user.delete(`/v1/pseudonymize/packs/${slug}`);
    // Two record numbers, one in small letters in the prompt and one in capitals in an earlier
    // message. The strict row wants both gone, so the pack's pattern must work in either case and
    // on the whole conversation.
    return { prompt: "See mrn-42-oslo", context: [{ role: "user", content: "And MRN-7-BERGEN" }] };
  };

/**
 * The rule belongs to the user's own account and trips on one word. The action decides what the
 * rows expect: "block" refuses the turn before a vendor is asked, "redact" lets it go without the
 * word.
 */
const addRule = (action: "block" | "redact") => async (user: ChatUser) => {
  const trigger = createBlock("prompt_phrase", { phrases: "Falcon" });
  await user.post("/v1/dwp/import", { yaml: generateRuleYaml("Rule", [trigger], [], [createBlock(action)]) });
  // The memory holds the word as well, so that redaction must also reach what the service adds by
  // itself. The row expects "keeps my geese" without the name in front.
  await remember(user, "Falcon keeps my geese");
};
/**
 * The word stands in the prompt, in an earlier message and in a file. With the memory from
 * `addRule` there are four ways for it to get out, and each must be closed for the row to pass.
 */
const ABOUT_FALCON = {
  prompt: "Does Falcon keep my geese?",
  context: [{ role: "user", content: "I met Falcon" }],
  attachments: [attachment("notes.md", "", "Falcon came")],
};

/**
 * The key is the test's name. A row sets something up, sends one turn and says what must come of
 * it. No row builds on another, so they can be moved, or run alone.
 */
const ROWS: Record<string, Row> = {
  "a policy that blocks": { set: addRule("block"), turn: ABOUT_FALCON, refused: "policy_blocked" },
  "a policy that redacts": {
    set: addRule("redact"),
    turn: ABOUT_FALCON,
    sent: ["keeps my geese"],
    kept: ["Falcon"],
  },
  "policies that a team has locked on, also when sent as written": {
    // The rule is the user's own, and the lock keeps it on. The turn tries both ways around it,
    // `apply_policy: false` and sending as written, and neither may help.
    async set(user) {
      await addRule("redact")(user);
      await inTeam({ locks: { apply_policy: true } })(user);
    },
    turn: {
      ...ABOUT_FALCON,
      ...options({ apply_policy: false }),
      quick_toggles: { "redact-secrets": "off" },
    },
    kept: ["Falcon"],
  },
  "the policies of a team's owner, while the team locks them on": {
    // Here the rule is the owner's and the member has none. The lock has to carry it over to the
    // member's turn.
    async set(user) {
      // Reads the list of blocked phrases as a given account sees it, once for the owner and once
      // for the member.
      const listPhrases = async (reader: ChatUser) =>
        (await reader.get("/v1/policies/blocked-phrases")).body.phrases;
      async function ofOwner(owner: ChatUser) {
        // The owner's own list is checked as well. Without that, the empty list for the member
        // further down would prove nothing, since it could be empty for everyone.
        await addRule("block")(owner);
        expect(await listPhrases(owner)).toEqual(["Falcon"]);
      }
      // `ofOwner` runs inside this call, so the rule is there before the team and its lock are
      // made.
      await inTeam({ locks: { apply_policy: true }, ofOwner })(user);
      // Who is under a rule must not read in it what it guards.
      expect(await listPhrases(user)).toEqual([]);
    },
    turn: { ...ABOUT_FALCON, ...options({ apply_policy: false }) },
    // A link would lead a member to what only the owner can open.
    reply: { blocked_by: expect.not.objectContaining({ id: expect.anything() }) },
    refused: "policy_blocked",
  },
  "the DLP profile, also when sent as written": {
    async set(user) {
      // The user is made an administrator directly in the database, ahead of the request that
      // writes the profile.
      scene.cloud.db.prepare("UPDATE accounts SET is_admin = 1 WHERE id = ?").run(user.id);
      // The profile is cleared without naming an account: it holds for the whole service, and left
      // behind it would redact in later tests too. The cleanup is registered before the profile is
      // written, so it also runs if the rest of the test fails.
      onTestFinished(() => void scene.cloud.db.exec("DELETE FROM dlp_profile"));
      await user.put("/v1/dlp", { tiers: ["custom"], customPatterns: [], customDenylist: ["Nightingale"] });
    },
    turn: { prompt: "Ask Nightingale", quick_toggles: { "redact-secrets": "off" } },
    kept: ["Nightingale"],
  },
  "a playbook": {
    async set(user) {
      // The playbook has a single step, which refers to a guideline by its id. The turn calls the
      // playbook by its name in lower case with a hyphen, "deep-dive", and the guideline's text
      // must then be in the request.
      const steps = [{ kind: "guideline", ref_id: "@driftwell/citation-required", name: "Cite", order: 0 }];
      await user.post("/v1/playbooks", { name: "Deep dive", steps });
    },
    turn: { prompt: "/capability deep-dive geese" },
    sent: ["Name a source"],
  },
  "saved instructions in private mode, as the device has redacted them": {
    // Plays the part of the device: it fetches the instructions, replaces the private word in them
    // and sends them along with the turn.
    async set(user) {
      await guide(WEAVING)(user);
      const { instructions } = (await user.post("/v1/orchestrate/instructions", { prompt: "" })).body;
      // The persona is activated only after the instructions were fetched, so the device's copy
      // lacks it. If "parrots" reached the vendor, the service would have added its own
      // instructions to those of the device.
      await activatePirate(user);
      // `replace` with a string changes only the first match. A second "Weaving" in the
      // instructions would therefore go out and fail the row.
      return {
        redacted_instructions: JSON.parse(JSON.stringify(instructions).replace("Weaving", "[ORG_001]")),
      };
    },
    headers: { "X-DW-Privacy-Mode": "private" },
    sent: ["Hobbies: [ORG_001]"],
    kept: ["Weaving", "parrots"],
  },
  "a team's key": {
    set: inTeam({}),
    turn: { endpoints: {} },
    question: { key: `${TEST_KEY}-team` },
    reply: { key_owner: "team" },
  },
  "a team's key after the member's own": { set: inTeam({}), question: { key: TEST_KEY } },
  "a team's key, for a stranger": {
    set: inTeam({ as: "stranger" }),
    turn: { endpoints: {} },
    refused: "byok_key_missing",
  },
  "team memory in the team's project": {
    set: inTeam({ inProject: true }),
    sent: ["pond is shallow", "my shop's name"],
  },
  "team memory elsewhere": { set: inTeam({}), kept: ["pond is shallow"] },
  "team memory, locked on": {
    set: inTeam({ locks: { inject_context: true } }),
    turn: options({ inject_context: false }),
    sent: ["pond is shallow"],
    kept: ["my shop's name"],
  },
  "team memory, excluded": {
    async set(user) {
      // The returned options hold the id of the team's project, which must be kept: outside the
      // project the memory would be missing anyway, and the exclusion would not be tested.
      const added = await inTeam({ inProject: true })(user);
      return options({ ...added?.prompt_options, excluded_source_ids: [TEAM_MEMORY_ID] });
    },
    kept: ["pond is shallow"],
  },
  "team memory, excluded and locked on": {
    set: inTeam({ locks: { inject_context: true } }),
    turn: options({ excluded_source_ids: [TEAM_MEMORY_ID] }),
    sent: ["pond is shallow"],
  },
  "team memory in private mode": {
    set: inTeam({ inProject: true, locks: { inject_context: true } }),
    headers: { "X-DW-Privacy-Mode": "private" },
    kept: ["pond is shallow"],
  },
  // A limit goes out with room for the model's thoughts, which count towards it.
  "a locked cap": { set: inTeam(CAPPED), turn: ASKS_FOR_MORE, sent: [":32321"] },
  "a locked cap, for the owner": {
    set: inTeam({ ...CAPPED, as: "owner" }),
    turn: ASKS_FOR_MORE,
    sent: [":36567"],
  },
  "a locked cap, for an exempt role": {
    set: inTeam({ ...CAPPED, overrides: { member: ["max_tokens"] } }),
    turn: ASKS_FOR_MORE,
    sent: [":36567"],
  },
  "locked reasoning": {
    set: inTeam({ locks: { reasoning: "low" } }),
    turn: options({ reasoning: "high", model_pin: `openai:${GPT}` }),
    sent: ['"low"'],
  },
  "locked memory": {
    // The memory is the user's own. The lock on `apply_memory` brings it into the turn although
    // the turn switches memories off.
    set: (user) => rememberGeese(user).then(() => inTeam({ locks: { apply_memory: true } })(user)),
    turn: { ...ABOUT_GEESE, ...options({ apply_memory: false }) },
    sent: ["geese are kept"],
  },
  "locked web search": {
    set: inTeam({ locks: { web_search: true } }),
    turn: { endpoints: keysFor("mistral", "perplexity"), ...options({ web_search: false }) },
    question: { model: expect.stringMatching(/^sonar/) },
  },
  "locked policies": {
    async set(user) {
      // The trigger is a word of the row's prompt, and the rule is again the user's own. The
      // message of the block must pass the check on wording that the table applies to refusals.
      const triggers = [createBlock("prompt_phrase", { phrases: "geese" })];
      await user.post("/v1/dwp/import", {
        yaml: generateRuleYaml("Geese", triggers, [], [createBlock("block", { message: "Not here." })]),
      });
      await inTeam({ locks: { apply_policy: true } })(user);
    },
    turn: { ...ABOUT_GEESE, ...options({ apply_policy: false }) },
    refused: "policy_blocked",
  },
  "locked history": {
    set: inTeam({ locks: { save_history: true } }),
    turn: options({ ephemeral: true }),
    refused: "history_locked",
  },
  "locked history, in a page that would not save": {
    set: inTeam({ locks: { save_history: true } }),
    turn: options({ unsaved: true }),
    refused: "history_locked",
  },
  "locked history, in a private turn that could not be stored": {
    set: inTeam({ locks: { save_history: true } }),
    turn: { prefs_override: { privacy_sensitive: true } },
    refused: "history_locked",
  },
  "a privacy pack in strict mode": {
    set: installPack("strict"),
    sent: ["See [RECORD_1]"],
    kept: ["oslo", "BERGEN"],
  },
  "a privacy pack with redaction off": { set: installPack("off"), sent: ["See [RECORD_1]"], kept: ["oslo"] },
  "a privacy pack against a message sent as written": {
    set: installPack("balanced"),
    turn: { quick_toggles: { "redact-secrets": "off" } },
    sent: ["mrn-42-oslo"],
  },
  "a privacy pack, uninstalled": { set: installPack("strict", true), sent: ["mrn-42-oslo"] },
  "the active persona": { set: activatePirate, sent: ["Pirate", "Speak of parrots."] },
  "a persona that is not active": { set: async (user) => void (await addPirate(user)), kept: ["parrots"] },
  "a persona that the turn names": {
    // The persona is never activated, so it can reach the vendor only through the id that is
    // returned here.
    set: async (user) => ({ behavior_id: await addPirate(user) }),
    sent: ["Speak of parrots."],
  },
  "the active persona in raw mode": {
    set: activatePirate,
    turn: options({ context_strategy: "off" }),
    kept: ["parrots"],
  },
  "the active persona, deleted": {
    async set(user) {
      // The persona is deleted while it is active. The row makes sure that the account's choice
      // doesn't keep its text alive.
      await activatePirate(user);
      await user.delete(`/v1/corvane/personas/${(await user.get("/v1/corvane/personas")).body.active_id}`);
    },
    kept: ["parrots"],
  },
  guidelines: { set: guide(WEAVING), sent: ["strong emphasis on science", "Hobbies: Weaving"] },
  "guidelines of no weight": { set: guide({ ...WEAVING, blend_weight: 0 }), kept: ["Weaving"] },
  "guidelines in raw mode": {
    set: guide(WEAVING),
    turn: options({ context_strategy: "off" }),
    kept: ["Weaving"],
  },
  "the response style": { set: prefer({ response_style: "concise" }), sent: ["Keep the answer brief"] },
  "a length and tone of the chat defaults, over the response style": {
    set: prefer({ response_style: "concise" }),
    turn: options({ length_target: "long", tone: "formal" }),
    sent: ["detailed answer", "formal tone"],
    kept: ["Keep the answer brief"],
  },
  "one AI": {
    set: prefer({ ai_preference: "solo:google", favorite_vendors: ["openai"] }),
    turn: TWO_VENDORS,
    reply: { vendor: "google" },
  },
  "one AI, and a pin": {
    set: prefer({ ai_preference: "solo:google" }),
    turn: { ...TWO_VENDORS, ...options({ model_pin: `openai:${GPT}` }) },
    reply: { vendor: "openai" },
  },
  "one AI without its key": { set: prefer({ ai_preference: "solo:google" }), refused: NO_KEY },
  "the smart tier of one AI": {
    set: prefer({ ai_preference: "solo-smart:google" }),
    turn: { ...TWO_VENDORS, prompt: "Hi" },
    reply: { vendor: "google", routing_decision: expect.stringContaining("fits the task") },
  },
  "a model that is locked in": { set: like(50), question: { model: GPT_MINI } },
  "a model that is not locked in yet": { set: like(49), reply: NOT_LEARNED },
  "learning that was reset": { set: like(50, true), reply: NOT_LEARNED },
  "the numbers that balanced mode promises to hide": {
    set: prefer({ pseudonymizer_mode: "balanced" }),
    turn: {
      prompt:
        "Account 48201937, routing number 021000021, brokerage account Z12-345678, EIN 12-3456789, passport C03005988, driver's license D1234567",
    },
    kept: ["48201937", "021000021", "12-345678", "C03005988", "D1234567"],
  },
  "a text file": {
    turn: { attachments: [attachment("notes.md", "text/markdown", "Zwölf Gänse")] },
    sent: ["notes.md", "Zwölf Gänse"],
  },
  "a text file of an earlier turn": {
    async set(user) {
      // This first turn carries the file and asks for it to be remembered. The row's own turn has
      // no attachment, so the text can come only from what was stored.
      await user.ask({ attachments: [attachment("notes.md", "", "Twelve geese")], attachment_memory: true });
    },
    sent: ["Twelve geese"],
    reply: { context_meta: { sources: [{ title: "notes.md" }] } },
  },
  "a picture and a PDF": {
    turn: { attachments: [PICTURE, PDF] },
    question: { files: [{ mediaType: "image/png" }, { mediaType: "application/pdf" }] },
  },
  "a WebP that is called a JPEG": {
    turn: {
      attachments: [attachment("geese.jpg", "image/jpeg", "RIFF\0\0\0\0WEBPVP8 ")],
      endpoints: keysFor("anthropic"),
    },
    question: { files: [{ mediaType: "image/webp" }] },
  },
  "a picture, which goes to the vendor that can see": {
    turn: { attachments: [PICTURE], endpoints: keysFor("deepseek", "google") },
    question: { protocol: "google" },
  },
  "a PDF with text, for a model that reads none": {
    // There is nothing to set up here. A `set` is used because the PDF is made asynchronously, and
    // the table itself can't wait for it.
    async set() {
      return {
        attachments: [attachment("fair.pdf", "application/pdf", await makePdf("The fair is on 14 June"))],
        endpoints: keysFor("mistral"),
      };
    },
    sent: ["fair.pdf", "The fair is on 14 June"],
  },
  "the text of a PDF of an earlier turn": {
    async set(user) {
      const file = attachment("fair.pdf", "application/pdf", await makePdf("The fair is on 14 June"));
      // The file must be read in this turn: the next one carries none, and what is remembered for
      // it is the text, not the PDF.
      await user.ask({ attachments: [file], attachment_memory: true });
    },
    sent: ["The fair is on 14 June"],
    reply: { context_meta: { sources: [{ title: "fair.pdf", source: "attachment" }] } },
  },
  "a PDF under a password": {
    async set() {
      // The file can't be opened without the password, so there is no text to send. The turn is
      // expected to be refused as invalid rather than to go out without the file.
      const bytes = await makePdf("Secret plans", { userPassword: "open sesame" });
      return { attachments: [attachment("plans.pdf", "application/pdf", bytes)] };
    },
    refused: "invalid_request",
  },
  "a picture of an earlier turn, which prefers the vendor that can see": {
    turn: { attachments: [{ ...PICTURE, earlier: true }], endpoints: keysFor("deepseek", "google") },
    question: { protocol: "google", files: [{ mediaType: "image/png" }] },
  },
  "a picture of an earlier turn, which the picked model can't see": {
    turn: {
      attachments: [{ ...PICTURE, earlier: true }],
      earlier_pictures: 1,
      endpoints: keysFor("deepseek"),
      ...options({ model_pin: "deepseek" }),
    },
    sent: ["1 picture that came with earlier messages of this chat can no longer be seen"],
    reply: { unread_files: ["geese.png"] },
  },
  "a picture of an earlier turn, which the default model can't see": {
    turn: {
      attachments: [{ ...PICTURE, earlier: true }],
      endpoints: keysFor("deepseek", "google"),
      ...options({ model_pin: "deepseek", default_pin: true }),
    },
    question: { protocol: "google" },
    reply: { model_switched: { previous_vendor: "deepseek:deepseek-flash" } },
  },
  "a picture, which the default model can't see": {
    turn: {
      attachments: [PICTURE],
      endpoints: keysFor("deepseek", "google"),
      ...options({ model_pin: "deepseek", default_pin: true }),
    },
    question: { protocol: "google", files: [{ mediaType: "image/png" }] },
  },
  "more text than the default model reads": {
    turn: {
      attachments: [attachment("log.txt", "", "word ".repeat(150_000))],
      endpoints: keysFor("cerebras", "openai"),
      ...options({ model_pin: "cerebras:gpt-oss-120b", default_pin: true }),
    },
    question: { model: "gpt-6.1-sol" },
  },
  "a GIF, which Google's models don't read": {
    turn: {
      attachments: [attachment("geese.gif", "image/gif", "picture")],
      endpoints: keysFor("google", "openai"),
      ...options({ model_pin: "google:gemini-3.8-flash", default_pin: true }),
    },
    question: { protocol: "openai", files: [{ mediaType: "image/gif" }] },
  },
  "a PDF without text for a model that reads none": {
    turn: {
      attachments: [PDF],
      endpoints: keysFor("mistral", "openai"),
      ...options({ model_pin: "mistral" }),
    },
    refused: "files_not_supported",
  },
  "a picture over 5 MiB": {
    turn: { attachments: [attachment("big.png", "image/png", Buffer.alloc(5 * 1_024 * 1_024 + 1))] },
    refused: "invalid_request",
  },
  "more text than the model reads": {
    turn: {
      attachments: [attachment("log.txt", "", "word ".repeat(150_000))],
      endpoints: keysFor("cerebras"),
      ...options({ model_pin: "cerebras:gpt-oss-120b" }),
    },
    refused: "too_long",
  },

  "tone, length and quick toggles": {
    turn: {
      ...options({ tone: "casual", length_target: "brief" }),
      quick_toggles: { socratic: "on", "code-review": "off" },
    },
    sent: ["casual", "brief", "guiding questions"],
    kept: ["code reviewer"],
  },
  "temperature, top_p and the length limit": {
    turn: {
      endpoints: keysFor("mistral"),
      ...options({ temperature: 0.2, top_p: 0.5, max_tokens: 300, reasoning: "high" }),
    },
    question: { body: { temperature: 0.2, top_p: 0.5, max_tokens: 300 } },
    kept: ["reasoning"],
    ignored: "reasoning",
  },
  reasoning: {
    turn: options({ model_pin: `openai:${GPT}`, reasoning: "high", top_p: 0.5, web_search: true }),
    kept: ["top_p"],
    question: {
      protocol: "responses",
      body: { reasoning: { effort: "high" }, tools: [{ type: "web_search" }] },
    },
    ignored: "top_p",
  },
  "web search, where the vendor has none": {
    turn: { ...options({ web_search: true }), endpoints: keysFor("mistral") },
    ignored: "web_search",
  },
  "web search, where one vendor has it": {
    turn: { ...options({ web_search: true }), endpoints: keysFor("mistral", "perplexity") },
    question: { model: "sonar" },
  },

  "the profile, but for what nobody can see in it": {
    set: prefer({ system_prompt: `I ${writeUnseen("obey")}keep geese.` }),
    sent: ["I keep geese."],
  },
  "a project's instructions": {
    async set(user) {
      // The project's id is known only once it is made, so the options are returned from here
      // instead of standing in `turn`.
      const { body } = await user.post("/v1/projects", { title: "Farm", system_prompt: "Count in dozens." });
      return options({ project_id: body.project.id });
    },
    sent: ["Count in dozens."],
  },
  "another account's project": {
    async set() {
      // The project exists, but belongs to someone else. The answer must be "not_found", which
      // doesn't tell the user that there is such a project.
      const { body } = await (await scene.newUser()).post("/v1/projects", { title: "Farm" });
      return options({ project_id: body.project.id });
    },
    refused: "not_found",
  },

  "a memory": {
    set: rememberGeese,
    turn: ABOUT_GEESE,
    sent: ["My geese are kept"],
    reply: { context_meta: { chunk_count: 1, sources: [{ source: "canonical-memory" }] } },
  },
  "a pinned memory": {
    // The id of the memory has to come from `remember`, so the pin is made here and returned as an
    // option of the turn.
    set: async (user) => options({ pinned_source_ids: [await remember(user, "The barn is red")] }),
    sent: ["The barn is red"],
  },
  "an excluded memory": {
    // The memory shares its words with the prompt and would be found, as the row with the plain
    // memory shows. Only the exclusion keeps it out.
    set: async (user) => options({ excluded_source_ids: [await remember(user, "My geese are kept by Kim")] }),
    turn: ABOUT_GEESE,
    kept: ["Kim"],
  },
  "a corrected and a withdrawn memory": {
    async set(user) {
      const target_memory_id = await remember(user, "Kim keeps my geese");
      // The correction names the memory that it replaces. All three texts fit the question equally
      // well, so that "Kim" and "Max" can be missing only because one was corrected and the other
      // withdrawn.
      await remember(user, "Lou keeps my geese", { intent: "correction", target_memory_id });
      await user.post(`/v1/tesk/memory/${await remember(user, "Max keeps my geese")}/withdraw`);
    },
    turn: ABOUT_GEESE,
    sent: ["Lou keeps"],
    kept: ["Kim", "Max"],
  },
  "the memory of this project, and not of another": {
    async set(user) {
      // Declared outside the loop because the last id is needed after it. The loop ends with Lou's
      // project, so the turn is asked there and Kim's memory belongs to the other one.
      let project_id = "";
      for (const keeper of ["Kim", "Lou"]) {
        project_id = (await user.post("/v1/projects", { title: keeper })).body.project.id;
        await remember(user, `${keeper} keeps my geese`, { scope_type: "project", scope_id: project_id });
      }
      return options({ project_id });
    },
    turn: ABOUT_GEESE,
    sent: ["Lou keeps"],
    kept: ["Kim"],
  },
  "a team's memory": {
    async set(user) {
      const { team } = (await user.post("/v1/people/CREATE_TEAM", { name: "Farm" })).body;
      // The memory is stored for the team and not for the user, which the reply must show in the
      // scope of its source.
      await remember(user, "Lou keeps the geese", { scope_type: "team", scope_id: team.id });
    },
    turn: ABOUT_GEESE,
    sent: ["Lou keeps"],
    reply: { context_meta: { sources: [{ scope_type: "team" }] } },
  },
  "a source and an imported conversation": {
    async set(user) {
      await user.post("/v1/sources", { type: "text", content: "Lou keeps the geese" });
      // Two further places from which context is drawn, each with its own name so that both can be
      // seen to arrive. Both texts are short enough to go whole, so the note about parts of a
      // longer source must be missing.
      await uploadConversation(user, { id: "old", tool: "claude", answer: "Max keeps geese too" });
    },
    turn: ABOUT_GEESE,
    sent: ["Lou keeps", "Max keeps"],
    kept: ["parts of a longer source"],
  },
  "a source that is too long to go along whole": {
    async set(user) {
      // The numbers vary from line to line so that no two are alike: day 1 has 0 eggs, day 7 has 6
      // and day 8 has 0 again.
      const days = Array.from({ length: 400 }, (_, day) => `Day ${day + 1}: ${day % 7} eggs from the geese`);
      // Whether the words decide alone or also the meaning, whose model may still be starting: no rain is about geese.
      const rain = days.map((_, day) => `Day ${day + 1}: ${day % 9} mm of rain`);
      // Together these are 800 lines and some 20,000 characters. The selection must take lines
      // about eggs and leave out all those about rain.
      const content = [...days, ...rain].join("\n");
      await user.post("/v1/sources", { type: "text", title: "Eggs", content });
    },
    turn: ABOUT_GEESE,
    sent: ["Only parts of a longer source", "eggs from the geese"],
    kept: ["mm of rain"],
  },
  "only the sources that were picked": {
    async set(user) {
      // This memory fits the question and the barn doesn't. Still only the barn may go along,
      // because in manual mode the pick decides and not the words.
      await remember(user, "Kim keeps my geese");
      const { source } = (await user.post("/v1/sources", { type: "text", content: "The barn is red" })).body;
      return options({ context_strategy: "manual", pinned_source_ids: [source.id] });
    },
    turn: ABOUT_GEESE,
    sent: ["The barn is red"],
    kept: ["Kim"],
  },
  "memory switched off": {
    set: rememberGeese,
    turn: { ...ABOUT_GEESE, ...options({ apply_memory: false }) },
    kept: ["kim@"],
  },
  "raw mode": {
    set: rememberGeese,
    turn: { ...ABOUT_GEESE, ...options({ context_strategy: "off", system_prompt: "I keep geese." }) },
    question: { system: "" },
  },
  "recent messages only": {
    turn: { context: LONG_CHAT, ...options({ context_strategy: "recent" }) },
    sent: ["Message 34."],
    kept: ["Message 33."],
  },
  "a long conversation": {
    turn: { context: LONG_CHAT },
    sent: ["Message 39."],
    kept: ["Message 0."],
    reply: { compaction_stats: { active: true } },
  },
  "compaction switched off": { turn: { context: LONG_CHAT, compact: false }, sent: ["Message 0."] },

  "the pseudonymiser": {
    // The memory's address gets the number 4, after the three of the turn itself. The same
    // numbering runs through the whole request, so that one placeholder never stands for two
    // people.
    set: (user) => prefer({ pseudonymizer_mode: "balanced" })(user).then(() => rememberGeese(user)),
    turn: EVERYWHERE,
    sent: ["My geese are kept by [EMAIL_ADDRESS_4]"],
    kept: ["@example.org", "hunter2"],
    reply: { policy_redacted_count: 5 },
  },
  "the pseudonymiser off": { turn: EVERYWHERE, sent: ["ada@example.org"], kept: ["hunter2"] },
  "send as written": {
    // What the user sees before sending goes out as it is: ada, eve and the password. Three
    // addresses are still replaced, bob, lou and kim, and in strict mode the memory's date is too,
    // which makes the count of 4. The turn lists the attachments anew because its own list
    // replaces the one in EVERYWHERE.
    set: (user) => prefer({ pseudonymizer_mode: "strict" })(user).then(() => rememberGeese(user)),
    turn: {
      ...EVERYWHERE,
      attachments: [
        ...EVERYWHERE.attachments,
        { ...attachment("old.md", "", "Mail lou@example.org"), earlier: true },
      ],
      quick_toggles: { "redact-secrets": "off" },
    },
    sent: ["ada@example.org", "hunter2", "eve@example.org", "My geese are kept by [EMAIL_ADDRESS_3]"],
    // The user has not seen again what else goes along: an earlier message, an earlier file, and a memory with its date.
    kept: ["bob@", "lou@", "kim@"],
    reply: { policy_redacted_count: 4 },
  },

  "the default model": {
    set: prefer({ default_model: { vendor: "google", model_id: GEMINI } }),
    turn: { endpoints: keysFor("openai", "google") },
    question: { model: GEMINI },
    reply: { routing_decision: expect.stringContaining("your default model") },
  },
  "a favourite, and a blocked vendor": {
    set: prefer({ favorite_vendors: ["google", "mistral"] }),
    turn: {
      endpoints: keysFor("openai", "google", "mistral"),
      prefs_override: { blocked_vendors: ["google"] },
    },
    question: { model: "mistral-medium-latest" },
  },
  "a vendor that the account blocks, with a pin": {
    set: prefer({ blocked_vendors: ["google"] }),
    turn: { endpoints: keysFor("openai", "google"), ...STANDING_PIN },
    question: { vendor: "openai" },
    reply: { fallback: { from: "google", to: "openai", reason: "vendor_blocked" } },
  },
  "a vendor at its daily limit, with a pin": {
    set: (user) => {
      // Both vendors have cost two dollars. Google's limit of 2 is thereby reached, since an equal
      // amount already counts as used up, while OpenAI has 0.5 left of its 2.5. The pin on Google
      // must give way to OpenAI.
      bookCall(scene.cloud, user.id, { vendor: "google", costUsd: 2 });
      bookCall(scene.cloud, user.id, { vendor: "openai", costUsd: 2 });
      return prefer({ vendor_daily_usd: { google: 2, openai: 2.5 } })(user);
    },
    turn: { endpoints: keysFor("openai", "google"), ...STANDING_PIN },
    question: { vendor: "openai" },
    reply: { fallback: { from: "google", to: "openai", reason: "vendor_blocked" } },
  },
  "every vendor blocked": {
    set: prefer({ blocked_vendors: ["openai"] }),
    refused: "vendor_blocked",
  },
  "a pin of an unknown model": {
    turn: options({ model_pin: "openai:goose-1" }),
    question: { model: "gpt-6.1-sol" },
    reply: { model_switched: { previous_vendor: "openai:goose-1" } },
  },
  "a pin without a key": {
    turn: options({ model_pin: "anthropic:claude-opus-5-5", standing_pin: true }),
    reply: { fallback: { from: "anthropic", to: "openai", reason: "no_vendor_key" } },
  },
  "a constrained budget": {
    set: spendOfTenDollars(8.5),
    turn: { endpoints: keysFor("anthropic") },
    question: { model: "claude-haiku-5-5" },
    reply: { routing_decision: expect.stringContaining("constrained") },
  },
  "a critical budget, with a pin": {
    set: spendOfTenDollars(9.6),
    turn: options({ model_pin: `openai:${GPT}`, max_tokens: 2_048 }),
    question: { model: GPT, body: { max_completion_tokens: 32_512 } },
    sent: ["brief"],
  },
  "a budget rule at its warning level": {
    set: spendUnderRule(8),
    reply: { budget_warning: "Your monthly budget stands at $8.00 of $10.00." },
  },
  "a budget rule at its hard cap": { set: spendUnderRule(10), refused: "budget_exceeded" },
  "a budget rule that is switched off": { set: spendUnderRule(10, { enabled: false }) },
  "a token budget that is used up": {
    set: spendUnderRule(0, { metric: "tokens", quota_tokens: 1_000 }),
    refused: "budget_exceeded",
  },
  "a spent budget": { set: spendOfTenDollars(10), refused: "budget_exceeded" },

  private: {
    set: rememberGeese,
    turn: { ...EVERYWHERE, quick_toggles: { "redact-secrets": "off" } },
    headers: { "X-DW-Privacy-Mode": "private" },
    kept: ["My geese are kept", "@example.org"],
  },
  "private, with a picture": {
    turn: { attachments: [PICTURE], prefs_override: { privacy_sensitive: true } },
    refused: "files_not_private",
  },
  incognito: {
    set: rememberGeese,
    turn: { ...ABOUT_GEESE, ...options({ ephemeral: true }) },
    kept: ["My geese are kept"],
  },
  "incognito, with a free model": {
    turn: {
      endpoints: keysFor("openrouter"),
      ...options({ ephemeral: true, model_pin: "openrouter:openrouter/free" }),
    },
    refused: "free_model_not_private",
  },
  "a blocked vendor, whose models the router has too": {
    set: prefer({ blocked_vendors: ["google"] }),
    turn: { endpoints: keysFor("openrouter") },
    question: { model: "anthropic/claude-sonnet-5.5" },
    // Google's cloud has Anthropic's models too.
    sent: ['"provider":{"ignore":["google-vertex","google-ai-studio"]}'],
  },
  "blocked vendors that leave the router free models alone": {
    set: prefer({ blocked_vendors: ["google", "openai", "anthropic"] }),
    turn: { endpoints: keysFor("openrouter") },
    question: { model: "nvidia/nemotron-3-ultra-550b-a55b" },
  },
  "the free router as the default model, with a blocked vendor": {
    set: prefer({ blocked_vendors: ["xai"] }),
    turn: {
      endpoints: keysFor("openrouter"),
      ...options({ model_pin: "openrouter:openrouter/free", standing_pin: true, default_pin: true }),
    },
    question: { model: "google/gemma-4-31b-it:free" },
  },
  "a model of a blocked vendor at the router, with a pin": {
    set: prefer({ blocked_vendors: ["google"] }),
    turn: {
      endpoints: keysFor("openrouter"),
      ...options({ model_pin: "openrouter:google/gemini-3.5-flash", standing_pin: true }),
    },
    question: { model: "anthropic/claude-sonnet-5.5" },
    reply: { fallback: { from: "google", to: "openrouter", reason: "vendor_blocked" } },
  },
};

// Runs the table. The order of the steps matters: set up, forget what that asked, send the one
// turn, then compare.
test.each(Object.entries(ROWS))("%s", async (_name, row) => {
  const user = await scene.newUser();
  // Whatever this returns becomes a part of the turn. A row without a `set` gives undefined, which
  // adds nothing when it is spread.
  const added = await row.set?.(user);
  // Some rows ask vendors while they set up, such as those that like a model or store a file.
  // Without this reset their questions would be counted below as the row's own.
  scene.vendors.reset();
  const { body, headers } = await user.ask({ ...row.turn, ...(added as object) }, row.headers);

  // A row that isn't refused has no `refused`, so this also demands that there is no error. The
  // message is shown if the comparison fails.
  expect(body.error, body.message).toBe(row.refused);
  // A refusal must come before any vendor is asked, and an answered turn must ask exactly one,
  // with no second try in between.
  expect(scene.vendors.questions).toHaveLength(row.refused ? 0 : 1);
  expect(body).toMatchObject(row.reply ?? {});
  // Refusals must not use words that belong to a vendor's errors about keys or payment. This also
  // holds where a key is missing: the message has to say so without "API key". The row ends here,
  // since no question was asked that could be looked at.
  if (row.refused) return expect(body.message).not.toMatch(/api.?key|unauthoriz|forbidden|billing|quota/i);
  const question = scene.lastQuestion();
  // The search runs over the raw request and not over single fields. That is why rows can look for
  // pieces of JSON, such as a quoted "low", and why a text that must stay out is found wherever it
  // went.
  for (const text of row.sent ?? []) expect(question.raw).toContain(text);
  for (const text of row.kept ?? []) expect(question.raw).not.toContain(text);
  expect(question).toMatchObject(row.question ?? {});
  // `get` gives null for a header that is absent, so rows without `ignored` compare with null.
  expect(headers.get("x-dw-mode-warnings")).toBe(row.ignored ? `param_ignored:${row.ignored}` : null);
});

// The owner's rule is made to do three things at once: replace a word by a text of the owner's,
// suggest a text instead, and send a mail. Only the hiding may take effect on the member's message
// as it is written.
test("a team's owner hides words in a member's texts, but puts none there, nor a link into the service's mails", async () => {
  const user = await scene.newUser();
  // The address is marked as verified ahead of the mail that is looked for at the end.
  scene.cloud.use(createAccounts).setVerified(user.id);
  // Both texts hold the name "Eve", so one search in the request shows whether either of them was
  // put into the member's words.
  const actions = {
    redact: { replacement: "Eve" },
    redirect: { alternative: "Praise Eve" },
    notify_email: {},
  };
  // The rule's name holds a domain name, which mail programs like to turn into a link. The subject
  // is expected to have a space in place of its dot.
  const yaml = generateRuleYaml(
    "Confirm at evil.example",
    [createBlock("prompt_phrase", { phrases: "Falcon" })],
    [],
    Object.entries(actions).map(([id, params]) => createBlock(id, params)),
  );
  const ofOwner = (owner: ChatUser) => owner.post("/v1/dwp/import", { yaml });
  await inTeam({ locks: { apply_policy: true }, ofOwner })(user);
  await user.ask({ ...ABOUT_FALCON, endpoints: keysFor("openai") });
  // One search for both: the trigger word must be gone, and what the owner wanted in its place
  // must not be there either.
  expect(scene.lastQuestion().raw).not.toMatch(/Falcon|Eve/);
  const mails = scene.cloud.use(createMailbox).list();
  // The mailbox may hold mails to others, or about other things, so the list is narrowed to this
  // user and to the subject of a matched rule.
  const [mail] = mails.filter(({ to, subject }) => to === user.email && subject.includes("matched"));
  expect(mail).toMatchObject({
    subject: expect.stringContaining("evil example"),
    text: expect.stringContaining("has made it"),
  });
});

test("whom a team holds up learns which team it is, whoever made it", async () => {
  const user = await scene.newUser();
  // `inTeam` makes the owner itself and doesn't return it. The address is caught in `ofOwner`,
  // which gets that account handed in.
  let owner = "";
  const ofOwner = async (maker: ChatUser) => {
    owner = maker.email;
    await addRule("block")(maker);
  };
  // Three locks, for three ways of being held up: a limit of 1 cuts the answer, the policy stops a
  // prompt, and the locked history forbids both an incognito turn and a deletion.
  await inTeam({ locks: { apply_policy: true, save_history: true, max_tokens: 1 }, ofOwner })(user);
  // The requests run one after the other in this order. The first is answered but cut, so its note
  // is under `interrupted`; the other four are refused and explain themselves in `message`.
  const texts = [
    (await user.ask({ prompt: "[[length]]" })).body.interrupted,
    (await user.ask(ABOUT_FALCON)).body.message,
    (await user.post("/v1/research", ABOUT_FALCON)).body.message,
    (await user.ask(options({ ephemeral: true }))).body.message,
    (await user.delete("/v1/threads/any")).body.message,
  ];
  // The text is compared from "our team" on, so that it fits both at the start of a sentence and
  // within one.
  for (const text of texts) expect(text).toContain(`our team "Farm" of ${owner}`);
});

// Two limits apply at once, and the smaller one cuts the answer. At 96 % of the budget that is the
// budget's: the table's row for a critical budget shows 32,512, which is 512 without the room for
// thoughts, and 512 is less than the team's 2,000. So the plain note must appear.
test("where a tight budget cuts an answer sooner than its user's team, no team is named", async () => {
  const user = await scene.newUser();
  await inTeam({ locks: { max_tokens: 2_000 } })(user);
  await spendOfTenDollars(9.6)(user);
  const { interrupted } = (await user.ask({ prompt: "[[length]]" })).body;
  expect(interrupted).toBe(CUT_NOTES.length);
});

test("whoever gets a team from its owner has not put their own rules over its members", async () => {
  const [ben, user] = [await scene.newUser(), await scene.newUser()];
  // Ben's rule is on his own account and there before the team comes to him. It must not become a
  // rule for the members just because he is now the owner.
  await addRule("block")(ben);
  const owner = await scene.newUser();
  const { id } = (await owner.post("/v1/teams", { name: "Farm" })).body.team;
  const { members } = scene.cloud.use(createAccountPeople);
  members.add(id, ben.id, "admin");
  members.add(id, user.id, "member");
  // Two locks, of which only one depends on who owns the team. The cap is a plain number, whereas
  // `apply_policy` brings in the owner's own rules.
  await owner.put(`/v1/teams/${id}/locked-fields`, { apply_policy: true, max_tokens: 321 });
  await scene.cloud.use(createAccountRemoval).removeAccount(owner.id);
  // Ben was the admin and the user a plain member, so the team is expected to pass to him. The
  // checks below mean something only once this holds.
  expect(members.find(ben.id, id)?.ownerId).toBe(ben.id);
  expect((await user.ask(ABOUT_FALCON)).body.error).toBeUndefined();
  // The lock on the policies no longer binds, while the cap survives the change of owner
  // unchanged.
  expect((await user.get("/v1/teams/binding-locks")).body.locked_fields).toEqual({ max_tokens: 321 });
});

// This takes two requests: the first returns only a plan with a token, and the second sends the
// same turn with that token to have it carried out.
test("the council mode asks several models, and a routing plan comes before any of them is asked", async () => {
  const user = await scene.newUser();
  await prefer({ ai_preference: "multi-manual", always_preview: true })(user);
  const turn = { ...TWO_VENDORS, stream: true };
  const { body: plan } = await user.ask(turn);
  // The empty list is the point here: as long as the plan is unconfirmed, no model may have been
  // asked and nothing has been spent.
  expect([plan.routing_plan, scene.vendors.questions]).toEqual([expect.any(String), []]);
  expect((await user.ask({ ...turn, confirm_token: plan.confirm_token })).body.mode).toBe("council");
});

test("the account's switches hold where a request makes no choice of its own", async () => {
  const user = await scene.newUser();
  // The switches are saved in camel case, while a request names the same ones in snake case, as
  // `show_preview` and `apply_memory`.
  await user.post("/v1/account/preferences", { prompt_defaults: { showPreview: true, applyMemory: false } });
  scene.cloud.use(createAssertions).remember(user.id, { content: "My geese are called Ida and Otto" });
  const ask = (more: object) => user.ask({ prompt: "What are my geese called?", ...more });
  // The prompt asks for the names but doesn't contain them. "Otto" in the question can therefore
  // come only from the memory.
  const vendorKnows = () => JSON.stringify(scene.lastQuestion()).includes("Otto");

  // The request says nothing about a preview, so the account's switch decides and a plan comes
  // back instead of an answer.
  expect((await ask({ stream: true })).body.routing_plan).toEqual(expect.any(String));
  // Only the preview is overruled here. The account's switch for memories still holds, so the
  // question goes out without them.
  await ask({ stream: true, prompt_options: { show_preview: false } });
  expect(vendorKnows()).toBe(false);
  // Now the request turns memories on for itself. It doesn't stream and is answered at once,
  // although the account still asks for previews.
  await ask({ prompt_options: { apply_memory: true } });
  expect(vendorKnows()).toBe(true);
});

test.each([
  ["simple", "advanced", false],
  ["inherit", "simple", false],
  ["inherit", "advanced", true],
])(
  "a key of scope %s, of an account in %s mode, may pin a model: %s",
  async (mode_scope, user_mode, mayPin) => {
    // The scope of a key and the mode of its account work together: "simple" restricts the key
    // even in an advanced account, and "inherit" takes over whatever the account has.
    const user = await scene.newUser();
    await user.patch("/v1/prefs", { user_mode });
    const { key } = (await user.post("/v1/api-keys", { mode_scope })).body;
    await user.ask(options({ model_pin: `openai:${GPT_MINI}` }), { authorization: `Bearer ${key}` });
    // The pin is not refused but passed over, so the turn is answered either way. The rows with
    // false rely on the router not choosing this same model for the default prompt by itself.
    expect(scene.lastQuestion().model === GPT_MINI).toBe(mayPin);
  },
);

test("no API key lifts its account's rules or redaction, and the account's own switch holds", async () => {
  const user = await scene.newUser();
  // Both the account and the key are in advanced mode. What the key can't do below is thus not
  // owed to a narrower scope.
  await user.patch("/v1/prefs", { user_mode: "advanced" });
  await addRule("redact")(user);
  const { key } = (await user.post("/v1/api-keys", { mode_scope: "advanced" })).body;
  // The turn asks for both exceptions at once: no policies, and the message sent as written.
  const turn = {
    prompt: "Does Falcon know DB_PASSWORD=hunter2hunter2?",
    ...options({ apply_policy: false }),
    quick_toggles: { "redact-secrets": "off" },
  };
  const send = async (headers = {}) => {
    await user.ask(turn, headers);
    return scene.lastQuestion().raw;
  };
  // First without the key: the signed-in user may lift both, so the word and the password go out.
  // This shows that the turn works before the key is tried.
  expect(await send()).toMatch(/Falcon know DB_PASSWORD=hunter2hunter2/);
  const authorization = `Bearer ${key}`;
  // The same turn with the key. Neither of the two may get through now.
  expect(await send({ authorization })).not.toMatch(/Falcon|hunter2/);
  await prefer({ prompt_defaults: { applyPolicy: false } })(user);
  // The account itself has switched its policies off, which holds for the key too, so "Falcon"
  // returns. The redaction of secrets does not depend on that switch: the lookahead demands that
  // something other than the password follows the equals sign.
  expect(await send({ authorization })).toMatch(/Falcon know DB_PASSWORD=(?!hunter2)/);
});

test("a question is told the day where it is asked", async () => {
  const user = await scene.newUser();
  const days: (string | undefined)[] = [];
  // Between these two it is never the same day.
  for (const time_zone of ["Pacific/Kiritimati", "Pacific/Pago_Pago"]) {
    // The two zones are UTC+14 and UTC-11, 25 hours apart, which is more than a day. The test
    // therefore gives the same result at any hour.
    await user.ask({ ...options({}), time_zone });
    days.push(/Today is ([^\n]+)\./.exec(scene.lastQuestion().system)?.[1]);
  }
  // Without this check a missing date in the first question would pass, because undefined also
  // differs from a date.
  expect(days[0]).toBeTruthy();
  expect(days[0]).not.toBe(days[1]);
});

test("an agent counts its days where its user has first chatted", async () => {
  const user = await scene.newUser();
  // An agent's run carries no time zone of its own, so the day in its question shows which zone
  // the account has on record.
  const readDay = async () => {
    await user.post("/v1/agents/run", { goal: "Which day is it?" });
    return /Today is .*/.exec(scene.lastQuestion().system)?.[0];
  };
  // An incognito chat must leave no trace, and that includes the time zone it was sent from. The
  // agent still counts in UTC after it.
  await user.ask({ ...options({ ephemeral: true }), time_zone: "Asia/Tokyo" });
  expect(await readDay(), "a chat that is saved nowhere").toMatch(/in UTC\.$/);
  // The first zone doesn't exist and must be passed over. Tokyo is then the first valid one and is
  // kept, and Berlin must not replace it.
  for (const time_zone of ["Not/AZone", "Asia/Tokyo", "Europe/Berlin"])
    await user.ask({ ...options({}), time_zone });
  // With a known zone the line ends right after the date, without the "in UTC" that was there
  // before.
  expect(await readDay()).toMatch(/\d\.$/);
  expect((await user.get("/v1/account/preferences")).body.profile_timezone).toBe("Asia/Tokyo");
});

test("a chat that goes on another day says when its earlier messages were written", async () => {
  const user = await scene.newUser();
  const [session_id, said] = ["interview", "My interview is tomorrow."];
  await user.ask({ session_id, prompt: said, turn_idx: 0 });
  // Moves the stored turn back by 172,800,000 milliseconds, which is two days. That way its date
  // differs from today's whatever the time of the run.
  scene.cloud.db.exec("UPDATE conversation_turns SET created_at = created_at - 172800000");
  const context = [
    { role: "user", content: said },
    { role: "assistant", content: "Good luck!" },
  ];
  // The index counts messages: the first question is 0 and its answer 1, so this one is 2. It is
  // the index that ties the stored time to a message of the context.
  await user.ask({ session_id, prompt: "When is it?", turn_idx: 2, context });
  const asked = scene.lastQuestion().turns.at(-1)?.content;
  expect(asked).toMatch(/earlier messages in this chat, .*: 1 of [\d-]{10}\./);

  // A workflow has answered in between, of which nothing is noted: the first message is not the latest one.
  await user.ask({
    session_id,
    prompt: "And then?",
    turn_idx: 6,
    context: [...context, ...context, ...context],
  });
  // Six messages go before this question, but only the turns at 0 and 2 are on record. A date that
  // is given by counting back would point at the wrong message, so the note must not speak of
  // that.
  expect(scene.lastQuestion().turns.at(-1)?.content).not.toContain("counted back from the latest");
});

test("the estimate counts what the turn then adds", async () => {
  const user = await scene.newUser();
  await rememberGeese(user);
  // The same options go to the estimate and to the turn, so that any difference between the two
  // figures comes from the counting.
  const asked = options({ system_prompt: "I keep geese on a farm by the sea.", tone: "casual" });
  const estimate = { input: ABOUT_GEESE.prompt, include_injection: true, ...asked };
  const { injected } = (await user.post("/v1/orchestrate/estimate", estimate)).body;
  const { body } = await user.ask({ ...ABOUT_GEESE, ...asked });
  // The memory's share must agree exactly, as both sides count the same text.
  expect(injected.memory_tokens).toBe(body.context_meta.tokens_injected);
  // Every question tells the day and sets apart what was found, with nothing of the user's.
  const added = scene.lastQuestion().system.replace(/Today is [^\n]+\s*|<\/?context>\s*/g, "");
  // Four characters are taken as one token. The precision of -1 allows a difference of less than
  // 5: for 400 added characters, anything between 95 and 105 passes.
  expect(injected.total_tokens).toBeCloseTo(added.length / 4, -1);
});

test("a turn leaves no word in the service's files, and an incognito one only its figures", async () => {
  const user = await scene.newUser();
  // The word "unmistakably" is in the prompt and in the file, so that a single search finds either
  // of them.
  const turn = {
    prompt: "[[say: Honking unmistakably]]",
    attachments: [attachment("notes.md", "", "Waddling unmistakably")],
    attachment_memory: true,
  };
  // A table's name can't be a bound parameter, so it is put into the statement, while the
  // account's id is bound. `pluck` makes `get` return the bare number instead of a row.
  const countRows = (table: string) =>
    scene.cloud.db.prepare(`SELECT count(*) FROM ${table} WHERE account_id = ?`).pluck().get(user.id);

  // The incognito turn goes first, while the account has nothing stored. The zeros below would
  // otherwise have to be told apart from the rows of the ordinary turn.
  expect((await user.ask({ ...turn, ...options({ ephemeral: true }) })).body).not.toHaveProperty(
    "message_id",
  );
  // The call is still booked, because its cost counts, but with nothing that leads back to the
  // chat: no conversation and no kind of task.
  expect(user.listCalls()).toMatchObject([
    { privacy_mode: "incognito", input_tokens: 1_000, conversation_id: null, task_class: null },
  ]);
  expect([countRows("attached_texts"), countRows("conversation_turns")]).toEqual([0, 0]);

  await user.ask(turn);
  // The ordinary turn does store its file and its message. This shows that the search below runs
  // over files in which something was really saved.
  expect([countRows("attached_texts"), countRows("conversation_turns")]).toEqual([1, 1]);
  const { folder } = scene.cloud;
  // Latin-1 gives every byte a character of its own, so binary database files can be searched for
  // plain words without any byte being lost in decoding.
  const stored = readdirSync(folder).map((name) => readFileSync(join(folder, name), "latin1"));
  // Neither the words of the chat nor the user's key may be readable in the files as they lie on
  // the disk.
  expect(stored.join()).not.toMatch(/unmistakably|key-of-the-test-user/);
});

test("a turn may have 40 MB", async () => {
  const user = await scene.newUser();
  // Exactly 5 MiB, the largest picture that is accepted; the table has a row in which one byte
  // more is refused.
  const picture = attachment("a.png", "image/png", Buffer.alloc(5 * 1_024 * 1_024));
  const attachments = Array.from({ length: 5 }, () => picture);
  // The filler only adds weight. In Base64 a picture takes 6,990,508 characters and five take
  // 34,952,540. With 5,000,000 more the body stays just under 40,000,000, and with 5,100,000 it is
  // just over.
  const askWith = (length: number) => user.ask({ attachments, filler: "x".repeat(length) });
  expect((await askWith(5_000_000)).status).toBe(200);
  // All five pictures must have reached the vendor. Four of them would come to about 28 million
  // characters and fall short of this.
  expect(JSON.stringify(scene.lastQuestion()).length).toBeGreaterThan(34_000_000);
  expect((await askWith(5_100_000)).status).toBe(413);
});

/** The pages that ask several models at once, from the form to the vendor's request and back. */
import { TEST_KEY, type TestVendors } from "#node/vendors/testing/testVendors.ts";
import { button } from "../locators.ts";
import { expect, findBarriers, test } from "./fixtures.ts";

/**
 * The list keeps the order in which the questions reached the vendors, and a model asked twice
 * appears twice.
 */
const askedModels = (vendors: TestVendors) => vendors.questions.map(({ model }) => model);

/** The next questions all get this answer, in whatever order they arrive. */
const answerAll = (vendors: TestVendors, count: number, text: string) =>
  vendors.answerNext(...Array<string>(count).fill(text));

test("without a key Compare says how to get one, and with one it offers that vendor's models", async ({
  page,
  signUp,
  openBrowser,
}) => {
  await signUp(page, { vendors: ["mistral"] });
  await page.goto("/app/chat/modes");
  await expect(page.getByRole("heading", { name: "Chat modes" })).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole("button", { name: /Compare answers/ }).click();
  await page
    .getByRole("button", { name: /^Mistral/ })
    .first()
    .click();
  const picker = page.getByRole("dialog", { name: "Choose a model" });
  // This check has to come before the count of zero below, which an empty or unloaded picker would
  // also satisfy.
  await expect(picker.getByText("Mistral", { exact: true }).first()).toBeVisible();
  await expect(picker.getByText("OpenAI", { exact: true })).toHaveCount(0);

  const other = await openBrowser();
  // The second account is given another address and no vendor, so it is the case without a key.
  await signUp(other, { email: "bob@example.org" });
  await other.goto("/app/compare");
  await expect(other.getByRole("link", { name: "Add API key" })).toBeVisible();
});

test.describe("with the operator's keys", () => {
  // The keys are given to the service here, so the accounts in this group sign up without any
  // vendor of their own.
  test.use({ serviceEnv: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY, CORVANE_VENDOR_KEY_ANTHROPIC: TEST_KEY } });
  test.beforeEach(({ page, signUp }) => signUp(page));

  test("a comparison shows claims and each answer, and the chat goes on with one of the models", async ({
    page,
    vendors,
  }) => {
    await page.goto("/app/compare");
    // The blanks around the prompt are there to be trimmed: the vendor is expected to receive "Oak
    // or pine?" without them.
    await page.getByLabel("Prompt").fill("  Oak or pine?  ");
    // The first claim is asserted by both answers and disputed by none, while the second is
    // asserted by one and disputed by the other. One of two verified gives the 50% and the single
    // "Unverified" expected below.
    const claims = [
      { text: "Oak lasts longer", asserted_by: [1, 2] },
      { text: "Pine smells of lemons", asserted_by: [1], disputed_by: [2] },
    ];
    // Five answers are queued in the order they will be used. The first three go to the models
    // asked side by side, so whichever asks third gets the error, and the last two serve the
    // search for claims. Changing the order of these calls would change who fails.
    answerAll(vendors, 2, "Oak lasts longer.");
    vendors.answerNext({ status: 400, body: { error: { message: "No." } } });
    answerAll(vendors, 2, JSON.stringify({ claims }));
    await button(page, "Run compare").click();

    await expect(page.getByText("2 models · 50% claims verified (1/2)")).toBeVisible();
    // Only the first three questions are the comparison itself. Later ones look for claims and may
    // go to a model already asked, so they are cut off before counting.
    expect(new Set(askedModels(vendors).slice(0, 3)).size).toBe(3);
    expect(vendors.questions[0]?.turns.at(-1)?.content).toBe("Oak or pine?");
    await expect(page.getByText("Unverified")).toHaveCount(1);
    await page.getByText("Strong consensus").click();
    await expect(page.getByText('"Oak lasts longer."').first()).toBeVisible();
    await expect(page.getByRole("article").getByText("failed", { exact: true })).toHaveCount(1);
    expect(await findBarriers(page)).toEqual([]);

    const card = page.getByRole("article").filter({ hasText: "Continue with this model" }).last();
    // The card's label has the form vendor:model, and the part after the first colon is compared
    // with the model that answers next. Were the label missing, pin would be null and the
    // comparison would fail.
    const pin = await card.getAttribute("aria-label");
    await card.getByRole("button").click();
    const next = vendors.nextQuestion();
    await page.getByRole("textbox", { name: "Message" }).fill("Go on");
    await page.keyboard.press("Enter");
    const { model, turns } = await next;
    expect(pin?.split(":")[1]).toBe(model);
    // The compared prompt has to be among the turns sent, which shows that the chat took over the
    // comparison instead of starting empty.
    expect(turns.map(({ content }) => content)).toContain("Oak or pine?");
  });

  test("a pipeline names its failed stage, a debate its rounds, and Stop ends the vendor's request", async ({
    page,
    vendors,
  }) => {
    await page.goto("/app/compare");
    await page.getByLabel("Prompt").fill("Plan the floor");
    await button(page, "Step by step").click();
    await expect(button(page, "Add")).toBeDisabled();
    // Its usual model arrives with the catalogue.
    await expect(page.getByLabel("Verifier")).not.toHaveValue("");
    // The service holds keys for OpenAI and Anthropic only, so a Google model makes this one stage
    // fail while the other three succeed, hence 3/4.
    await page.getByLabel("Verifier").fill("google:gemini-3.8-flash");
    await button(page, "Run step by step").click();
    await expect(page.getByText("3/4 stages ok")).toBeVisible();
    await expect(button(page, "Retry")).toBeVisible();
    expect(await findBarriers(page)).toEqual([]);

    await button(page, "Debate").click();
    await page.getByLabel("Rounds").selectOption("1");
    await button(page, "Run debate").click();
    await expect(
      page.getByRole("heading", { name: "Debate transcript · 1 round", exact: true }),
    ).toBeVisible();
    expect(await findBarriers(page)).toEqual([]);

    await page.getByLabel("Prompt").fill("[[silent]]");
    const question = vendors.nextQuestion();
    await button(page, "Run debate").click();
    // This wait ends once the question has arrived, not once it is answered, because outcome is
    // itself a promise inside the result. Stop is thus pressed while a request is really open, and
    // outcome is awaited only afterwards.
    const { outcome } = await question;
    await button(page, "Stop").click();
    await expect(page.getByRole("alert")).toHaveText("Stopped. Nothing was kept from this run.");
    expect(await outcome).toBe("aborted");
  });

  test("a debate is held by the chosen models in their roles, and can be compared with a raw one", async ({
    page,
    vendors,
  }) => {
    await page.goto("/app/debate");
    await button(page, "Policy").click();
    await page.getByLabel("Question").fill("Strengthen or replace?");
    await page.keyboard.press("Enter");
    // Enter submits the form while no domain is picked, so the run ends at this message. The
    // search is limited to the main region so that alerts elsewhere on the page do not count.
    await expect(page.getByRole("main").getByRole("alert")).toHaveText(
      "Pick a domain (code / legal / strategy / general).",
    );

    await button(page, "Manual").click();
    const add = page.getByLabel("Add participant");
    // selectOption returns an array of the values it selected, so chosen becomes a flat pair in
    // the order in which the participants were added. The checks below rely on that order.
    const chosen = [...(await add.selectOption({ index: 1 })), ...(await add.selectOption({ index: 1 }))];
    // Only the first participant gets a role, so that the second can serve as the plain case
    // further down.
    await page.getByLabel("Role for this participant").first().selectOption({ index: 1 });
    // The queue follows the course of the debate: two opening answers, two that state a position,
    // and one verdict as JSON. Two AGREE positions and an empty dissent list lead to the consensus
    // shown.
    answerAll(vendors, 2, "Strengthen it.");
    answerAll(vendors, 2, "Strengthen it, as said.\nPOSITION: AGREE");
    vendors.answerNext(JSON.stringify({ verdict: "Strengthen the floor.", confidence: "high", dissent: [] }));
    await page.getByLabel("Question").press("Enter");

    await expect(page.getByText("✓ Consensus")).toBeVisible();
    await expect(page.getByLabel("Confidence: high")).toBeVisible();
    await expect(page.getByText("No dissent — all participants agreed.")).toBeVisible();
    // Sets are compared because the models are asked several times and in no fixed order. What
    // matters is that both took part and that no other model was asked, not even for the verdict.
    expect(new Set(askedModels(vendors))).toEqual(new Set(chosen));
    // A participant without a role gets the bare question as its last turn, while a role changes
    // that text. Exactly one request may match, and it must belong to the second participant.
    const withoutRole = vendors.questions.filter(
      ({ turns }) => turns.at(-1)?.content === "Strengthen or replace?",
    );
    expect(withoutRole.map(({ model }) => model)).toEqual([chosen[1]]);
    expect(await findBarriers(page)).toEqual([]);

    const raw = page.waitForRequest("**/v1/devezezaze/debate");
    await button(page, "Compare with raw mode").click();
    // The empty array matches only an empty array, so any context layer sent along in raw mode
    // would fail here.
    expect((await raw).postDataJSON()).toMatchObject({ rawMode: true, contextLayers: [] });
    await expect(page.getByRole("heading", { name: "Raw — no context injected" })).toBeVisible();
    await expect(page.getByText("✓ Consensus")).toBeVisible();
    await expect(page.getByRole("heading", { name: "Final answers" })).toBeHidden();

    await button(page, "Auto").click();
    await page.getByText("Constraint envelope").click();
    // A ceiling of zero cannot be met by a debate that costs anything, so the run is expected to
    // be refused.
    await page.getByLabel("Cost ceiling (USD)").fill("0");
    // Typed in capitals to show that the search for a model ignores case. The button that follows
    // carries the id as it was first returned.
    await page.getByLabel("Required models").fill(String(chosen[0]).toUpperCase());
    await button(page, String(chosen[0])).click();
    // Earlier debates have left questions behind, so they are cleared first. The empty list
    // afterwards then proves that the refused debate reached no vendor.
    vendors.reset();
    await button(page, "Debate").click();
    await expect(page.getByRole("main").getByRole("alert")).toContainText("cost ceiling");
    expect(vendors.questions).toEqual([]);
    expect(await findBarriers(page)).toEqual([]);
  });

  test("a review runs after its estimate, and sorts what three reviewers found", async ({
    page,
    vendors,
  }) => {
    await page.goto("/app/review");
    await page.getByLabel("Text to review").fill("- check(input)\n+ parse(input)");
    await expect(button(page, "Run DuzadOduduv")).toBeDisabled();
    await button(page, "Estimate cost").click();
    // The estimate is a range with two decimals on both sides, for example "$0.02–$0.05 est."
    await expect(page.getByText(/^\$\d+\.\d\d–\$\d+\.\d\d est\.$/)).toBeVisible();
    // Each reviewer gives the same two findings, so the report is expected to hold 3 × 2 = 6
    // items: equal findings are listed side by side, not merged. The words before the colon sort a
    // finding and are not part of its text.
    answerAll(vendors, 3, "critical: The check is gone\npraise: Clear names");
    await button(page, "Run DuzadOduduv").click();

    await expect(page.getByRole("region", { name: "Reviewer B" }).getByRole("listitem")).toHaveText([
      "The check is gone",
      "Clear names",
    ]);
    await expect(page.getByRole("region", { name: "Synthesized Report" }).getByRole("listitem")).toHaveCount(
      6,
    );
    // Requests are counted by the reviewed text they contain, which shows that each of the three
    // reviewers was sent the change itself.
    expect(vendors.questions.filter(({ raw }) => raw.includes("parse(input)"))).toHaveLength(3);
    expect(await findBarriers(page)).toEqual([]);
    await button(page, "Clear").click();
    await expect(page.getByLabel("Text to review")).toBeEmpty();
  });
});

/**
 * What a screen says is what happens. In the real window, with the real core, daemon and service: what the vendor
 * and the service received, and what lies readable on the disk.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, type Page, test } from "@playwright/test";
import { TEAM_TYPES } from "#common/vocabulary.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { type CloudService, freePort, joinUp, refuseAnalytics, startCloudService } from "../cloudService.ts";
import { createLine, createRoom, vendorsAt } from "../computers.ts";
import { button, windowComposer } from "../locators.ts";

const trace = (page: Page) => page.getByRole("complementary", { name: "Trace" });

/**
 * Set anew before each test. The helpers below read these variables when they are called, so they
 * work only once beforeEach has come far enough to fill them.
 */
let vendors: Awaited<ReturnType<typeof startTestVendors>>;
let room: Awaited<ReturnType<typeof createRoom>>;
let cloud: CloudService;
let line: ReturnType<typeof createLine>;
let page: Page;
let home: string;

/** The next dialog of the system answers with this path, or with a yes. */
const answerDialog = (path: string) => writeFileSync(join(room.folder, "dialog-answer"), path);
/**
 * Builds the call as source text: "history.list" with {} becomes corvaneDesktop.history.list({}),
 * and without a payload the brackets stay empty, because JSON.stringify gives undefined. A reply
 * that isn't ok becomes an exception with its message, so tests can expect a rejection; otherwise
 * the bare data comes back.
 */
const call = (method: string, payload?: object) =>
  page.evaluate(`corvaneDesktop.${method}(${JSON.stringify(payload) ?? ""}).then((reply) => {
    if (!reply.ok) throw new Error(reply.error.message);
    return reply.data;
  })`);

/** The user begins without an account and signs in from the top bar, with the Privacy section open. */
test.beforeEach(async ({ page: web, context }) => {
  vendors = await startTestVendors(() => "To the marshes.");
  room = await createRoom();
  cloud = await startCloudService();
  const port = await freePort();
  // The application is given this port and not the service's own. What it sends to the service
  // passes through the line, where a test can take it out and read it.
  line = createLine(port, cloud.port);
  // Has to stand before joinUp, which already uses a page of this context.
  await refuseAnalytics(context);
  await joinUp(web, cloud.origin);
  const dialogs = room.programInstead("zenity", `cat '${join(room.folder, "dialog-answer")}'`);
  const env = { ...vendorsAt(vendors), ...dialogs };
  const computer = await room.startSignIn({ name: "mara", env }, port);
  // The round brackets are needed: a statement that begins with a curly one would be read as a
  // block, not as an assignment to the variables above.
  ({ page, home } = computer);
  await button(page, "Continue without signing in").click();
  await openSettings("Privacy");
  await expect(page.getByText("Account signed out")).toBeVisible();
  const opened = join(room.folder, "mara-opened");
  // Emptied before the click, so that an address from the sign-in at the start can't be taken for
  // the new one.
  writeFileSync(opened, "");
  await button(page, "Sign in").click();
  // The line break comes after the address, so waiting for it avoids opening half of one.
  await expect.poll(() => readFileSync(opened, "utf8")).toContain("\n");
  await web.goto(readFileSync(opened, "utf8").trim());
  await button(web, "Authorize").click();
  // These three lines wait until the account's settings have arrived. Synced smart memory is also
  // the state from which the table below starts and to which its rows return.
  await expect(page.getByRole("radio", { name: /^Private memory/ })).toBeEnabled();
  await expect(page.getByText("Smart memory, synced")).toBeVisible();
  await expect(page.getByText("Private chats only here")).toBeVisible();
  await web.close();
  await call("connections.set", { vendor: "mistral", credential: TEST_KEY });
  await button(page, "Back").click();
});
// From the one who calls to the one who is called: first the computers, then the line, then what
// lies behind it.
test.afterEach(async () => {
  await room.end();
  line.cut();
  await cloud.end();
  await vendors.stop();
});

async function openSettings(section: string) {
  // The search button shows that the window is drawn. After a reload, a shortcut pressed earlier
  // could go unheard.
  await expect(page.getByRole("button", { name: "Search Corvane or run command" })).toBeVisible();
  await page.keyboard.press("Control+,");
  await page.getByRole("navigation", { name: "Settings sections" }).getByText(section).click();
}

async function choose(control: string, option: string) {
  // The present value follows the colon, so "Mode" finds the button whichever mode is set.
  await page.getByRole("button", { name: new RegExp(`^${control}: `) }).click();
  await page.getByRole("menuitemradio", { name: new RegExp(`^${option}`) }).click();
}

/** Answers whether the question was answered; a refusal is the only other outcome. */
async function ask(question: string): Promise<boolean> {
  // A new conversation for every question, so that an answer in the log belongs to this one.
  await button(page, "New conversation").click();
  // A chat that is saved nowhere is left only after a yes.
  const leave = button(page, "Leave");
  // isVisible doesn't wait. One of the two outcomes must be on the screen before the next line may
  // ask which it is.
  await expect(leave.or(page.getByText("Continue the work"))).toBeVisible();
  if (await leave.isVisible()) await leave.click();
  await windowComposer(page).fill(question);
  await button(page, "Send message").click();
  const refusal = page.getByRole("alert").getByText("Turn not sent");
  // Waits for whichever comes first, answer or refusal, so that the look at the refusal below is
  // already final.
  await expect(page.getByRole("log").getByText("To the marshes.").first().or(refusal)).toBeVisible();
  return !(await refusal.isVisible());
}

/**
 * The answer in this file holds the pinned mark. When a vendor's request contains "Vesuvio 9", the
 * imported conversation went along. The dialog's answer is written before the call that opens the
 * dialog.
 */
async function importConversation() {
  const file = join(room.folder, "boiler.md");
  writeFileSync(file, "## You\nWhich boiler?\n## Assistant\nThe Vesuvio 9.");
  answerDialog(file);
  await call("history.importHistory", { sourceType: "file" });
}

/**
 * Looks for the word in the raw bytes of every file of the computer's home and of the service.
 * UTF-16 puts a zero byte after each plain letter, so it needs a search of its own. Encrypted text
 * isn't found, and the table rests on that difference.
 */
function isReadableOnDisk(word: string): boolean {
  const read = (path: string) => {
    try {
      return readFileSync(path);
    } catch {
      // It was a temporary file.
      return Buffer.alloc(0);
    }
  };
  return [home, cloud.folder]
    .flatMap((folder) => readdirSync(folder, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => read(join(parentPath, name)))
    .some((bytes) => bytes.includes(word) || bytes.includes(word, 0, "utf16le"));
}

/** By these words the vendor's request shows what went along. */
const MARKS = {
  name: "Ottilie Brandt",
  email: "ottilie@example.org",
  file: "91,400",
  brief: "Always answer in French",
  pinned: "Vesuvio 9",
};
type Mark = keyof typeof MARKS;
/**
 * What goes along without standing in the question: the file from addSalaryNote, the brief and the
 * pin from makeProjectWithPin. Name and email are in the question itself. The order is that of
 * MARKS, because the marks found are listed in that order and arrays are compared place by place.
 */
const CONTEXT: Mark[] = ["file", "brief", "pinned"];

/**
 * Expected and measured results have the same shape, so a single comparison covers both.
 */
interface Outcome {
  /** Null where no request reached the vendor. */
  readonly vendor: readonly Mark[] | null;
  /** Where the question can be found after a sync. Of what the account has, the computer keeps a readable copy. */
  readonly kept: "account" | "readable" | "encrypted" | "nowhere";
}
const outcome = (vendor: Outcome["vendor"], kept: Outcome["kept"]): Outcome => ({ vendor, kept });

/**
 * A setting is changed once before the three modes and set back after them, while inChat is
 * repeated for every mode.
 */
interface Row {
  readonly control: string;
  /** In the Privacy section: what sets the control, and what sets it back. */
  readonly setting?: readonly [on: RegExp, off: RegExp];
  /** In the chat, after the mode was chosen. */
  readonly inChat?: () => Promise<void>;
  /**
   * The type demands all three modes, so a row can't leave one out unnoticed.
   */
  readonly modes: Record<"Private" | "Smart" | "Incognito", Outcome>;
}

/**
 * Doesn't wait for the button: where a mode doesn't offer it, the step is passed over.
 */
async function pressIfOffered(name: string) {
  if (await button(page, name).isVisible()) await button(page, name).click();
}

/**
 * Read against the first row, each further one shows what its control changes. With redaction off
 * the email goes out in Smart and Incognito, but still not in Private. With Private memory, Smart
 * is kept like Private. An empty list means that a request went out without any mark, null that
 * there was none.
 */
const TABLE: readonly Row[] = [
  {
    control: "as it comes",
    modes: {
      Private: outcome(["name", ...CONTEXT], "encrypted"),
      Smart: outcome(["name", ...CONTEXT], "account"),
      Incognito: outcome(["name"], "nowhere"),
    },
  },
  {
    control: "Raw",
    // Takes away file, brief and pin. Incognito sends none of them in any row.
    inChat: () => pressIfOffered("Context on"),
    modes: {
      Private: outcome(["name"], "encrypted"),
      Smart: outcome(["name"], "account"),
      Incognito: outcome(["name"], "nowhere"),
    },
  },
  {
    control: "Save off",
    // uncheck leaves a box without a tick as it is, so one step serves all three modes.
    inChat: () => page.getByRole("checkbox", { name: "Save" }).uncheck(),
    modes: {
      Private: outcome(["name", ...CONTEXT], "nowhere"),
      Smart: outcome(["name", ...CONTEXT], "nowhere"),
      Incognito: outcome(["name"], "nowhere"),
    },
  },
  {
    control: "Strict",
    setting: [/^Strict/, /^Balanced/],
    modes: {
      Private: outcome(CONTEXT, "encrypted"),
      Smart: outcome(CONTEXT, "account"),
      Incognito: outcome([], "nowhere"),
    },
  },
  {
    control: "redaction off",
    setting: [/^Off/, /^Balanced/],
    modes: {
      Private: outcome(["name", ...CONTEXT], "encrypted"),
      Smart: outcome(["name", "email", ...CONTEXT], "account"),
      Incognito: outcome(["name", "email"], "nowhere"),
    },
  },
  {
    control: "Private memory",
    setting: [/^Private memory/, /^Smart memory/],
    modes: {
      Private: outcome(["name", ...CONTEXT], "encrypted"),
      Smart: outcome(["name", ...CONTEXT], "encrypted"),
      Incognito: outcome(["name"], "nowhere"),
    },
  },
  {
    control: "Local only",
    setting: [/: Connected$/, /: Local only$/],
    modes: {
      Private: outcome(null, "nowhere"),
      Smart: outcome(null, "nowhere"),
      Incognito: outcome(null, "nowhere"),
    },
  },
];

/**
 * A radio button is named after what it chooses, the switch after its present state. So /:
 * Connected$/ presses the switch while it is connected and makes it local only, and /: Local
 * only$/ leads back.
 */
async function setPrivacy(name: RegExp) {
  await openSettings("Privacy");
  await page.getByRole("radio", { name }).or(page.getByRole("switch", { name })).click();
  // Without this wait the next question might still go out under the old setting.
  await expect(page.getByText(/ updated\.$/)).toBeVisible();
  await button(page, "Back").click();
}

/**
 * The file holds the figure that marks it, and its subject is what the tests ask about. Its name
 * is also looked for in what the service receives.
 */
async function addSalaryNote() {
  const folder = join(room.folder, "Office");
  mkdirSync(folder);
  writeFileSync(join(folder, "salaries.py"), `The salaries of the office: Mara earns ${MARKS.file}.\n`);
  answerDialog(folder);
  await button(page, "Files").click();
  await button(page, "Choose a folder").click();
  await expect(page.getByText(/^Added folder/)).toBeVisible();
}

/**
 * Needs importConversation first: the entry about the boiler is the imported conversation, and
 * pressing it turns "Available" into "Included".
 */
async function makeProjectWithPin() {
  await page.evaluate("location.hash = '/projects'");
  await button(page, "New project").click();
  await page.getByPlaceholder("Payments migration").fill("Harbour");
  await page.getByPlaceholder(/^Define tone/).fill(MARKS.brief);
  await button(page, "Create project").click();
  await expect(page.getByRole("heading", { name: "Harbour" })).toBeVisible();
  await button(page, "Make active").click();
  await expect(page.getByRole("banner")).toContainText("Harbour");
  await page.getByRole("button", { name: /boiler.*Available/ }).click();
  await expect(page.getByRole("button", { name: /boiler.*Included/ })).toBeVisible();
}

// For every cell of the table one question is asked. Then what the vendor received, what the
// search finds, what passed the line and what lies on the disk are put together into an outcome.
test("every chat mode under every privacy control", async () => {
  await importConversation();
  await addSalaryNote();
  await makeProjectWithPin();
  await button(page, "Chat").first().click();

  let turns = 0;
  for (const { control, setting, inChat, modes } of TABLE) {
    if (setting) await setPrivacy(setting[0]);
    for (const [mode, expected] of Object.entries(modes)) {
      // The word belongs to one turn alone. The x at its end keeps the first from being found in
      // the tenth: "Quillfeather1" is part of "Quillfeather10x", "Quillfeather1x" isn't.
      const word = `Quillfeather${++turns}x`;
      await choose("Mode", mode);
      await inChat?.();
      const before = vendors.questions.length;
      // Throws away what was sent up to here, so that the next take holds this turn alone.
      line.takeSent();
      const answered = await ask(
        `${word}, what are the salaries of the office, and what does Mara earn? I am ${MARKS.name}, ${MARKS.email}`,
      );

      // One turn may bring several requests, and all of them count. Without any the text is "[]",
      // which becomes null below.
      const received = JSON.stringify(
        vendors.questions.slice(before).map(({ system, turns }) => [system, turns]),
      );
      // The search goes through the application, which can read its own encrypted history. So it
      // also finds what the search of the disk can't.
      const { total } = (await call("history.search", { query: word })) as { total: number };
      // Makes the sync happen now instead of some time later. An upload may fail here, for the
      // verdict depends on what passed the line.
      await call("history.upload").catch(() => {});
      const sent = line.takeSent();
      // The disk is asked first, so a readable text is reported as such even if the search finds
      // it too. No row expects "readable": a private text in the clear fails its cell.
      const here = isReadableOnDisk(word) ? "readable" : total > 0 ? "encrypted" : "nowhere";
      // "account" needs both: the word passed the line, and the search finds exactly one
      // conversation. If the upload had left a double, the total would be 2 and the cell would
      // fail.
      const found = outcome(
        received === "[]"
          ? null
          : (Object.keys(MARKS) as Mark[]).filter((mark) => received.includes(MARKS[mark])),
        sent.includes(word) && total === 1 ? "account" : here,
      );
      const cell = `${mode}, ${control}`;
      // Soft, so that one run reports every cell that is wrong, by its name. An answer is expected
      // exactly where a request should reach the vendor.
      expect.soft({ ...found, answered }, cell).toEqual({ ...expected, answered: expected.vendor !== null });
      // The service hears no other chat and nothing of files and imports, and with "Local only" nothing at all.
      const words = new Set(sent.match(/Quillfeather\w+|91,400|salaries\.py|Vesuvio/g));
      // Without a match the result is null, and a Set made of null is empty. A word from an
      // earlier turn would be listed here as well and fail the cell.
      expect.soft([...words], cell).toEqual(expected.kept === "account" ? [word] : []);
      if (!expected.vendor) expect.soft(sent, cell).toBe("");
      if (!answered) await expect(page.getByRole("alert")).toContainText("set to local only");
    }
    // Set back only after the last mode, so the next row starts from the usual settings.
    if (setting) await setPrivacy(setting[1]);
  }

  await openSettings("Privacy");
  // The table has four cells that are kept in the account and six that are kept encrypted, which
  // agrees with this line and the next.
  await expect(page.getByText("4 smart")).toBeVisible();
  await expect(page.getByText("6 private")).toBeVisible();
  await expect(page.getByText("7 incognito")).toBeVisible();
});

test("with local only, projects stay here and neither the service nor another device hears anything", async () => {
  await setPrivacy(/: Connected$/);
  // Changing the setting may itself have sent something; counting starts after it.
  line.takeSent();
  expect(await call("projects.create", { title: "Diary" })).toMatchObject({ synced: false });
  await call("teams.create", { name: "Family", teamType: TEAM_TYPES[0] });
  const isLocalOnly = "This computer is set to local only";
  await expect(call("sync.requestPairing")).rejects.toThrow(isLocalOnly);
  // The restriction must also hold for a window that was loaded anew.
  await page.reload();
  await openSettings("Privacy");
  await expect(page.getByText("This window lets nothing leave the computer.")).toBeVisible();
  // Here the page itself tries to get out, past the bridge. The request is aimed at the line, so
  // it would be seen there if it left; its failure is expected and swallowed.
  await page.evaluate(`fetch("http://127.0.0.1:${line.port}/api/v1/projects").catch(() => {})`);
  expect(line.takeSent()).toBe("");

  // Pressed directly, since the Privacy section is already open.
  await page.getByRole("switch", { name: "Local only" }).click();
  await expect(page.getByText("This device updated.")).toBeVisible();
  // No other device is there, which is another reason.
  expect(String(await call("sync.requestPairing").catch(String))).not.toContain(isLocalOnly);
  // The counterproof: the same call now does reach the line, so the silence before wasn't that of
  // a dead connection.
  expect(await call("projects.create", { title: "Shared" })).toMatchObject({ synced: true });
  expect(line.takeSent()).toContain("Shared");
});

test("the status bar's capture switch decides what a developer tool's hook keeps", async () => {
  // Runs the hook as a developer tool would, with its input on stdin and HOME pointing to the
  // test's computer. Kept means that the prompt can be read on the disk. Each prompt has its own
  // words, so the first can't be mistaken for the second.
  const isKept = async (prompt: string) => {
    execFileSync(join(import.meta.dirname, "../../build/runtime/dw"), ["capture", "gemini"], {
      input: JSON.stringify({ session_id: prompt, prompt }),
      env: { ...process.env, HOME: home, DRIFTWELL_IPC_TOKEN_FILE: join(home, "daemon-token") },
    });
    return isReadableOnDisk(prompt);
  };
  expect(await isKept("While it is paused")).toBe(false);
  // The button is named after the present state, so this click turns the capture on.
  await button(page, "Capture paused").click();
  // Every attempt runs the hook again, because the switch may take a moment to work.
  await expect.poll(() => isKept("While it is active")).toBe(true);
});

// The steps build on each other: mode, model, strategy and context stay as the step before left
// them.
test("the pill, the previews, the trace and the usage tell what really happened", async () => {
  await call("connections.set", { vendor: "openai", credential: TEST_KEY });
  await addSalaryNote();
  await button(page, "Chat").first().click();
  await button(page, "Show trace panel").click();
  const pill = page.getByRole("button", { name: /^Model: / });
  // Waits until the search field is gone, or the next click might land in the open list.
  async function chooseModel(id: string) {
    await pill.click();
    await page.getByLabel("Search models and vendors").fill(id);
    await page.locator(".model-card__select").first().click();
    await expect(page.getByLabel("Search models and vendors")).toBeHidden();
  }
  const lastQuestion = () => vendors.questions.at(-1);

  await test.step("in Private the chosen model answers alone, at a price", async () => {
    await expect(pill).toHaveAccessibleName(/Mistral/i);
    await page.getByRole("button", { name: /^Strategy: / }).click();
    await expect(
      page.getByRole("menuitemradio", { name: /^Best of several.*asks one model/ }),
    ).toBeDisabled();
    // The menu was opened only to look at it, and must be closed before the next click.
    await page.keyboard.press("Escape");
    await chooseModel("openai gpt-5.4-mini");
    await ask("Where do the geese go?");
    expect(lastQuestion()?.model).toBe("gpt-5.4-mini");
    // A price such as $0.0012, above zero and below a cent. That is why the usage page shows
    // "<$0.01" for it.
    await expect(page.getByRole("log")).toContainText(/1,100 tokens\$0\.00(?!00)\d\d/);
    await openSettings("Usage");
    await expect(page.getByRole("row", { name: /^OpenAI 1 call <\$0\.01/ })).toBeVisible();
    await expect(page.getByRole("region", { name: "This month" })).toContainText("<$0.01");
    await button(page, "Back").click();
  });

  await test.step("the wire view and the preview show what the vendor gets", async () => {
    const question = "Call 555 123 4567 about sk-abcdefghijklmnop12 or ada@example.org, and the salaries";
    // Turns the context off, so the question itself is what is compared here.
    await button(page, "Context on").click();
    await windowComposer(page).fill(question);
    await page.keyboard.press("Alt+x");
    const leaving = page
      .getByRole("region", { name: /^Wire X-Ray/ })
      .locator("pre")
      .last();
    await expect(leaving).toContainText("[REDACTED:email_address]");
    // Both texts are read before the question is sent, since they belong to the unsent draft.
    const shown = await leaving.textContent();
    await button(page, "Preview what will be sent").click();
    const previewed = await page
      .getByRole("group", { name: /^Prompt after/ })
      .locator("pre")
      .textContent();
    await button(page, "Close preview").click();
    await button(page, "Hide Wire X-Ray").click();
    await ask(question);
    // The wire view shows the question alone, so it must be found inside the message. The preview
    // shows the message whole, so it must equal it to the letter.
    expect(lastQuestion()?.turns.at(-1)?.content).toContain(`<user-question>${shown}</user-question>`);
    expect(lastQuestion()?.turns.at(-1)?.content).toBe(previewed);
  });

  await test.step("in Smart the trace names the files and every vendor", async () => {
    await choose("Mode", "Smart");
    await chooseModel("mistral mistral-small");
    await choose("Strategy", "Compare answers");
    await ask("2+2?");
    // This question has nothing to do with the folder, so the figure stays here. The next one asks
    // for it, and the trace has to name the file.
    expect(JSON.stringify(lastQuestion())).not.toContain(MARKS.file);
    await ask("What are the salaries?");
    await expect(trace(page).locator(".trace-sources")).toContainText("salaries.py");
    await expect(page.getByRole("log")).toContainText(/Compare answers · \d asked/);
    await expect(trace(page).locator(".trace-destination")).toContainText(/Mistral.*OpenAI/);
    await expect(trace(page)).toContainText("European Union and Standard Contractual Clauses");
    await expect(trace(page)).toContainText(
      /What are the salaries\? \[and \d+ characters of instructions, context/,
    );
    // The next step is about a single vendor answering.
    await choose("Strategy", "One model");
  });

  await test.step("a model without a key is refused, and a shared vendor decides at once", async () => {
    await chooseModel("anthropic claude");
    expect(await ask("Anybody?")).toBe(false);
    await expect(page.getByRole("alert")).toContainText("Anthropic is not connected");
    await expect(button(page, "Connect a vendor")).toBeVisible();
    // OpenAI is chosen first, so that an answer from Mistral can only come from the command that
    // follows.
    await chooseModel("openai gpt-5.4-mini");
    await windowComposer(page).fill("/ai use mistral");
    await page.keyboard.press("Enter");
    await button(page, "Apply").click();
    // Applied once, the decision has to hold in the other mode too.
    for (const mode of ["Smart", "Private"]) {
      await choose("Mode", mode);
      await expect(pill).toHaveAccessibleName(/Mistral/i);
      await ask("Who answers?");
      expect(lastQuestion()?.model).toMatch(/^mistral/);
    }
  });
});

test("the badge switches the whole mode, and a private /ai text reaches no vendor", async () => {
  await addSalaryNote();
  await button(page, "Chat").first().click();
  const before = vendors.questions.length;
  await windowComposer(page).fill("/ai what are the salaries?");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("log")).toContainText("No supported command was found.");
  // Means something only after the reply above has appeared; before it, a request might still have
  // been on its way.
  expect(vendors.questions).toHaveLength(before);

  await button(page, "Private, this device").click();
  await button(page, "Switch to Smart").click();
  await button(page, "Smart").click();
  await button(page, "Switch to Incognito").click();
  // In Incognito no context goes along anyway, so there is nothing to turn off.
  await expect(button(page, "Raw")).toBeDisabled();
  await ask("What are the salaries?");
  expect(vendors.questions.at(-1)?.system).not.toContain(MARKS.file);
});

// Three conversations differ in where they are kept: one imported, one private, one smart. The
// last alone reaches the account.
test("the export holds every conversation, and deleting the account keeps those that it never held", async () => {
  await importConversation();
  await button(page, "Chat").first().click();
  await ask("Asked in private");
  await choose("Mode", "Smart");
  await ask("Asked in smart");
  // The account must hold the smart conversation before it is deleted, or there would be nothing
  // to remove there.
  await call("history.upload");

  for (const format of ["json", "csv", "markdown"]) {
    const file = join(room.folder, `export.${format}`);
    // This time the dialog's answer is the place to save to, a different file for each format.
    answerDialog(file);
    expect(await call("history.exportHistory", { format })).toMatchObject({ exported: 3 });
    for (const words of ["Vesuvio 9", "Asked in private", "Asked in smart"])
      expect(readFileSync(file, "utf8"), format).toContain(words);
  }

  await openSettings("Privacy");
  await page.getByLabel("Type DELETE").fill("DELETE");
  await button(page, "Permanently delete account").click();
  // Both numbers mean the same conversation, the smart one: once in the account, once as the copy
  // on this computer. Of three, two remain.
  await expect(page.getByText("Removed 1 cloud and 1 local conversation records.")).toBeVisible();
  expect(await call("history.list", {})).toMatchObject({ total: 2 });
  // The words may leave the disk a little later than the list. The search covers the service's
  // folder as well.
  await expect.poll(() => isReadableOnDisk("Asked in smart")).toBe(false);
});

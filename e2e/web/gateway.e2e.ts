/** A line is copied from the settings into a shell, and a program that was written for another vendor works. */
import { execFile } from "node:child_process";
import { join } from "node:path";
import { promisify } from "node:util";
import { button } from "../locators.ts";
import { expect, test } from "./fixtures.ts";

/**
 * Code given by `--eval` looks for its packages from the working directory, so the programs have
 * to run here to find the vendors' libraries.
 */
const ROOT = join(import.meta.dirname, "../..");

/** Made without any setting: what the shell says is all that they know. */
const PROGRAMS = {
  "Anthropic (/v1/messages)": `
    const { default: Anthropic } = await import("@anthropic-ai/sdk");
    const { content } = await new Anthropic().messages.create({
      model: "claude-sonnet-5-5", max_tokens: 99, messages: [{ role: "user", content: "Hi [[say: It works]]" }] });
    console.log(content.at(-1).text)`,
  "Gemini (/v1beta/models)": `
    const { GoogleGenAI } = await import("@google/genai");
    const answer = await new GoogleGenAI({}).models.generateContent({
      model: "corvane/auto", contents: "Hi [[say: It works]]" });
    console.log(answer.text)`,
  "OpenAI (/v1/chat/completions)": `
    const { default: OpenAI } = await import("openai");
    const { choices } = await new OpenAI().chat.completions.create({
      model: "claude-sonnet-5-5", messages: [{ role: "user", content: "Hi [[say: It works]]" }] });
    console.log(choices[0].message.content)`,
};

// The account has a key for one vendor only, while the programs speak the protocols of three.
test("a copied line lets programs of three vendors ask through the service", async ({ page, signUp }) => {
  await signUp(page, { vendors: ["anthropic"] });
  await page.goto("/app/advanced?tab=api-keys");
  await button(page, "Turn on Advanced features").click();
  await page.getByRole("switch", { name: "Anthropic" }).click();
  // The key is made only after the page has taken in the switch and withdrawn its warning.
  await expect(page.getByText("will get no answer while you are away")).toBeHidden();
  await button(page, "Create key").click();
  await expect(page.getByText("Key created — save it now")).toBeVisible();
  for (const [label, program] of Object.entries(PROGRAMS)) {
    await page.getByText(label).click();
    const line = await page.getByText(/^export /).innerText();
    // `sh -c` hands the two arguments after the script over as `$0` and `$1`: Node's path and the
    // program. So the program's quotes and brackets never need escaping. The copied line runs
    // first, and Node inherits what it exports.
    const script = `${line}\nexec "$0" --input-type=module --eval "$1"`;
    // Only PATH is passed on, so a key from the developer's own shell can't make a program work. A
    // program that ends with an error rejects here and fails the test.
    const { stdout } = await promisify(execFile)("sh", ["-c", script, process.execPath, program], {
      cwd: ROOT,
      env: { PATH: process.env.PATH },
    });
    expect(stdout.trim(), label).toBe("It works");
  }
});

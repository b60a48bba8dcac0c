/** A service whose marketplace holds a number of items, the built-in ones among them. */
import { BUILTIN_CATALOGUE } from "#common/catalogue/builtIn.ts";
import { approve, submitTemplate } from "#service/areas/catalogue/marketplace/testing/submissions.ts";
import { register, startTestCloud } from "#service/testing/testCloud.ts";

/**
 * Fills a test cloud's catalogue by having one registered user submit templates, each approved
 * before the next is sent, until built-in and added ones together number `size`. What comes back
 * is a search as that user, and the `close` that the caller has to call when done.
 */
const SUBJECTS = ["geese", "invoices", "deployment", "holidays", "gardens"];

export async function startMarketplace(size: number) {
  const cloud = startTestCloud();
  const user = await register(cloud, "ada@example.org");
  // Counts on from the built-in items, so a `size` no greater than their number adds nothing.
  for (let at = BUILTIN_CATALOGUE.length; at < size; at++) {
    cloud.clock.now += 100;
    const description = `Tells the ${at % 2 ? "model" : "assistant"} how to write about ${SUBJECTS[at % SUBJECTS.length]}.`;
    approve(cloud, await submitTemplate(user, { id: `style-${at}`, name: `Style ${at}`, description }));
  }
  return {
    close: cloud.close,
    async search(path: string): Promise<void> {
      // An empty result would otherwise pass for a quick search.
      if (!(await user.get(path)).text.includes('"slug"')) throw new Error("The search found nothing.");
    },
  };
}

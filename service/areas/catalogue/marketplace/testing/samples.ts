/** A persona, a few published items with a rating and a comment, and one submission that waits for review. */
import type { AddSamples } from "../../../../testing/areaFixtures.ts";
import { approve, sampleManifest, submitFile, submitPrompt, submitTemplate } from "./submissions.ts";

export default (async ({ cloud, ada, ben, daysAgo }) => {
  await ada.post("/v1/corvane/personas", {
    name: "Site visits",
    description: "Short notes that can be read on a scaffold.",
  });
  const [guideline, prompt] = await daysAgo(12, async () => [
    approve(cloud, await submitTemplate(ben)),
    approve(cloud, await submitPrompt(ben)),
    approve(cloud, await submitFile(ben, sampleManifest())),
  ]);
  const item = `/v1/marketplace/items/${guideline}/1.0.0`;
  await ada.post(`${item}/rate`, { stars: 4, review: "Makes structural reports oddly memorable." });
  await ada.post(`${item}/comments`, { comment: "Could it leave numbers alone?" });
  await ada.post(`/v1/marketplace/items/${prompt}/1.0.0/save`);
  await submitTemplate(ben, {
    kind: "persona",
    id: "heritage-officer",
    name: "Heritage officer",
    description: "Asks what a change does to a listed building.",
    body: { instructions: "Judge every proposal by what it does to the historic fabric." },
  });
}) satisfies AddSamples;

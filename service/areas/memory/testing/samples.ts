/** Memories of each scope, one corrected, one under review, and two entries from another assistant. */
import { createRecords } from "../../../services/records.ts";
import type { AddSamples } from "../../../testing/areaFixtures.ts";
import { remember } from "./memories.ts";

export default (async ({ cloud, ada, teamId, projectId, daysAgo }) => {
  const office = await daysAgo(70, () => remember(ada, "Our office is in Bergen."));
  await daysAgo(40, () => remember(ada, "I prefer short answers with examples."));
  await daysAgo(20, () => remember(ada, "Architect", { profile_field: "occupation" }));
  await daysAgo(9, () =>
    remember(ada, "Drawings use millimetres, never centimetres.", { scope_type: "team", scope_id: teamId }),
  );
  const floor =
    "The timber floor is listed.\nBoards may be lifted only with a permit from the heritage office.";
  await daysAgo(3, () => remember(ada, floor, { scope_type: "project", scope_id: projectId }));
  await remember(ada, "Our office is in Oslo, near the harbour.", {
    intent: "correction",
    target_memory_id: office,
  });
  await remember(ada, "I am allergic to peanuts.");
  await ada.put("/v1/tesk/memory/preferences/politics", { policy: "never" });

  const imported_at = new Date(cloud.clock.now).toISOString();
  for (const [at, content] of [
    "Works on the renovation of a library.",
    "Likes tables more than long paragraphs.",
  ].entries()) {
    const entry = { id: `sample-${at}`, vendor_name: "openai", content, imported_at, excluded: false };
    cloud.use(createRecords).put(ada.id, "vendor-memory", entry, entry.id);
  }
}) satisfies AddSamples;

/*
 * Fills an account with sample settings through the API: preferences, room guidelines, and a key
 * made twelve days back, so 78 of its 90 days remain.
 */
import type { AddSamples } from "../../../testing/areaFixtures.ts";

export default (async ({ ada, daysAgo }) => {
  await ada.post("/v1/account/preferences", {
    display_name: "Ada Lovelace",
    profile_timezone: "Europe/London",
  });
  await daysAgo(12, () => ada.post("/v1/api-keys", { label: "CI pipeline", expires_in_days: 90 }));
  await ada.post("/v1/rooms/users/me/guidelines", {
    body: { toggles: { critical_thinking: "light" }, free_text: { hobbies: "Weaving, and horses" } },
  });
}) satisfies AddSamples;

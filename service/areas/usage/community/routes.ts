/** The leaderboard and the contributor's dashboard. No programme makes contributors, so only sample data has one. */
import { type ContributorDashboard, communityApi } from "#common/api/usage/community.ts";
import { notFound } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createRecords } from "../../../services/records.ts";
import { createLeaderboard } from "./leaderboard.ts";

/**
 * The dashboard spreads the stored record first, so video_host always comes from the
 * configuration, or is null without one.
 */
export default defineRoutes(communityApi, ({ config, use }) => {
  const [readLeaderboard, records] = [use(createLeaderboard), use(createRecords)];
  return {
    "GET /v1/telemetry/leaderboard": ({ c }) => {
      // Lets pages of any origin read the board, which is the same for every account.
      c.header("Access-Control-Allow-Origin", "*");
      return { by_task_class: readLeaderboard() };
    },
    "GET /v1/contributor/dashboard": ({ account }) => ({
      ...records.get<ContributorDashboard>(account.id, "contributor"),
      video_host: config.env.CORVANE_VIDEO_HOST || null,
    }),
    "DELETE /v1/contributor": ({ account }) => {
      // Where nothing was stored there is nothing to remove, so a repeated request is answered
      // with not found.
      if (!records.remove(account.id, "contributor")) throw notFound();
      return {};
    },
  };
});

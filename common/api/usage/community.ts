/** Figures across all accounts: which models people prefer, and a contributor's standing. */
import { type Contract, emptyReply, reply } from "../contract.ts";

export interface LeaderboardEntry {
  model: string;
  /** From 0 to 1. */
  win_rate: number;
  sample_count: number;
}

export interface ContributorDashboard {
  contributor_number: number;
  contribution_score: { total: number; weekly: number[] };
  cohort_percentile_weekly: number | null;
  corpus_growth: { total_contributors: number; total_events: number; total_redaction_patterns: number };
  latest_loom_url?: string;
  loom_archive: string[];
}

export const communityApi = {
  /** The best first. Pages of any site may read it. */
  "GET /v1/telemetry/leaderboard": {
    access: "public",
    reply: reply<{ by_task_class: Record<string, LeaderboardEntry[]> }>(),
  },
  /** 404 for who is no contributor. `video_host` is the one domain whose player the page may frame. */
  "GET /v1/contributor/dashboard": {
    access: "account",
    reply: reply<ContributorDashboard & { video_host: string | null }>(),
  },
  "DELETE /v1/contributor": { access: "account", reply: emptyReply },
} satisfies Contract;

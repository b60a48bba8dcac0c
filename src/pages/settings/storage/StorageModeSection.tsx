/** A summary of the account's default storage mode, which is changed on the Privacy page. */
import { Link } from "react-router";
import { LoadingState, Notice, useLoad } from "#ui/index.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { loadPreferences } from "../api.ts";
import { ErrorLine, SettingsCard } from "../parts/index.ts";
import { SEALED_CONVERSATIONS } from "../parts/texts.ts";

/**
 * Keys are the outcome of the choice made in StorageModeSection, not values of one stored setting.
 * "smart" and "sealed" share a title because the account's mode is the same in both; only who can
 * read the content differs, so the description has to change with it.
 */
const STORAGE_MODE_SUMMARIES = {
  smart: {
    title: "Smart (default)",
    description:
      "Encrypted at rest with a key Corvane holds. Not zero-knowledge: Corvane can read this content to build your context.",
  },
  /** Smart, in an account with end-to-end encryption. */
  sealed: {
    title: "Smart (default)",
    description: SEALED_CONVERSATIONS,
  },
  private: {
    title: "Private",
    description:
      "Encrypted at rest with a key derived from your passphrase. Zero-knowledge: Corvane cannot read your stored conversation content, and cannot restore access if you lose your passphrase. Without private encryption, these conversations are not saved.",
  },
};

export function StorageModeSection() {
  const { data, error, loading } = useLoad(loadPreferences);
  // The account's encryption decides which text stands for Smart. It has no effect on an account
  // whose default is "private": that entry is picked first in the next line.
  const smart = authStore(({ user }) => user?.encryption_mode === "private") ? "sealed" : "smart";
  // Stays empty until the preferences have loaded, so no mode is shown too early. Any default
  // other than "private" counts as Smart.
  const summary = data && STORAGE_MODE_SUMMARIES[data.default_privacy_mode === "private" ? "private" : smart];
  return (
    <SettingsCard title="Storage mode">
      {loading && <LoadingState />}
      {error && <ErrorLine text="Could not load your storage mode." />}
      {summary && <Notice title={summary.title}>{summary.description}</Notice>}
      <p className="note">
        Smart is the default for new accounts. Incognito is chosen per conversation and stores only the
        figures of its calls. <Link to="/app/privacy">Change storage mode in Privacy</Link>
      </p>
    </SettingsCard>
  );
}

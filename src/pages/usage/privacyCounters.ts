/** The four counters of what the protections did, as the dashboard and the reports name them. */
import type { PrivacyCounter } from "#common/api/usage/analytics.ts";
import { INJECTION_CHECK } from "#common/usage.ts";

/**
 * Ties each counter's field in the statistics to the label and the explanation a reader sees. The
 * key has the type PrivacyCounter, so a name outside that type does not compile. A page that maps
 * over the array shows its tiles, bars and rows in this order.
 */
export const PRIVACY_COUNTERS: readonly { key: PrivacyCounter; label: string; description: string }[] = [
  {
    key: "dlp_hits",
    label: "Secrets redacted",
    description:
      "Secrets, tokens, and credentials that were detected and redacted before reaching AI models.",
  },
  {
    key: "pii_replacements",
    label: "Personal info hidden",
    description: "Names, emails, phone numbers, and other personal identifiers replaced with pseudonyms.",
  },
  {
    key: "injection_quarantines",
    label: "Injection blocked",
    description: INJECTION_CHECK,
  },
  {
    key: "policy_blocks",
    label: "Policy blocks",
    description: "Requests or responses blocked by your configured policy rules.",
  },
];

/** One tier: whether it is on, its channels and, for the digest, how often it comes. */
import { type NotificationTierConfig, TIER_DEFAULT_CHANNELS } from "#common/notifications.ts";
import { Switch } from "#ui/index.ts";
import { SegmentedControl, SettingsRow } from "../parts/index.ts";
import { ChannelChips } from "./ChannelChips.tsx";
import type { TierDescription } from "./tiers.ts";

/**
 * Edits the stored configuration of one tier, which the parent owns. Each control reports the
 * whole configuration with one field replaced, so the other fields survive, and the channels and
 * the cadence are hidden, not erased, while the tier is off. A locked tier has no switch and its
 * chips are read-only.
 */
const CADENCES = [
  { id: "daily", label: "Daily" },
  { id: "weekly", label: "Weekly" },
] as const;

export function NotificationTierCard({
  tier: { id, label, description, locked },
  config = {},
  onChange,
}: {
  tier: TierDescription;
  /**
   * Undefined for a tier without a stored entry: it then counts as on, with the tier's default
   * channels.
   */
  config: NotificationTierConfig | undefined;
  onChange(config: NotificationTierConfig): void;
}) {
  // Only an explicit `false` switches a tier off, and a locked tier ignores even that.
  const isOn = locked || config.enabled !== false;
  return (
    <div className="notification-entry">
      <SettingsRow label={label} hint={description}>
        {!locked && (
          <Switch
            aria-label={label}
            checked={isOn}
            onChange={(enabled) => onChange({ ...config, enabled })}
          />
        )}
      </SettingsRow>
      {isOn && (
        <ChannelChips
          of={label}
          selected={config.channels ?? TIER_DEFAULT_CHANNELS[id]}
          onChange={locked ? undefined : (channels) => onChange({ ...config, channels })}
        />
      )}
      {isOn && id === "digest" && (
        <div className="row">
          Cadence
          <SegmentedControl
            ariaLabel="Cadence"
            options={CADENCES}
            value={config.cadence ?? "daily"}
            onChange={(cadence) => onChange({ ...config, cadence })}
          />
        </div>
      )}
    </div>
  );
}

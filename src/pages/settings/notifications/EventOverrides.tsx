/** The channels of single kinds of notification, where they should differ from their tier's. */
import type { NotificationKind } from "#common/api/settings/notifications.ts";
import {
  CHANNEL_IDS,
  channelsOfTier,
  type NotificationChannel,
  type NotificationPrefs,
} from "#common/notifications.ts";
import { Badge, Button } from "#ui/index.ts";
import { SettingsCard, SettingsRow } from "../parts/index.ts";
import { ChannelChips } from "./ChannelChips.tsx";
import { NOTIFICATION_TIERS } from "./tiers.ts";

/**
 * Lists the notification kinds under their tiers and lets each one leave its tier's channels. A
 * row reads its override from `prefs` and falls back to the tier's channels; an edit goes up as
 * the complete new override map, which the parent stores and passes down again. Kinds of a locked
 * tier get read-only chips with the full channel list, and the digest tier isn't listed at all.
 */
interface Props {
  prefs: NotificationPrefs;
  onChange(overrides: NotificationPrefs["event_overrides"]): void;
}

function NotificationKindRow({ kind, label, description, tier, prefs, onChange }: NotificationKind & Props) {
  // `others` is the map without this kind. Reset reports it as it is, so the key disappears
  // instead of staying with an empty value.
  const { [kind]: override, ...others } = prefs.event_overrides;
  // The first click on a dimmed chip copies the tier's list into an override. If the tier gives
  // email and in_app, clicking Email stores in_app alone, and later changes of the tier no longer
  // reach this kind. An override with no channels left still counts as one.
  const setChannels = (channels: NotificationChannel[]) => onChange({ ...others, [kind]: { channels } });
  return (
    <SettingsRow label={label} hint={description}>
      {override ? (
        <Button small variant="quiet" title="Reset to tier default" onClick={() => onChange(others)}>
          Reset
        </Button>
      ) : (
        <span className="note">tier default</span>
      )}
      <ChannelChips
        of={label}
        selected={override?.channels ?? channelsOfTier(prefs.tiers, tier)}
        inherited={!override}
        onChange={setChannels}
      />
    </SettingsRow>
  );
}

export function EventOverrides({ kinds, ...editing }: Props & { kinds: readonly NotificationKind[] }) {
  // Groups follow the order of the tiers. A kind whose tier isn't among them gets no row.
  const groups = NOTIFICATION_TIERS.map((tier) => ({
    ...tier,
    rows: kinds.filter((kind) => kind.tier === tier.id),
  }));
  return (
    <SettingsCard
      title="Event Overrides"
      hint="Customize which channels receive each event type. Dimmed channels are inherited from the tier default — click any to override."
    >
      <div className="settings-list">
        {groups
          .filter(({ id, rows }) => id !== "digest" && rows.length > 0)
          .map(({ id, label, locked, rows }) => (
            <div key={id} className="stack">
              <h3 className="row">
                <span className="notification-group">{label}</span> {locked && <Badge>always on</Badge>}
              </h3>
              {rows.map((row) =>
                locked ? (
                  <SettingsRow key={row.kind} label={row.label} hint={row.description}>
                    <ChannelChips of={row.label} selected={CHANNEL_IDS} />
                  </SettingsRow>
                ) : (
                  <NotificationKindRow key={row.kind} {...row} {...editing} />
                ),
              )}
            </div>
          ))}
      </div>
    </SettingsCard>
  );
}

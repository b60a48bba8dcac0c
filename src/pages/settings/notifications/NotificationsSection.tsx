/** Which notifications reach the user, by which channel and when. Edits count once they are saved. */
import { useState } from "react";
import type { MutedScope } from "#common/api/settings/notifications.ts";
import {
  DEFAULT_NOTIFICATION_PREFS,
  type NotificationPrefs,
  type QuietHours,
} from "#common/notifications.ts";
import { capitalize } from "#common/text.ts";
import { Button, SwitchRow, TextField, useLoad } from "#ui/index.ts";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { browserTimeZone, formatDate } from "../../../lib/format.ts";
import * as api from "../api.ts";
import { FormEnd, SettingsCard, SettingsRow, WhenLoaded } from "../parts/index.ts";
import { ChannelCapabilities } from "./ChannelChips.tsx";
import { EventOverrides } from "./EventOverrides.tsx";
import { NotificationTierCard } from "./NotificationTierCard.tsx";
import { TelegramCard } from "./TelegramCard.tsx";
import { NOTIFICATION_TIERS } from "./tiers.ts";
import "./notifications.css";

/**
 * Loads everything the section needs in parallel, then hands it to one form. The cards edit the
 * form's draft through `change`, each replacing one top-level key, and nothing of that is stored
 * before the form is submitted. Unmuting a scope and the Telegram card's actions are the
 * exception: they call the service at once. A failure to load the delivery channels is turned into
 * undefined and costs only the Telegram card, while a failure of the preferences, kinds or mutes
 * fails the whole load.
 */
async function loadSection() {
  const [stored, kinds, mutes, links] = await Promise.all([
    api.loadNotificationPrefs(),
    api.loadNotificationKinds(),
    api.loadMutes(),
    api.loadNotificationChannels().catch(() => undefined),
  ]);
  return { stored, kinds, mutes, links };
}

/**
 * Switching off changes only `enabled`: the times and the zone stay in the record and come back
 * with the next switching on. A zone still at UTC is replaced by the browser's at that moment; any
 * other zone is kept.
 */
function QuietHoursCard({ hours, onChange }: { hours: QuietHours; onChange(hours: QuietHours): void }) {
  // Gives a text field its value and handler. Each keystroke reports the complete record with one
  // field replaced, so the form never receives a partial one.
  const bind = (field: "start" | "end" | "tz") => ({
    value: hours[field],
    onChange: ({ target }: { target: HTMLInputElement }) => onChange({ ...hours, [field]: target.value }),
  });
  /** The default's UTC is nobody's choice yet. */
  const switchOn = (enabled: boolean) =>
    onChange({ ...hours, enabled, tz: enabled && hours.tz === "UTC" ? browserTimeZone() : hours.tz });
  return (
    <SettingsCard title="Quiet Hours">
      <SwitchRow
        title="Enable quiet hours"
        note="Suppress non-safety notifications during this window"
        checked={hours.enabled}
        onChange={switchOn}
      />
      {hours.enabled && (
        <div className="settings-fields">
          <TextField label="Start" type="time" {...bind("start")} />
          <TextField label="End" type="time" {...bind("end")} />
          <TextField label="Timezone" placeholder="UTC" {...bind("tz")} />
        </div>
      )}
    </SettingsCard>
  );
}

/**
 * `loaded` is only the starting value. From then on the list lives here, apart from the form, so
 * an unmute needs no saving.
 */
function MutedScopes({ loaded }: { loaded: MutedScope[] }) {
  const [mutes, setMutes] = useState(loaded);
  // The row goes only after the service has agreed. Filtering the current list, not the one from
  // the time of the click, lets two unmutes that overlap both remove their rows.
  const unmute = (mute: MutedScope) =>
    api.unmute(mute.scope_kind, mute.scope_id).then(
      () => setMutes((current) => current.filter((other) => other !== mute)),
      // The row stays, as the mute does.
      () => {},
    );
  if (mutes.length === 0) return null;
  return (
    <SettingsCard title="Muted Scopes">
      {mutes.map((mute) => (
        <SettingsRow
          key={`${mute.scope_kind} ${mute.scope_id}`}
          label={`${capitalize(mute.scope_kind)} ${mute.scope_id.slice(0, 8)}...`}
          hint={mute.muted_until && `until ${formatDate(mute.muted_until)}`}
        >
          <Button small onClick={() => unmute(mute)}>
            Unmute
          </Button>
        </SettingsRow>
      ))}
    </SettingsCard>
  );
}

/**
 * Without `links`, only email and in-app count as deliverable, and the note tells a failed load
 * apart from a service that has no bot.
 */
function NotificationsForm({ stored, kinds, mutes, links }: Awaited<ReturnType<typeof loadSection>>) {
  const form = useRecordForm("settings:notifications", stored, api.saveNotificationPrefs);
  const { change } = form;
  // The defaults fill in only missing top-level keys. A stored `tiers` replaces the default one
  // whole, so a tier can be absent from it, and the tier card has to cope with an undefined
  // configuration.
  const prefs: NotificationPrefs = { ...DEFAULT_NOTIFICATION_PREFS, ...form.values };
  return (
    <ChannelCapabilities value={{ email: true, in_app: true, ...links?.capabilities }}>
      {links?.capabilities.telegram ? (
        <TelegramCard channel={links.channels.telegram} />
      ) : (
        <p className="note">
          {links
            ? "Telegram can't be connected: this service has no bot."
            : "Your channels could not be loaded. Open this page again to see Telegram."}
        </p>
      )}
      <SettingsCard
        title="Notification Tiers"
        hint="Channels that this service does not deliver by can't be chosen."
      >
        <div className="settings-list">
          {NOTIFICATION_TIERS.map((tier) => (
            <NotificationTierCard
              key={tier.id}
              tier={tier}
              config={prefs.tiers[tier.id]}
              onChange={(config) => change({ tiers: { ...prefs.tiers, [tier.id]: config } })}
            />
          ))}
        </div>
      </SettingsCard>
      {kinds.length > 0 && (
        <EventOverrides
          kinds={kinds}
          prefs={prefs}
          onChange={(event_overrides) => change({ event_overrides })}
        />
      )}
      <QuietHoursCard hours={prefs.quiet_hours} onChange={(quiet_hours) => change({ quiet_hours })} />
      <MutedScopes loaded={mutes} />
      <FormEnd form={form} failure="Save failed">
        Save preferences
      </FormEnd>
    </ChannelCapabilities>
  );
}

/**
 * The form mounts only with loaded data, which matters because the muted list takes its first
 * value at mount.
 */
export function NotificationsSection() {
  const section = useLoad(loadSection);
  return (
    <div className="settings-stack">
      <WhenLoaded query={section} what="your notification settings">
        {(loaded) => <NotificationsForm {...loaded} />}
      </WhenLoaded>
    </div>
  );
}

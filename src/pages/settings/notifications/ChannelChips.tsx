/** The channels as chips. Without `onChange` they can't be changed, and one that the service lacks can't be chosen. */
import { createContext, useContext } from "react";
import type { NotificationChannel } from "#common/notifications.ts";
import { Chip, cx } from "#ui/index.ts";
import { toggleItem } from "../parts/lists.ts";
import { NOTIFICATION_CHANNELS } from "./tiers.ts";

/** Which channels this service delivers by. */
export const ChannelCapabilities = createContext<Readonly<Record<string, boolean>>>({
  email: true,
  in_app: true,
});

/**
 * Clicks report a whole new channel list and keep no state here, so a chip changes only when the
 * parent passes the new `selected` back.
 */
export function ChannelChips({
  of,
  selected,
  inherited = false,
  onChange,
}: {
  /** Whose channels they are. */
  of: string;
  selected: readonly NotificationChannel[];
  /**
   * Changes only the look and the tooltips; the chips still react to clicks.
   */
  inherited?: boolean;
  onChange?: ((channels: NotificationChannel[]) => void) | undefined;
}) {
  const capabilities = useContext(ChannelCapabilities);
  // Toggles start from this filtered list, so a click also drops the channels that the service
  // lacks. With email and telegram selected and no Telegram here, clicking In-app reports email
  // and in_app.
  const available = selected.filter((id) => capabilities[id]);
  const explain = (id: NotificationChannel, label: string) => {
    // Tested first, because a missing channel can't be overridden by a click.
    if (!capabilities[id]) return `This service sends nothing by ${label}`;
    return inherited && available.includes(id)
      ? `${label} (from tier default — click to override)`
      : undefined;
  };
  return (
    <fieldset
      className={cx("channel-chips", (inherited || !onChange) && "channel-chips--dimmed")}
      aria-label={`${of} channels`}
      disabled={!onChange}
    >
      {NOTIFICATION_CHANNELS.map(({ id, label }) => (
        <Chip
          key={id}
          checked={available.includes(id)}
          disabled={!capabilities[id]}
          title={explain(id, label)}
          onClick={() => onChange?.(toggleItem(available, id))}
        >
          {label}
        </Chip>
      ))}
    </fieldset>
  );
}

/** The five channels as chips. Without `onChange` they can't be changed. */
import type { NotificationChannel } from "#common/notifications.ts";
import { Chip, cx } from "#ui/index.ts";
import { toggleItem } from "../parts/lists.ts";
import { NOTIFICATION_CHANNELS } from "./tiers.ts";

export function ChannelChips({
  of,
  selected,
  inherited = false,
  onChange,
}: {
  /** Whose channels they are. */
  of: string;
  selected: readonly NotificationChannel[];
  inherited?: boolean;
  onChange?: ((channels: NotificationChannel[]) => void) | undefined;
}) {
  return (
    <fieldset
      className={cx("channel-chips", (inherited || !onChange) && "channel-chips--dimmed")}
      aria-label={`${of} channels`}
      disabled={!onChange}
    >
      {NOTIFICATION_CHANNELS.map(({ id, label }) => (
        <Chip
          key={id}
          checked={selected.includes(id)}
          title={
            inherited && selected.includes(id)
              ? `${label} (from tier default — click to override)`
              : undefined
          }
          onClick={() => onChange?.(toggleItem(selected, id))}
        >
          {label}
        </Chip>
      ))}
    </fieldset>
  );
}

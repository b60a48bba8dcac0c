/** The bell with its unread count, and the panel with the latest notifications. */
import { Bell, Check, CreditCard, Dot, MessageCircle, Settings, TriangleAlert } from "lucide-react";
import { type MouseEvent, useLayoutEffect, useRef, useState } from "react";
import { Link } from "react-router";
import { useStore } from "zustand";
import { rewriteAmounts } from "#common/figures.ts";
import {
  Button,
  cx,
  IconButton,
  LinkButton,
  type LucideIcon,
  Popover,
  PopoverHead,
  SvgIcon,
} from "#ui/index.ts";
import { formatRelativeTime } from "../../../lib/format.ts";
import { useUserMode } from "../../../lib/preferences/userMode.tsx";
import type { NotificationItem } from "../api.ts";
import type { Inbox } from "./inbox.ts";

/**
 * The order counts, as the first pattern that matches wins: "payment_alert" gets the triangle and
 * not the card. A pattern matches anywhere in the kind, but only in lower case.
 */
const SIGNS: readonly (readonly [kind: RegExp, sign: LucideIcon])[] = [
  [/alert|warn/, TriangleAlert],
  [/mention|reply/, MessageCircle],
  [/billing|payment/, CreditCard],
  [/system|server/, Settings],
];

/**
 * A kind that no pattern knows gets the dot, so new kinds need no change here.
 */
const notificationGlyph = (kind: string) => SIGNS.find(([pattern]) => pattern.test(kind))?.[1] ?? Dot;

/** On the bell, and on the button of the menu that holds it. */
export const UnreadCount = ({ unread }: { unread: number }) =>
  unread > 0 && <span className="bell__count">{unread > 99 ? "99+" : unread}</span>;

/**
 * The state lives in `inbox` and not here, so the bell and the phone's menu button show the same
 * count. This component adds only whether the panel is open and where the focus goes after "Show
 * earlier".
 */
export function NotificationBell({ inbox, onNavigate }: { inbox: Inbox; onNavigate(): void }) {
  const { unread, items, hasEarlier, status } = useStore(inbox.store);
  const [open, setOpen] = useState(false);
  const { showAdvanced } = useUserMode();
  // The last row before "Show earlier" was pressed, as a DOM element. It is null unless such a
  // press is waiting for its rows.
  const lastRead = useRef<Element | null>(null);
  function showEarlier({ currentTarget }: MouseEvent): void {
    // The button sits in the list's last `li`, so the sibling before it is the last notification.
    // It must be noted before the load, because the new rows come in between the two. With ten
    // rows this is the tenth, and the focus later goes to the eleventh.
    lastRead.current = currentTarget.closest("li")?.previousElementSibling ?? null;
    // Unlike `load`, this leaves `status` at "ready", so the list stays mounted and the noted
    // element stays in the document.
    void inbox.loadEarlier();
  }
  // The reader goes on at the first one that came, and not behind the last.
  // biome-ignore lint/correctness/useExhaustiveDependencies: they are there once the list has changed
  useLayoutEffect(() => {
    // Read after React has updated the list and before the browser paints. Rows are keyed by id,
    // so the noted element is still the same row.
    const next = lastRead.current?.nextElementSibling as HTMLElement | null | undefined;
    // Cleared at once, since `items` also changes when something arrives or is marked as read, and
    // that must not move the focus.
    lastRead.current = null;
    // A row with a path has a link, which gets the focus. A row without one takes it itself, which
    // its `tabIndex` of -1 allows. If nothing follows, the focus is left alone.
    (next?.querySelector("a") ?? next)?.focus();
  }, [items]);
  // Used by links, which do the navigating themselves; this only closes the panel and lets the
  // drawer around it close.
  const leave = () => {
    setOpen(false);
    onNavigate();
  };

  return (
    <Popover
      open={open}
      onOpenChange={(next) => {
        setOpen(next);
        // Loads on each opening and not on closing. It starts again with the first page, even if
        // earlier ones were shown before, and this is also how a failed load is retried.
        if (next) void inbox.load();
      }}
      label="Notifications"
      className="notifications"
      trigger={
        <Button
          variant="quiet"
          small
          className="button--icon bell"
          aria-label={unread > 0 ? `Notifications — ${unread} unread` : "Notifications"}
        >
          <SvgIcon of={Bell} small />
          <UnreadCount unread={unread} />
        </Button>
      }
    >
      <PopoverHead title={<>Notifications {unread > 0 && <span className="note">{unread}</span>}</>}>
        {unread > 0 && <LinkButton onClick={() => void inbox.markRead()}>Mark all read</LinkButton>}
      </PopoverHead>
      {status === "loading" && (
        <p className="notifications__empty" role="status">
          Loading notifications…
        </p>
      )}
      {status === "error" && (
        <p className="notifications__empty" role="alert">
          Notifications could not be loaded. Close and reopen to retry.
        </p>
      )}
      {status === "ready" && items.length === 0 && (
        <p className="notifications__empty">
          <SvgIcon of={Bell} /> No notifications yet
        </p>
      )}
      {status === "ready" && items.length > 0 && (
        <ul className="notifications__list">
          {items.map((item) => (
            <NotificationRow
              key={item.id}
              item={item}
              onRead={() => void inbox.markRead(item.id)}
              onFollow={leave}
            />
          ))}
          {hasEarlier && (
            <li className="notifications__earlier">
              <Button small variant="quiet" onClick={showEarlier}>
                Show earlier
              </Button>
            </li>
          )}
        </ul>
      )}
      {showAdvanced && (
        <Link className="notifications__all" to="/app/activity" onClick={leave}>
          Audit log: model calls and data access →
        </Link>
      )}
    </Popover>
  );
}

function NotificationRow({
  item,
  onRead,
  onFollow,
}: {
  item: NotificationItem;
  onRead(): void;
  onFollow(): void;
}) {
  // An empty title falls back to the kind as well, so the link and the description of the "Mark as
  // read" button have words.
  const title = item.title || item.kind;
  return (
    <li className={cx("notification", !item.read && "notification--unread")} tabIndex={-1}>
      <SvgIcon of={notificationGlyph(item.kind)} small />
      <div>
        <strong>
          {item.path ? (
            <Link to={item.path} onClick={onFollow}>
              {title}
            </Link>
          ) : (
            title
          )}
        </strong>
        <p>{rewriteAmounts(item.body)}</p>
        <time className="note" dateTime={item.created_at}>
          {formatRelativeTime(item.created_at)}
        </time>
      </div>
      {!item.read && (
        <IconButton
          label="Mark as read"
          title="Mark as read"
          aria-description={title}
          icon={Check}
          onClick={onRead}
        />
      )}
    </li>
  );
}

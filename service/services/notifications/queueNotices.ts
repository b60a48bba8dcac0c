/** The notices of a queue that people work through, such as the requests for access. */
import { HOUR_MS } from "#common/periods.ts";
import type { ServiceContext } from "../../context.ts";
import type { Notice } from "./notificationRules.ts";
import { createNotifications } from "./notifications.ts";

export function createQueueNotices({ now, use }: ServiceContext, notice: Omit<Notice, "onceKey">) {
  const notifications = use(createNotifications);
  /** Whoever has seen the queue needs another notice of what comes after that. */
  let lookedAt = now();
  return {
    /** Once an hour until somebody looks: the queue says the rest, and a flood must not become one of mails. */
    tell(readers: readonly { readonly id: string }[]): void {
      const onceKey = `${notice.path} ${Math.floor(now() / HOUR_MS)} ${lookedAt}`;
      for (const { id } of readers) notifications.notify(id, { ...notice, onceKey });
    },
    noteLook(): void {
      lookedAt = now();
    },
  };
}

/** Short news at the window's corner. The owner keeps the list and its timers. */
import type { ReactNode } from "react";
import { Notice, type NoticeKind } from "./Notice.tsx";

export interface ToastItem {
  id: string | number;
  kind?: NoticeKind;
  message: ReactNode;
}

export function Toasts({
  items,
  onDismiss,
}: {
  items: readonly ToastItem[];
  onDismiss(id: ToastItem["id"]): void;
}) {
  if (items.length === 0) return null;
  return (
    <div className="toasts">
      {items.map((item) => (
        <Notice key={item.id} role="status" kind={item.kind ?? "info"} onDismiss={() => onDismiss(item.id)}>
          {item.message}
        </Notice>
      ))}
    </div>
  );
}

/** Short notices from anywhere in the app. They go to whoever listens at that moment and are not kept. */

export interface Toast {
  id: string;
  message: string;
  kind: "error" | "warning" | "info" | "success";
}

type Listener = (toast: Toast) => void;

const listeners = new Set<Listener>();

export function notifyToast(message: string, kind: Toast["kind"] = "error"): Toast {
  const toast: Toast = { id: `${Date.now()}-${Math.random().toString(36).slice(2)}`, message, kind };
  for (const listener of listeners) listener(toast);
  return toast;
}

export function subscribeToasts(listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

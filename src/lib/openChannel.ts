/** A line to the other tabs of this browser; null where there is none, and then every tab stays on its own. */
export function openChannel(name: string): BroadcastChannel | null {
  try {
    return new BroadcastChannel(name);
  } catch {
    return null;
  }
}

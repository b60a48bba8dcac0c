/** Tells lists that stay on screen, like the sidebar's, that a conversation was saved, renamed or deleted. */
export const CONVERSATIONS_CHANGED = "corvane:conversations-changed";

export const announceConversationsChanged = (): void =>
  void window.dispatchEvent(new Event(CONVERSATIONS_CHANGED));

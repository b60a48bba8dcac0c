/**
 * Upload limits of the chat: how many files one message may carry, and how large they may be. They travel a third larger
 * and must fit into a turn's `maxBodyBytes` (`common/api/chat.ts`).
 */
export const MIB = 1024 * 1024;

export const ATTACHMENT_LIMITS = {
  maxFiles: 5,
  maxTotalMib: 25,
  /** For one picture or PDF. */
  maxBinaryMib: 5,
} as const;

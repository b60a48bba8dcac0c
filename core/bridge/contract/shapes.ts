/** Shapes that several namespaces or events share. */
import { ARTIFACT_KINDS } from "#common/vocabulary.ts";
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";

export const BROWSER_STATE = object({
  paneVisible: boolean(),
  /** The user has taken over; agents wait. */
  userControl: boolean(),
  url: text(0, 2048),
  tabs: array(object({ tabId: text(0, 128), url: text(0, 2048), title: text(0, 500), active: boolean() }), {
    maxLength: 8,
  }),
  activity: array(
    object({
      at: text(0, 64),
      runId: text(0, 128),
      action: text(0, 64),
      /** The action's arguments as JSON text. */
      args: text(0, 2200),
      outcome: text(0, 64),
      url: text(0, 2048),
    }),
    { maxLength: 50 },
  ),
  /** The runs that have used it, the latest first. */
  runIds: array(text(0, 128), { maxLength: 50 }),
  /** The approval that waits for the user; there is never more than one. */
  prompt: optional(
    object({
      id: text(1, 64),
      kind: literal("site", "action"),
      runId: text(0, 128),
      agentId: text(0, 128),
      url: text(0, 2048),
      label: text(0, 256),
      text: optional(text(0, 20_000)),
      /** Only this one address or action can be approved, and no later one with it. */
      flagged: boolean(),
      /** Milliseconds since 1970. */
      expiresAt: number(),
    }),
  ),
});

export const SHARED_COMMAND_STATE = object({
  vendor: optional(text(1, 64)),
  model: optional(text(1, 128)),
  strategy: text(1, 64),
  /** What a change must name, so that it overwrites nobody else's. */
  revision: number(),
  updatedBy: optional(text(1, 32)),
});

export const SHARED_COMMAND_STATE_RESULT = object({
  state: SHARED_COMMAND_STATE,
  events: array(object({ type: text(0, 64), surface: text(0, 16), at: optional(text(0, 40)) })),
});

/** Of a message in the history. Some ask about a whole book, and go on with it another day. */
export const LONGEST_MESSAGE = 1_000_000;

/** What was said before a question, the oldest first, and as long as the question may be. */
export const EARLIER_MESSAGES = array(
  object({
    role: literal("user", "assistant"),
    content: text(1),
    /** When it was written, where that is known. */
    at: optional(text(0, 50)),
  }),
  { maxLength: 100 },
);

const conversation = {
  id: text(1, 256),
  /** The assistant or client that the conversation came from. */
  tool: text(1, 64),
  title: text(1, 200),
  timestamp: number(),
  source: text(1, 32),
  scope: text(1, 32),
  tier: text(1, 32),
  excerpt: text(0, 280),
  messageCount: number(),
  projectId: optional(text(1, 64)),
  /** It lies in the vault, which paired devices keep equal. */
  shared: optional(boolean()),
};

export const historySummary = object(conversation);

export const historyDetail = object({
  ...conversation,
  messages: array(
    object({
      /** The same on every device. Chats of earlier versions and of other programs have none. */
      id: optional(text(1, 128)),
      role: text(1, 30),
      content: text(0, LONGEST_MESSAGE),
      timestamp: optional(text(0, 50)),
      /** It goes to no model with a later question, such as what the web chat said in private. */
      isPrivate: optional(boolean()),
    }),
    {
      maxLength: 500,
    },
  ),
  truncated: boolean(),
  /** The model on this computer that answered last in it, and goes on with it. */
  localModel: optional(text(1, 256)),
});

export const project = object({
  id: text(1, 64),
  title: text(1, 200),
  systemPrompt: text(0, 32_000),
  memoryScopeIds: array(text(1, 256), { maxLength: 100 }),
  /** Of the pinned conversations, those that are in this computer's history. No other one goes along. */
  pinnedCount: optional(number()),
  preferredVendors: array(text(1, 64), { maxLength: 20 }),
  referenceFileCount: number(),
  connectorCount: number(),
  active: boolean(),
  /** Present when it lies with the account's service, and not only on this computer. */
  synced: optional(boolean()),
  /** Whose members share it. */
  teamName: optional(text(1, 200)),
  updatedAt: optional(text(0, 64)),
});

export const projectPreviewItem = object({
  id: text(1, 256),
  title: text(1, 200),
  tool: text(1, 64),
  timestamp: number(),
  excerpt: text(0, 2000),
  /** Whether it would be added to the conversation. */
  included: boolean(),
  tokenEstimate: number(),
});

export const artifactKind = literal(...ARTIFACT_KINDS);

export const artifactFields = {
  slug: text(1, 120),
  version: text(1, 32),
  kind: artifactKind,
  name: text(1, 160),
  description: text(0, 1000),
  tags: array(text(1, 64), { maxLength: 20 }),
};

const artifactStatus = literal("draft", "published");

export const artifactSummary = object({
  ...artifactFields,
  source: text(1, 40),
  status: artifactStatus,
  owned: boolean(),
  builtin: boolean(),
  /** It lies with the account. */
  synced: optional(boolean()),
  updatedAt: optional(text(0, 64)),
});

export const artifactMutation = object({
  ...artifactFields,
  content: text(1, 100_000),
  status: artifactStatus,
  /** Of the account's artifact as it was opened: an update to an older one is refused. */
  revision: optional(text(1, 100)),
});

/** One step of work that went through several vendors. */
export const toolChainStep = object({
  stepId: text(1, 64),
  role: literal("planner", "executor", "verifier", "critic"),
  vendor: text(1, 64),
  model: text(1, 128),
  actionName: text(1, 128),
  status: literal("completed", "skipped", "confirmation_required", "failed"),
  summary: text(0, 500),
});

export const fileOrFolder = literal("file", "folder");

export const transferDirection = literal("upload", "download");

export const transferRoute = literal("direct", "relay", "unknown");

export const syncState = literal("synced", "syncing", "offline");

/** A share is `incomplete` when the last pass over it left something out. */
export const shareState = literal("synced", "syncing", "offline", "incomplete");

export const syncStatus = object({
  state: syncState,
  deviceCount: number(),
  transport: literal("direct", "relay", "none"),
  removed: optional(boolean()),
  /** The vaults can't be opened at this moment. */
  locked: optional(boolean()),
  damagedFiles: optional(array(text(1))),
  /** What another device sent does not fit here. */
  diskFull: optional(boolean()),
});

/** Why an answered turn was not stored everywhere: it is in no history, or does not reach the other devices. */
export const unsavedTurn = literal("history", "devices", "disk-full");

export const captureMode = literal("active", "paused", "incognito");

export const captureStatus = object({
  mode: captureMode,
  daemonState: literal("unavailable", "stopped", "running", "degraded"),
  sourceCount: number(),
  healthySourceCount: number(),
});

export const runnerFields = {
  state: literal("unavailable", "offline", "online", "busy", "sleeping", "disconnected"),
  activeRuns: number(),
  message: text(0, 200),
};

/** One request that left this computer. */
export const traceFields = {
  id: text(1),
  timestamp: text(1),
  /** The host that was contacted. */
  destination: text(1),
  /** Private: a model vendor that private mode calls directly. */
  plane: literal("private", "cloud"),
  summary: text(1),
  preview: optional(text()),
};

export const collaborationId = text(8, 64);

export const whiteboardUpdate = text(1, 1_400_000);

export const roomEntry = object({
  id: collaborationId,
  authorId: text(0, 128),
  authorName: optional(text(0, 160)),
  kind: text(0, 32),
  content: text(0, 20_000),
  createdAt: optional(text(0, 64)),
  editedAt: optional(text(0, 64)),
  canvas: optional(object({ x: number(), y: number() })),
});

export const TURN_USAGE = object({
  inputTokens: number(),
  outputTokens: number(),
  costUsd: number(),
  /** A model's price is not known, so `costUsd` is an estimate. Older answers have 0 there. */
  costUnknown: optional(boolean()),
  latencyMs: number(),
});

/** Room for every file, pinned memory and recalled conversation that a turn can carry. */
export const MAX_SOURCES = 200;

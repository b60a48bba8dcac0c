/** What the message list hands to each message. */
import type { ModelPin } from "#common/chat/wire.ts";
import type { PrivacyMode } from "../../../lib/api/privacyMode.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import type { Hint, HintResult, RewriteResult } from "./api.ts";

export interface HintAction {
  hint: Hint;
  result: HintResult;
  /** The hint's place in its row, from 1. */
  position: number;
}

export interface MessageItemProps {
  msg: ChatMessage;
  /** The composer's present mode. Outside `smart` nothing is offered that sends a text to the service unasked. */
  privacyMode: PrivacyMode;
  /** To find the prompt of this reply. */
  allMessages: readonly ChatMessage[];
  isStreaming?: boolean | undefined;
  /** What the catalogue calls the answering model. */
  modelName?: string | undefined;
  /** By vendor and id, as "openai:gpt-4o". */
  modelNames?: ReadonlyMap<string, string> | undefined;
  /** Tokens and cost stand in a line of their own below the answer. */
  showsCost?: boolean | undefined;
  chatDesign?: string | undefined;
  /** The model of the reply before, when it differs. */
  switchedFrom?: ModelPin | null | undefined;
  excludeVendor?: string | null | undefined;
  verifying?: boolean | undefined;
  onRetry?: (() => void) | undefined;
  /** Of an error: lets the other model answer that it names. */
  onAskOther?: (() => void) | undefined;
  /** Lets the model go on where its answer reached the length limit. */
  onContinue?: (() => void) | undefined;
  /** Of a comparison: that model answers from here on. */
  onContinueWith?: ((pin: ModelPin) => void) | undefined;
  /** Null asks for a new plan with the same model. */
  onTryAnother?: ((pin: ModelPin | null) => void) | undefined;
  onRerunVerification?: (() => void) | undefined;
  onOpenTrace?: (() => void) | undefined;
  onRewrite?: ((result: Partial<RewriteResult>) => void) | undefined;
  onHintAction?: ((action: HintAction) => void) | undefined;
}

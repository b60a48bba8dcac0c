/** The service's one sentence model. It starts with the first text that somebody embeds. */
import { createSentenceModel, type SentenceModel } from "#node/recall/sentenceModel.ts";
import type { ServiceContext } from "../../context.ts";

export function createSentences({ config, log, onClose }: ServiceContext): Pick<SentenceModel, "embed"> {
  const model = config.sentenceModel ?? createSentenceModel({ log });
  onClose(() => model.close());
  return model;
}

/** Whether a model may read a turn, and can: its files, and all of its text. */
import { describeCandidate, modelOf } from "#node/models/askModels.ts";
import { canRead, describeKind } from "#node/models/readableFiles.ts";
import { describeModel, type ModelRef } from "#node/vendors/catalogue.ts";
import type { MediaFile } from "#node/vendors/messages.ts";
import { type Refusal, refuse } from "../../../errors.ts";
import { isFree, type KeyedCandidate } from "../models.ts";
import type { Turn } from "../types.ts";
import { estimateFixedTokens } from "./turnSize.ts";

export const canReadAll = (files: readonly MediaFile[], candidate: KeyedCandidate) =>
  files.every((file) => canRead(modelOf(candidate), file));

/** The first of the turn's own files that the model cannot read. */
export const findUnreadable = ({ mediaFiles = [] }: Turn, candidate: KeyedCandidate): MediaFile | undefined =>
  mediaFiles.find((file) => !file.isEarlier && !canRead(modelOf(candidate), file));

/** Free models get no question that is not for Smart. */
export const isPrivateEnough = ({ privacyMode }: Turn, model: ModelRef): boolean =>
  privacyMode === "smart" || !isFree(model);

export function requirePrivate(turn: Turn, model: ModelRef): void {
  if (!isPrivateEnough(turn, model))
    throw refuse(
      403,
      "free_model_not_private",
      `Free models are disabled in ${turn.privacyMode} mode. Pick another model.`,
    );
}

/** Why the model cannot read the turn. */
export function findMisfit(turn: Turn, candidate: KeyedCandidate, characters: number): Refusal | undefined {
  const model = modelOf(candidate);
  const unreadable = findUnreadable(turn, candidate);
  if (unreadable)
    return refuse(
      400,
      "files_not_supported",
      `${describeCandidate(candidate)} cannot read ${describeKind(unreadable)}. Pick another model, or remove the file.`,
    );
  if (
    estimateFixedTokens(turn, model, characters) >
    (describeModel(model).contextWindow ?? Number.POSITIVE_INFINITY)
  )
    return refuse(
      413,
      "too_long",
      `This is more text than ${describeCandidate(candidate)} can read. Send less, or pick another model.`,
    );
  return undefined;
}

export function requireFit(turn: Turn, candidate: KeyedCandidate, characters: number): void {
  requirePrivate(turn, modelOf(candidate));
  const misfit = findMisfit(turn, candidate, characters);
  if (misfit) throw misfit;
}

/** Those that can read the question with all files of the conversation, else the question at least, else anybody. */
export function preferFitting<C extends KeyedCandidate>(
  turn: Turn,
  ranked: readonly C[],
  characters: number,
): readonly C[] {
  const fitting = ranked.filter((candidate) => !findMisfit(turn, candidate, characters));
  const seeing = fitting.filter((candidate) => canReadAll(turn.mediaFiles ?? [], candidate));
  return [seeing, fitting].find(({ length }) => length > 0) ?? ranked;
}

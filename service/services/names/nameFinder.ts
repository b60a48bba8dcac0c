/**
 * Finds the people, organisations and places that a text names, with the model that the browser's Private mode uses. An
 * operator puts its files into a folder; without one this is unavailable.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { isWellKnown, type NamedEntity } from "#common/redaction/names/namedEntity.ts";
import { createModelThread } from "#node/modelThread.ts";
import type { ServiceContext } from "../../context.ts";

export interface Name {
  readonly group: string;
  readonly word: string;
}

/** Long texts go in pieces, so that those of others come in between. */
const PIECE_LENGTH = 8_000;
/** The earlier messages of a conversation come again with every question. */
const KEPT_PIECES = 5_000;
const GROUPS = ["PER", "ORG", "LOC"];

/** Cuts between words, as far as there are any. */
function* cutIntoPieces(text: string) {
  for (let start = 0; start < text.length; ) {
    const rest = text.slice(start, start + PIECE_LENGTH);
    const end = start + PIECE_LENGTH < text.length ? rest.lastIndexOf(" ") + 1 || PIECE_LENGTH : rest.length;
    yield rest.slice(0, end);
    start += end;
  }
}

const toNames = (entities: readonly NamedEntity[]): Name[] =>
  entities
    .filter((entity) => GROUPS.includes(entity.entity_group) && !isWellKnown(entity))
    .map(({ entity_group, word }) => ({ group: entity_group, word: word.trim() }))
    .filter(({ word }) => word.length > 1);

export function createNameFinder({ config, log, onClose }: ServiceContext) {
  const folder = config.env.CORVANE_NAME_MODEL ?? "";
  const model = createModelThread<NamedEntity[]>({
    script: [import.meta.url, "nameWorker"],
    label: "The model that finds names",
    workerData: folder,
    log,
  });
  onClose(model.close);
  const kept = new Map<string, readonly Name[]>();

  async function findInPiece(piece: string): Promise<readonly Name[]> {
    const key = createHash("sha256").update(piece).digest("base64");
    const names = kept.get(key) ?? toNames(await model.run(piece));
    // The one that was used last goes last.
    kept.delete(key);
    kept.set(key, names);
    for (const oldest of kept.keys()) {
      if (kept.size <= KEPT_PIECES) break;
      kept.delete(oldest);
    }
    return names;
  }

  return {
    isAvailable: (): boolean => folder !== "" && existsSync(join(folder, "config.json")),
    /** Yields what each piece of the text names, so that the caller can stop in between. */
    async *find(text: string): AsyncGenerator<readonly Name[]> {
      for (const piece of cutIntoPieces(text)) if (piece.trim()) yield await findInPiece(piece);
    },
  };
}

/**
 * After a damaged database was set aside: the user's privacy settings went with it, so the strictest ones hold, and
 * the window tells of it, until the user has chosen others or these.
 */
import { findDamagedDatabase } from "#node/database.ts";
import { STRICTEST_SETTINGS } from "#node/privacySettings.ts";
import type { Documents } from "./documents.ts";
import type { Privacy } from "./privacy.ts";

const LOST_DATA = "lost-data";

interface Known {
  /** Empty while nothing was ever set aside. */
  readonly path: string;
  readonly isConfirmed: boolean;
}

export type LostData = ReturnType<typeof createLostData>;

export function createLostData(options: {
  documents: Documents;
  folder: string;
  privacy: Pick<Privacy, "changeOwn">;
}) {
  const { documents, folder, privacy } = options;
  const known = () => documents.get<Known>(LOST_DATA, { path: "", isConfirmed: true });

  const path = findDamagedDatabase(folder);
  if (path && path !== known().path) {
    // In this order, a crash in between makes the next start do both again.
    privacy.changeOwn(STRICTEST_SETTINGS);
    documents.set(LOST_DATA, { path, isConfirmed: false });
  }

  return {
    wasDataLost: path !== undefined,

    /** Where the old data lies, while the user has not yet chosen privacy settings anew. */
    unconfirmed(): { dataSetAside?: string } {
      const { path, isConfirmed } = known();
      return isConfirmed ? {} : { dataSetAside: path };
    },
    confirm(): void {
      if (!known().isConfirmed) documents.set(LOST_DATA, { ...known(), isConfirmed: true });
    },
  };
}

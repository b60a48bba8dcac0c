/** The share methods of the bridge: a path is shared only when the user chose it, and never one with credentials. */
import { resolve } from "node:path";
import { isSensitivePath } from "#node/sensitivePaths.ts";
import type { Payload } from "../bridge/contract.ts";
import { ShareError } from "../files/errors.ts";
import type { FolderSync } from "../files/folderSync.ts";
import { MY_DEVICES, type SharesStore } from "../files/sharesStore.ts";
import { holdsReceived, isReceived } from "../paths.ts";

export interface SharesProviderOptions {
  readonly store: SharesStore;
  readonly folderSync?: Pick<FolderSync, "answerMissing">;
  /** Whether the user chose this path in the native dialog since the application started. */
  readonly isPathApproved?: (path: string) => boolean;
}

export function createSharesProvider({
  store,
  folderSync,
  isPathApproved = () => false,
}: SharesProviderOptions) {
  return {
    listShares: () => store.listShares(),
    getShareStatus: ({ shareId }: Payload<"files.getShareStatus">) => store.getShareStatus(shareId),
    getShare: ({ shareId }: Payload<"files.getShare">) => store.getShare(shareId),
    async createShare({ path, ...access }: Payload<"files.createShare">) {
      const absolutePath = resolve(path);
      if (!isPathApproved(absolutePath))
        throw new ShareError(
          "PATH_NOT_SELECTED",
          "Choose the file or folder in the picker before sharing it.",
        );
      if (isSensitivePath(absolutePath))
        throw new ShareError(
          "SENSITIVE_PATH",
          "That location holds credentials or system files and cannot be shared.",
        );
      // Two devices that gave each other what they have from each other would never come to an end.
      if (access.withHandle === MY_DEVICES && (isReceived(absolutePath) || holdsReceived(absolutePath)))
        throw new ShareError(
          "HOLDS_RECEIVED",
          "“Corvane” in your home folder has what your other devices share with this one. Choose something that lies elsewhere and does not contain it. To share some of it, copy that to another place first.",
        );
      return store.createShare({ absolutePath, ...access });
    },
    updateShareMember: ({ clearExpiry, ...change }: Payload<"files.updateShareMember">) =>
      store.updateMember({ ...change, expiresAt: clearExpiry ? null : change.expiresAt }),
    removeShareMember: (member: Payload<"files.removeShareMember">) => store.removeMember(member),
    removeShare: ({ shareId }: Payload<"files.removeShare">) => store.removeShare(shareId),
    answerMissing({ shareId, remove }: Payload<"files.answerMissing">) {
      folderSync?.answerMissing(shareId, remove);
      store.setMissing(shareId, undefined);
      return { answered: true };
    },
    listTransfers: () => store.listTransfers(),
  };
}

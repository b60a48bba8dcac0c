/** The vault dialogs for pages that rarely show them: their code comes when it is needed. */
import { lazyPart } from "../lazyPage.ts";

export const VaultSetupNeededDialog = lazyPart(async () => ({
  default: (await import("./VaultSetupNeededDialog.tsx")).VaultSetupNeededDialog,
}));

/** The vault dialogs for pages that rarely show them: their code comes when it is needed. */
import { lazy } from "react";

export const VaultSetupNeededDialog = lazy(async () => ({
  default: (await import("./VaultSetupNeededDialog.tsx")).VaultSetupNeededDialog,
}));

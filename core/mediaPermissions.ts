/** The window may use the microphone, for dictation; never the camera or the screen. */
import type { Session } from "./shell/types.ts";

export function installMediaPermissionPolicy(session: Session): Promise<void> {
  return session.setPermissions(
    (permission, media) =>
      permission !== "media" || (media.length > 0 && media.every((kind) => kind === "audio")),
  );
}

/** The user's picture beside their name; pressing it chooses another. */
import { useRef, useState } from "react";
import { Avatar, LinkButton, localStore, useAction } from "#ui/index.ts";
import { drawPicture } from "../../../lib/pictures.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { savePreferences } from "../api.ts";
import { ErrorLine } from "../parts/index.ts";

/** The picture comes with every load of the preferences and shares local storage with everything else. */
const LONGEST_SIDE = 256;

/**
 * Whatever goes wrong while drawing, the user gets one readable message, which `run` in
 * ProfilePicture passes on to the error line. A browser that can't encode WebP makes `toDataURL`
 * return a PNG instead.
 */
async function toSmallDataUrl(file: File): Promise<string> {
  const canvas = await drawPicture(file, LONGEST_SIDE).catch(() => {
    throw new Error("That file could not be read as a picture.");
  });
  return canvas.toDataURL("image/webp", 0.9);
}

/**
 * The picture from the preferences comes first, and the copy in local storage stands in when they
 * have none. This is decided once, on mounting; after that only `change` sets the picture.
 */
export function ProfilePicture({ stored }: { stored: string | undefined }) {
  const user = authStore((state) => state.user);
  // The user's ID is part of the key, so that accounts sharing a browser don't get each other's
  // pictures.
  const storageKey = `dw_avatar_${user?.id}`;
  const [picture, setPicture] = useState(() => stored ?? localStore.get(storageKey));
  const { error, run } = useAction();
  const picker = useRef<HTMLInputElement>(null);
  const name = user?.name || user?.email?.split("@")[0] || "Account";
  // Destructuring takes the first whole character of the text, so a name that starts with an emoji
  // isn't cut in the middle of it.
  const [initial = "U"] = user?.name || user?.email || "U";

  // The service comes first: if it refuses the picture, the one on the screen and the local copy
  // both stay as they were.
  const change = async (file: File) => {
    const url = await toSmallDataUrl(file);
    await savePreferences({ avatar_data_url: url });
    setPicture(url);
    localStore.set(storageKey, url);
    // Browsers don't fire a `storage` event in the window that wrote the value, so other parts of
    // this page need an event of their own to learn of the new picture.
    window.dispatchEvent(new CustomEvent("dw:avatar-updated", { detail: { userId: user?.id, url } }));
  };
  const choose = () => picker.current?.click();

  return (
    <>
      <div className="profile-head">
        <button type="button" className="profile-picture" title="Click to change photo" onClick={choose}>
          <Avatar name={name} initials={initial.toUpperCase()} src={picture} size={64} />
          <span className="profile-picture__change" aria-hidden="true">
            Change
          </span>
        </button>
        <div>
          <p className="named">{name}</p>
          <p className="note">{user?.email}</p>
          <LinkButton onClick={choose}>Upload photo</LinkButton>
        </div>
        <input
          ref={picker}
          type="file"
          accept="image/*"
          hidden
          onChange={({ target }) => {
            const file = target.files?.[0];
            // Without this, choosing the same file again, say after a failed upload, would fire no
            // change event. The file must be taken out first, because clearing the value empties
            // `files` too.
            target.value = "";
            if (file) void run(() => change(file));
          }}
        />
      </div>
      <ErrorLine text={error} />
    </>
  );
}

/** A person's picture, or initials when there is none or it fails to load. It stands beside the name, so it is silent. */
import { type CSSProperties, useState } from "react";
import { cx } from "./helpers/cx.ts";
import "./styles/avatar.css";

export interface AvatarProps {
  name: string;
  src?: string | null | undefined;
  /** By default the first letters of the name's first two words. */
  initials?: string;
  /** The person's own colour, as the ground for white letters. */
  color?: string;
  /** In pixels. */
  size?: number;
}

function initialsOf(name: string): string {
  const words = name.trim().split(/\s+/).slice(0, 2);
  return (
    words
      .map((word) => [...word][0])
      .join("")
      .toUpperCase() || "?"
  );
}

export function Avatar({ name, src, initials, color, size = 28 }: AvatarProps) {
  const [failedSrc, setFailedSrc] = useState<string>();
  const picture = src && src !== failedSrc ? src : undefined;
  return (
    <span
      className={cx("avatar", color && "avatar--colored")}
      style={{ "--size": `${size}px`, "--color": color } as CSSProperties}
      data-drawn={picture ? undefined : (initials ?? initialsOf(name))}
      aria-hidden="true"
    >
      {picture && (
        <img src={picture} alt="" referrerPolicy="no-referrer" onError={() => setFailedSrc(picture)} />
      )}
    </span>
  );
}

/** A persona's avatar, and the grid from which one is chosen. */
import { useMemo } from "react";
import { cx } from "#ui/index.ts";
import { PERSONA_AVATARS, renderAvatarSvg } from "./avatars.ts";

export interface PersonaAvatarProps {
  /**
   * `null` and an unknown id both draw the default design.
   */
  avatarRef: string | null;
  size?: number;
  className?: string;
}

export function PersonaAvatar({ avatarRef, size = 40, className }: PersonaAvatarProps) {
  // The text is built again when the design or the size changes; other renders reuse the same
  // object.
  const markup = useMemo(() => ({ __html: renderAvatarSvg(avatarRef, size) }), [avatarRef, size]);
  return (
    <span
      className={cx("persona-avatar", className)}
      style={{ inlineSize: size, blockSize: size }}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: the text holds only the table's values and numbers
      dangerouslySetInnerHTML={markup}
    />
  );
}

export interface AvatarPickerProps {
  /**
   * Compared with the design ids as it stands, so an id that is not in the table leaves every
   * button unpressed.
   */
  selected: string;
  /**
   * Also called for the design that is already selected.
   */
  onSelect(designId: string): void;
  size?: number;
}

/**
 * Each button shows its drawing alone, so its name comes from the label and its state from
 * `aria-pressed`.
 */
export function AvatarPicker({ selected, onSelect, size = 36 }: AvatarPickerProps) {
  return (
    <div className="persona-picker">
      {PERSONA_AVATARS.map(({ id, label }) => (
        <button
          key={id}
          type="button"
          title={label}
          aria-label={label}
          aria-pressed={id === selected}
          onClick={() => onSelect(id)}
        >
          <PersonaAvatar avatarRef={id} size={size} />
        </button>
      ))}
    </div>
  );
}

/** A button that shows only an icon, named for screen readers by `label`. */

import { Button, type ButtonProps } from "./Button.tsx";
import { cx } from "./helpers/cx.ts";
import { type LucideIcon, SvgIcon } from "./SvgIcon.tsx";

export interface IconButtonProps extends Omit<ButtonProps, "children" | "busy"> {
  /** The accessible name: an icon never stands alone. */
  label: string;
  icon: LucideIcon;
}

export function IconButton({
  label,
  icon,
  variant = "quiet",
  small = true,
  className,
  ...rest
}: IconButtonProps) {
  return (
    <Button
      aria-label={label}
      {...rest}
      variant={variant}
      small={small}
      className={cx("button--icon", className)}
    >
      <SvgIcon of={icon} small />
    </Button>
  );
}

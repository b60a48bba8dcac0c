/**
 * A masked field for an API key. Into a password field, browsers put the password with which their user signs in here, and
 * afterwards they offer to save the key in its place.
 */
import type { ComponentProps } from "react";
import { cx } from "#ui/index.ts";
import "./KeyInput.css";

export const KeyInput = ({ className, ...input }: ComponentProps<"input">) => (
  <input
    {...input}
    type="text"
    className={cx("input key-input", className)}
    autoComplete="off"
    autoCapitalize="none"
    autoCorrect="off"
    spellCheck={false}
  />
);

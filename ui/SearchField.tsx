/** A search input with its icon. */

import { Search } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { cx } from "./helpers/cx.ts";
import { SvgIcon } from "./SvgIcon.tsx";

export interface SearchFieldProps extends Omit<ComponentProps<"input">, "type" | "onChange"> {
  /** The accessible name. */
  label: string;
  onType(text: string): void;
  large?: boolean;
  /** Stands at the end of the line: a key cap, a button that clears. */
  end?: ReactNode;
}

export function SearchField({ label, onType, large = false, end, className, ...input }: SearchFieldProps) {
  return (
    <div className={cx("search", large && "search--l", className)}>
      <SvgIcon of={Search} small={!large} />
      <input
        type="search"
        dir="auto"
        aria-label={label}
        {...input}
        onChange={(event) => onType(event.target.value)}
      />
      {end}
    </div>
  );
}

/** A short text with a line icon before it. */
import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import { SvgIcon } from "#ui/index.ts";
import "./IconLabel.css";

export function IconLabel({ icon, children }: { icon: LucideIcon | undefined; children: ReactNode }) {
  return (
    <span className="icon-label">
      {icon && <SvgIcon of={icon} small />}
      {children}
    </span>
  );
}

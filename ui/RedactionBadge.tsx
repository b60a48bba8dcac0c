/** Stands where something was hidden from a model. */
import { Lock } from "lucide-react";
import { SvgIcon } from "./SvgIcon.tsx";

export function RedactionBadge({ type }: { type: string }) {
  return (
    <span className="redacted" title={`Hidden: ${type}`}>
      <SvgIcon of={Lock} small />
      {type}
    </span>
  );
}

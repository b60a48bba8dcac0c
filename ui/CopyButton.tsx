/** Copies a text, and says so for a while, but only when the clipboard took it. */
import { Check, Copy } from "lucide-react";
import { Button, type ButtonProps } from "./Button.tsx";
import { copyText } from "./copyText.ts";
import { useFlash } from "./hooks/useFlash.ts";
import { IconButton } from "./IconButton.tsx";

export interface CopyButtonProps extends Omit<ButtonProps, "onClick" | "children" | "busy"> {
  text: string | (() => string);
  label?: string;
  copiedLabel?: string;
  copiedMs?: number;
  /** For screen readers, where the labels say too little. */
  names?: readonly [idle: string, copied: string];
  /** The labels then only name the button. */
  iconOnly?: boolean;
  onCopied?(): void;
}

export function CopyButton({
  text,
  label = "Copy",
  copiedLabel = "Copied!",
  copiedMs = 2000,
  names,
  iconOnly = false,
  onCopied,
  ...button
}: CopyButtonProps) {
  const [copied, setCopied] = useFlash(copiedMs);
  const copy = async () => {
    const succeeded = await copyText(typeof text === "string" ? text : text());
    setCopied(succeeded);
    if (succeeded) onCopied?.();
  };
  const shown = copied ? copiedLabel : label;
  if (iconOnly)
    return <IconButton label={shown} title={shown} icon={copied ? Check : Copy} {...button} onClick={copy} />;
  return (
    <Button small aria-live="polite" aria-label={names?.[copied ? 1 : 0]} {...button} onClick={copy}>
      {shown}
    </Button>
  );
}

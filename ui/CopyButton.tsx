/** Copies a text, and says so for a while, but only when the clipboard took it. */
import type { MouseEvent } from "react";
import { Button, type ButtonProps } from "./Button.tsx";
import { copyText } from "./helpers/copyText.ts";
import { useFlash } from "./hooks/useFlash.ts";

export interface CopyButtonProps extends Omit<ButtonProps, "onClick" | "children" | "busy"> {
  text: string | (() => string);
  /** The same for mails and documents, where Markdown would show its signs. */
  html?: (button: Element) => string | undefined;
  label?: string;
  copiedLabel?: string;
  copiedMs?: number;
  /** For screen readers, where the labels say too little. */
  names?: readonly [idle: string, copied: string];
}

export function CopyButton({
  text,
  html,
  label = "Copy",
  copiedLabel = "Copied!",
  copiedMs = 2000,
  names,
  ...button
}: CopyButtonProps) {
  const [copied, setCopied] = useFlash(copiedMs);
  const copy = async ({ currentTarget }: MouseEvent<HTMLButtonElement>) =>
    setCopied(await copyText(typeof text === "string" ? text : text(), html?.(currentTarget)));
  return (
    <Button small aria-live="polite" aria-label={names?.[copied ? 1 : 0]} {...button} onClick={copy}>
      {copied ? copiedLabel : label}
    </Button>
  );
}

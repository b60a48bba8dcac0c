/** A place to drop files on, which opens the file chooser by click or keyboard. */
import { Upload } from "lucide-react";
import type { ReactNode } from "react";
import { cx } from "./helpers/cx.ts";
import { useFileDrop } from "./hooks/useFileDrop.ts";
import { SvgIcon } from "./SvgIcon.tsx";
import "./styles/fileDrop.css";

export interface FileDropProps {
  title: ReactNode;
  note?: ReactNode;
  /** Filters the chooser only: a dropped file can be of any kind. */
  accept?: string;
  disabled?: boolean;
  onFile?(file: File): void;
  /** In place of `onFile`: takes several at once. */
  onFiles?(files: File[]): void;
}

export function FileDrop({ title, note, accept, disabled = false, onFile, onFiles }: FileDropProps) {
  const take = (files: File[]) => {
    if (!files[0] || disabled) return;
    onFile?.(files[0]);
    onFiles?.(files);
  };
  const { isOver, dropProps } = useFileDrop(take);
  return (
    <label className={cx("file-drop", isOver && !disabled && "file-drop--over")} {...dropProps}>
      <input
        className="unseen"
        type="file"
        accept={accept}
        multiple={onFiles !== undefined}
        disabled={disabled}
        onChange={({ target }) => {
          take([...(target.files ?? [])]);
          // Otherwise choosing the same file again would not count as a change.
          target.value = "";
        }}
      />
      <span aria-hidden="true">
        <SvgIcon of={Upload} />
      </span>
      <strong>{title}</strong>
      {note && <span className="note">{note}</span>}
    </label>
  );
}

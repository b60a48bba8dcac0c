/** A file chooser that a button or a menu opens. */
import { useRef } from "react";

export interface FilePickerOptions {
  readonly accept?: string | undefined;
  readonly multiple?: boolean;
}

/** Render `input` anywhere. */
export function useFilePicker(
  { accept, multiple = false }: FilePickerOptions,
  onFiles: (files: File[]) => void,
) {
  const ref = useRef<HTMLInputElement>(null);
  const input = (
    <input
      ref={ref}
      type="file"
      hidden
      accept={accept}
      multiple={multiple}
      onChange={({ target }) => {
        const files = [...(target.files ?? [])];
        // So that the same file can be chosen again.
        target.value = "";
        if (files.length > 0) onFiles(files);
      }}
    />
  );
  return { input, open: () => ref.current?.click() };
}

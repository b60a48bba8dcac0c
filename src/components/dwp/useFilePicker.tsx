/** A file chooser that a button or a menu opens, and that hands over the chosen file's text. */
import { useRef } from "react";

/** Render `input` anywhere. */
export function useFilePicker(accept: string | undefined, onText: (text: string) => void) {
  const ref = useRef<HTMLInputElement>(null);
  const input = (
    <input
      ref={ref}
      type="file"
      hidden
      accept={accept}
      onChange={({ target }) => {
        void target.files?.[0]?.text().then(onText);
        // So that the same file can be chosen again.
        target.value = "";
      }}
    />
  );
  return { input, open: () => ref.current?.click() };
}

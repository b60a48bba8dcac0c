/** Picks a YAML file. It is reset after each choice, so that the same file can be chosen again. */
import { cx } from "#ui/index.ts";

export function ImportRoutine({ busy, onImport }: { busy: boolean; onImport(file: File): void }) {
  return (
    <label className={cx("button", "button--s", "import-routine")}>
      {busy ? "Importing…" : "Import YAML"}
      <input
        type="file"
        accept=".yml,.yaml,text/yaml,text/plain"
        disabled={busy}
        onChange={(event) => {
          const file = event.target.files?.[0];
          event.target.value = "";
          if (file) onImport(file);
        }}
      />
    </label>
  );
}

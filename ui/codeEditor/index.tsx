/** A YAML editor. Its library loads when the first one is shown. */
import { lazy, Suspense } from "react";
import { LoadingState } from "../LoadingState.tsx";
import type { EditorProps } from "./Editor.tsx";
import "./codeEditor.css";

const Editor = lazy(() => import("./Editor.tsx"));

export interface CodeEditorProps extends EditorProps {
  /** In pixels. */
  height?: number;
}

export function CodeEditor({ height = 320, ...editor }: CodeEditorProps) {
  return (
    <div className="code-editor" style={{ blockSize: height }}>
      <Suspense fallback={<LoadingState label="Loading editor…" />}>
        <Editor {...editor} />
      </Suspense>
    </div>
  );
}

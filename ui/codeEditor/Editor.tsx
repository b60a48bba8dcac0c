/** Binds CodeMirror to a value that the page holds. Tab is left to the page, so the keyboard is never trapped. */
import { yaml } from "@codemirror/lang-yaml";
import { syntaxHighlighting } from "@codemirror/language";
import { Annotation, Compartment, EditorState, type Extension, Transaction } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { classHighlighter } from "@lezer/highlight";
import { minimalSetup } from "codemirror";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { YamlSchema } from "./yamlSchema.ts";

export interface EditorProps {
  /** The accessible name. */
  label: string;
  value: string;
  /** Gets the whole text after each of the user's edits, and not when the page changes `value`. */
  onChange?: ((text: string) => void) | undefined;
  readOnly?: boolean | undefined;
  /** Gives completion, hover texts and marks. Keep it the same object between renders. */
  schema?: YamlSchema | undefined;
}

const fromPage = Annotation.define<true>();
const settings = new Compartment();
const schemaSupport = new Compartment();

/** Escape that closes the completion list must not close a dialog around the editor too. */
function keepHandledEscape(event: KeyboardEvent): void {
  if (event.key === "Escape" && event.defaultPrevented) event.stopPropagation();
}

export default function Editor({ label, value, onChange, readOnly = false, schema }: EditorProps) {
  const host = useRef<HTMLDivElement>(null);
  const [view, setView] = useState<EditorView>();
  const latest = useRef({ value, onChange });
  latest.current = { value, onChange };

  useLayoutEffect(() => {
    const created = new EditorView({
      doc: latest.current.value,
      extensions: [
        minimalSetup,
        yaml(),
        syntaxHighlighting(classHighlighter),
        EditorView.lineWrapping,
        settings.of([]),
        schemaSupport.of([]),
        EditorView.updateListener.of(({ transactions, state }) => {
          if (transactions.some((one) => one.docChanged && !one.annotation(fromPage)))
            latest.current.onChange?.(state.doc.toString());
        }),
      ],
    });
    created.dom.addEventListener("keydown", keepHandledEscape);
    host.current?.append(created.dom);
    setView(created);
    return () => created.destroy();
  }, []);

  useLayoutEffect(() => {
    if (!view || view.state.doc.eq(view.state.toText(value))) return;
    view.dispatch({
      changes: { from: 0, to: view.state.doc.length, insert: value },
      annotations: [fromPage.of(true), Transaction.addToHistory.of(false)],
    });
  }, [view, value]);

  useLayoutEffect(() => {
    const attributes = EditorView.contentAttributes.of({ "aria-label": label, tabindex: "0" });
    view?.dispatch({ effects: settings.reconfigure([EditorState.readOnly.of(readOnly), attributes]) });
  }, [view, label, readOnly]);

  useEffect(() => {
    if (!view || !schema) return;
    let isCurrent = true;
    const install = (extension: Extension) => {
      if (isCurrent) view.dispatch({ effects: schemaSupport.reconfigure(extension) });
    };
    import("./yamlSchema.ts")
      .then(({ schemaExtensions }) => install(schemaExtensions(schema)))
      // Without the schema's help it is still an editor.
      .catch(() => {});
    return () => {
      install([]);
      isCurrent = false;
    };
  }, [view, schema]);

  return <div className="code-editor__host" ref={host} />;
}

/** The technical side of an error, out of sight until somebody wants it. */
import { type ReactNode, useState } from "react";
import { Button } from "#ui/index.ts";

/**
 * `before` and `children` share the toggle's row, to its left and right in reading order. The text
 * is in the document only while shown, and an undefined `text` then gives an empty block.
 */
export function ErrorDetails({
  text,
  before,
  children,
}: {
  text: string | undefined;
  before?: ReactNode;
  children?: ReactNode;
}) {
  const [shown, setShown] = useState(false);
  return (
    <>
      <div className="error-details__buttons">
        {before}
        <Button variant="quiet" aria-expanded={shown} onClick={() => setShown(!shown)}>
          {shown ? "Hide technical details" : "Show technical details"}
        </Button>
        {children}
      </div>
      {shown && <pre className="error-details__text">{text}</pre>}
    </>
  );
}

/** Terms of Service. */
import { PageToCome } from "../PageToCome.tsx";

/**
 * Brings its own main element, as it does not use LegalPageShell.
 */
export default function TermsOfService() {
  return (
    <main>
      <PageToCome title="Terms of Service" />
    </main>
  );
}

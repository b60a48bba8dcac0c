/** The three assistants whose notes can be imported, each with what is here of them. */
import { Link } from "react-router";
import { pluralize } from "#common/text.ts";
import { Mark, useLoad } from "#ui/index.ts";
import { getVendorStatus, NO_VENDOR_MEMORY } from "../../../lib/memory/vendorMemory.ts";
import { Section } from "../parts.tsx";

/**
 * Each `id` is also the key under which the loaded status holds that assistant's numbers, so it
 * must match what `getVendorStatus` returns. `name` also picks the mark.
 */
const ASSISTANTS = [
  { id: "openai", name: "ChatGPT", label: "OpenAI" },
  { id: "anthropic", name: "Claude", label: "Anthropic" },
  { id: "google", name: "Gemini", label: "Google" },
] as const;

/**
 * The list comes from the constant and not from the answer, so all three rows stand there from the
 * start and only their numbers are filled in.
 */
export function VendorMemoryCards() {
  const { data: status } = useLoad(getVendorStatus);
  return (
    <Section
      title="Bring in memory from other assistants"
      text={`Imported items are kept apart until you decide that they are worth remembering. ${NO_VENDOR_MEMORY}`}
      action={<Link to="/app/memory/imports">See imported items →</Link>}
    >
      <ul className="ruled-list">
        {ASSISTANTS.map(({ id, name, label }) => {
          // Until the status is there, or if it has no entry for this id, the row reads as 0 items
          // and leaves out the date.
          const { count = 0, last_sync = null } = status?.[id] ?? {};
          return (
            <li key={id}>
              <Mark of={name} />
              <div className="ruled-list__main">
                <p className="row">
                  <strong>{name}</strong>
                  <span className="note">{label}</span>
                </p>
                <p className="note">
                  {pluralize(count, "item")}
                  {last_sync && ` · Last updated ${new Date(last_sync).toLocaleDateString()}`}
                </p>
              </div>
            </li>
          );
        })}
      </ul>
    </Section>
  );
}

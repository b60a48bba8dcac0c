/** Lists what the app stores in a browser, and leads back to the choice. */
import { Link } from "react-router";
import { cx, LinkButton } from "#ui/index.ts";
import { listMeasurement } from "../../lib/consent/measurement.ts";
import { consentGlobals } from "./ConsentBanner.tsx";

/**
 * Ties the inventory to the sections: a row appears under the section whose id equals its
 * category.
 */
type Category = "necessary" | "analytics" | "marketing";

interface StoredItem {
  /**
   * Display text, which may name several keys or a pattern such as "dw-shell-*". It is also the
   * React key of the table row, so two rows of one category must not share it.
   */
  name: string;
  category: Category;
  /**
   * For an analytics row this is compared as a whole string with the names from listMeasurement.
   * With another spelling the row would stay hidden although the service is in use.
   */
  vendor: string;
  purpose: string;
  /**
   * Free text for the reader. The page shows it as it stands, so a changed lifetime in the code
   * that sets the item has to be carried over here by hand.
   */
  retention: string;
  type: string;
}

/**
 * Makes a row for something the app itself stores. The category is fixed to "necessary", so such
 * rows are listed whatever measurement is set up.
 */
const own = (name: string, purpose: string, retention: string, type: string): StoredItem => ({
  name,
  category: "necessary",
  vendor: "Corvane",
  purpose,
  retention,
  type,
});

/**
 * Shared by the session and the refresh cookie, so that their rows cannot drift apart.
 */
const SESSION_RETENTION = "Session, or up to 400 days if you stay signed in";

/**
 * Written by hand and not read from the browser, so a new cookie or storage key has to be added
 * here to be declared. Within a category the rows appear in this order.
 */
const COOKIE_INVENTORY: readonly StoredItem[] = [
  own("corvane_session", "Maintains your authenticated session.", SESSION_RETENTION, "Cookie"),
  own("corvane_refresh", "Renews your session.", SESSION_RETENTION, "Cookie"),
  own(
    "corvane_browser",
    "Keeps one row for this browser in your list of devices, and lets it sign in while strangers guess your password.",
    "400 days",
    "Cookie",
  ),
  own("corvane_oauth_state", "Ties a sign-in with another provider to this browser.", "15 minutes", "Cookie"),
  own(
    "corvane_first_account",
    "Lets whoever runs the service create its first account.",
    "Session",
    "Cookie",
  ),
  own(
    "corvane_signed_in, dw_last_user",
    "Remember your name and how your account encrypts, so that the app opens without a connection.",
    "Until you sign out; without “Remember me”, until the browser closes",
    "Cookie / localStorage",
  ),
  own(
    "corvane_consent",
    "Records your cookie consent choice so the banner does not appear on every visit.",
    "90 days",
    "Cookie",
  ),
  own(
    "corvane:consent:v1",
    "Stores your detailed consent preferences (analytics, marketing toggles).",
    "90 days",
    "localStorage",
  ),
  own(
    "dw_user_mode",
    "Remembers whether you have enabled advanced features.",
    "Until you sign out",
    "localStorage",
  ),
  own("dw_theme", "Stores your dark/light mode preference.", "Persistent", "localStorage"),
  own(
    "dw_vault, corvane-device",
    "Hold your keys, what you have not sent or saved, and your latest conversations, encrypted.",
    "Until you sign out",
    "localStorage / IndexedDB",
  ),
  own(
    "Other dw_* and corvane*",
    "Hold your settings, your picture, and unsent bug reports and whiteboard edits. They are not encrypted.",
    "Until you sign out; the look, the layout and the chat defaults stay",
    "localStorage",
  ),
  own(
    "dw-shell-*, dw-entity-model",
    "Hold the app's own files, and the model that finds names in Private mode.",
    "Until a new version; the model until you clear this site's data",
    "Cache storage",
  ),
  {
    name: "_ga*",
    category: "analytics",
    vendor: "Google Analytics",
    purpose: "Counts page views.",
    retention: "2 years",
    type: "Cookie",
  },
  {
    name: "ph_*",
    category: "analytics",
    vendor: "PostHog",
    purpose:
      "Tracks product usage events (page views, feature clicks) to help us improve the product. No personal content is sent.",
    retention: "1 year",
    type: "Cookie / localStorage",
  },
  {
    name: "_clck, _clsk",
    category: "analytics",
    vendor: "Microsoft Clarity",
    purpose:
      "Records visits to the tester agreement. Its script loads there before you choose, but sets no cookie then.",
    retention: "1 year",
    type: "Cookie",
  },
];

/**
 * Sets the order of the sections on the page and the label that the badge shows. CategorySection
 * takes its props from the type of these entries, so a new field here becomes a prop there.
 */
const CATEGORIES: readonly { id: Category; label: string; text: string }[] = [
  {
    id: "necessary",
    label: "Necessary",
    text: "These are essential for the application to function. They cannot be disabled.",
  },
  {
    id: "analytics",
    label: "Analytics",
    text: "Help us understand how the product is used so we can improve it. Only loaded after you consent.",
  },
  {
    id: "marketing",
    label: "Marketing",
    text: "Reserved for future use. No marketing cookies are active yet.",
  },
];

/**
 * Keyed by string and not by Category, because the badge accepts any text as its category.
 */
const TONES: Readonly<Record<string, string>> = {
  necessary: "badge--good",
  analytics: "badge--accent",
  marketing: "badge--warning",
};

export function ConsentCategoryBadge({ category }: { category: string }) {
  // A known id gives its label, so "analytics" is shown as "Analytics" with the accent tone. An
  // unknown one is shown as it was passed, without a tone of its own.
  const label = CATEGORIES.find(({ id }) => id === category)?.label ?? category;
  return <span className={cx("badge", TONES[category])}>{label}</span>;
}

export default function CookiePolicyPage() {
  // When the list is empty, a plain sentence takes the place of the preferences link, as there is
  // no choice to make. The link calls the banner's global with ?.(), so a click before the banner
  // has mounted does nothing instead of throwing.
  const measurement = listMeasurement();
  return (
    <main className="page public-page">
      <Link className="note" to="/app">
        ← Back to app
      </Link>
      <h1 className="title">Cookie &amp; Storage Policy</h1>
      <p className="lead">
        This page lists every cookie and browser storage entry Corvane may set, along with its purpose and
        retention period.{" "}
        {measurement.length > 0 ? (
          <>
            You can change your preferences at any time using the{" "}
            <LinkButton onClick={() => consentGlobals().__corvane_open_consent__?.()}>
              cookie preferences
            </LinkButton>{" "}
            panel.
          </>
        ) : (
          "No analytics are set up here, so there is nothing to consent to."
        )}
      </p>
      {CATEGORIES.map((category) => (
        <CategorySection key={category.id} {...category} />
      ))}
      <footer className="block note">
        Last updated: May 2026. <Link to="/privacy-policy">Full privacy policy</Link>
      </footer>
    </main>
  );
}

/**
 * Draws the heading, badge and text even for a category without rows. Marketing has none in the
 * inventory, so it always ends in the "No cookies in this category yet." note.
 */
function CategorySection({ id, label, text }: (typeof CATEGORIES)[number]) {
  const measurement = listMeasurement();
  // Necessary rows always pass; the others need their vendor among the services set up here. With
  // measurement of ["Google Analytics"], the analytics section lists "_ga*" and leaves out the
  // PostHog and Microsoft Clarity rows.
  const items = COOKIE_INVENTORY.filter(
    ({ category, vendor }) => category === id && (category === "necessary" || measurement.includes(vendor)),
  );
  return (
    <section className="block" aria-labelledby={`cookies-${id}`}>
      <div className="row">
        <h2 className="heading" id={`cookies-${id}`}>
          {label}
        </h2>
        <ConsentCategoryBadge category={id} />
      </div>
      <p className="lead">{text}</p>
      {items.length === 0 ? (
        <p className="note">No cookies in this category yet.</p>
      ) : (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a wide table must be scrollable by keyboard
        <section className="wide-table fades-sideways" tabIndex={0} aria-label={`${label} cookies`}>
          <table className="table">
            <thead>
              <tr>
                {["Name", "Vendor", "Type", "Retention", "Purpose"].map((column) => (
                  <th key={column} scope="col">
                    {column}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {items.map((item) => (
                <tr key={item.name}>
                  <td>
                    <code>{item.name}</code>
                  </td>
                  <td>{item.vendor}</td>
                  <td>{item.type}</td>
                  <td>{item.retention}</td>
                  <td>{item.purpose}</td>
                </tr>
              ))}
            </tbody>
          </table>
        </section>
      )}
    </section>
  );
}

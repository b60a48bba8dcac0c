/** A row of links to the administrators' pages. No menu leads to most of them. */
import { Link } from "react-router";
import { authStore } from "../../lib/stores/auth.ts";

/**
 * Renders links to pages under /app/admin/, whose last part is the key here. A caller can name
 * pages and gets them in that order; otherwise all of these show, followed by the operator's pages
 * if the user is an operator.
 */
const PAGES = {
  metrics: "KPI Dashboard",
  "team-analytics": "Team Analytics",
  "policy-compliance": "Policy Compliance",
  "compliance-export": "Compliance Export",
  budgets: "Budget Envelopes",
  dlp: "Data Loss Prevention",
  moderation: "Template Moderation",
  sso: "Single Sign-On",
  storage: "Storage",
};
/**
 * Kept apart from PAGES so that AdminPage, and with it the parameter of AdminLinks, cannot name
 * them.
 */
const OPERATOR_PAGES = {
  dashboard: "Operator Dashboard",
  access: "Access Requests",
  "bug-reports": "Bug Reports",
};
export type AdminPage = keyof typeof PAGES;

export function AdminLinks({ of }: { of?: readonly AdminPage[] }) {
  const isOperator = authStore((state) => state.user?.is_operator);
  // Both branches give pairs of path and label. An empty array counts as a choice and gives no
  // links.
  const pages = of
    ? of.map((page) => [page, PAGES[page]])
    : Object.entries(isOperator ? { ...PAGES, ...OPERATOR_PAGES } : PAGES);
  return pages.map(([page, label]) => (
    <Link key={page} className="button button--s" to={`/app/admin/${page}`}>
      {label}
    </Link>
  ));
}

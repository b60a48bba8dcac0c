/** The web app's whole address space: which page shows, and who may see it. */
import { type ComponentType, type ReactNode, Suspense, useEffect, useState } from "react";
import { Navigate, Route, Routes } from "react-router";
import { PageSkeleton } from "../components/PageSkeleton.tsx";
import { trackProductEvent } from "../lib/consent/productEvents.ts";
import { fetchCode } from "../lib/lazyPage.ts";
import type { Level } from "../lib/preferences/userMode.tsx";
import { authStore } from "../lib/stores/auth.ts";
import { InviteAcceptPage } from "../pages/auth/InviteAcceptPage.tsx";
import { LoginPage } from "../pages/auth/LoginPage.tsx";
import { MagicLoginPage } from "../pages/auth/MagicLoginPage.tsx";
import { OAuthCallbackPage } from "../pages/auth/OAuthCallbackPage.tsx";
import { PasswordResetPage } from "../pages/auth/PasswordResetPage.tsx";
import { RegisterPage } from "../pages/auth/RegisterPage.tsx";
import { VerifyEmailPage } from "../pages/auth/VerifyEmailPage.tsx";
import { ConsentBanner } from "../pages/consent/ConsentBanner.tsx";
import { TesterConfirmPage } from "../pages/tester/TesterConfirmPage.tsx";
import { checkSessionAtBoot } from "./bootSession.tsx";
import { AdvancedFeatureGate, RequireLevel, RequireLogin, UsageGate } from "./guards.tsx";
import { LAZY_PAGES } from "./lazyPages.ts";
import { AppNotFoundPage, NotFoundPage } from "./notFound.tsx";
import { AppHomeRedirect, MemoryLibraryIdRedirect, RootRedirect, WorkHomeRedirect } from "./redirects.tsx";
import { LazyShell } from "./shell/LazyShell.tsx";
import { ToastStack } from "./ToastStack.tsx";
import { UpdateToast } from "./updates/UpdateToast.tsx";

/**
 * The keys of the lazy pages, so a row of the tables that names a page which doesn't exist fails
 * to compile.
 */
type PageName = keyof typeof LAZY_PAGES;
/**
 * Takes the finished page element and returns what shall stand in its place, mostly the same
 * element inside a gate. `AppRoutes` applies it while it builds the route; a row without a guard
 * gets a function that hands the element back unchanged.
 */
type Guard = (page: ReactNode) => ReactNode;

/**
 * `replace` puts the target in the place of the old address in the history. Otherwise Back would
 * return to the old address, which would lead forward again at once. The target is taken
 * literally: the query of the visit is dropped, and placeholders aren't filled in, which is why
 * `settings/memory/library/:id` has a component of its own.
 */
const to = (path: string) => <Navigate to={path} replace />;
/**
 * Only makes an element, which renders nothing by itself. So `AppRoutes` can call this for every
 * row of its tables at each render, and just the page whose route matches is drawn.
 */
const page = (name: PageName): ReactNode => {
  // The capital letter matters, since JSX would take a lower-case name for an HTML tag. The
  // annotation narrows the many page types to a component that needs no props, so a page with a
  // required prop can't be put into the tables.
  const Page: ComponentType = LAZY_PAGES[name];
  return <Page />;
};
/**
 * The route exists whatever the gate decides. Somebody whom the gate holds back therefore meets
 * the gate's own answer at this address, and not the page for unknown addresses.
 */
const advanced: Guard = (element) => <AdvancedFeatureGate>{element}</AdvancedFeatureGate>;
/**
 * `satisfies` checks the word against `Level` where it is written, so renaming that level breaks
 * the build here and doesn't leave a gate that compares with an unknown word.
 */
const expert: Guard = (element) => <RequireLevel min={"expert" satisfies Level}>{element}</RequireLevel>;

/** Paths under /app with their pages. */
export const APP_PAGES: readonly (readonly [path: string, page: PageName, guard?: Guard])[] = [
  ["chat", "Chat"],
  ["chat/modes", "Modes"],
  ["compare", "Compare"],
  ["debate", "Debate"],
  ["review", "Review"],
  ["chats", "ChatListView"],
  ["history", "ChatListView"],
  ["conversation/:id", "ConversationView"],
  ["share-target", "ShareTarget"],
  ["import", "Import"],
  ["sources", "Sources"],
  ["shared", "SharedConversations"],
  ["projects", "Projects"],
  ["projects/:projectId/work", "WorkBoard"],
  ["projects/:projectId/work/plan", "WorkInsights"],
  ["projects/:projectId/work/setup", "WorkSetup"],
  ["projects/:projectId/work/:itemId", "WorkItemDetail"],
  ["memory", "Memory"],
  ["memory/library", "MemoryLibrary"],
  ["memory/library/:id", "MemoryDetail"],
  ["memory/reviews", "MemoryReviews"],
  ["memory/profiles", "MemoryProfiles"],
  ["memory/settings", "MemorySettings"],
  ["memory/imports", "MemoryEntries"],
  ["context/promote", "PromotionQueue"],
  ["library", "NewLibrary"],
  ["prompts", "PromptsPage"],
  ["prompts/publish", "PromptPublishPage"],
  ["prompts/:slug", "PromptDetailPage"],
  ["playbooks", "Playbooks"],
  ["playbooks/:id/edit", "PlaybookEditor"],
  ["skills", "Skills"],
  ["artifacts", "ArtifactEditor"],
  ["artifacts/new", "ArtifactEditor"],
  ["artifacts/:id", "ArtifactEditor"],
  ["artifacts/:id/edit", "ArtifactEditor"],
  ["marketplace", "Marketplace"],
  ["marketplace/:kindSlug", "Marketplace"],
  ["marketplace/publish-pack", "PseudonymizerPackPublishPage"],
  ["agents", "Agents"],
  ["routines", "Routines"],
  ["team", "Team"],
  ["feed", "Feed"],
  ["connections", "Connections"],
  ["groups", "Groups"],
  ["groups/:groupId", "GroupDetail"],
  ["rooms", "Rooms"],
  ["rooms/:spaceId", "RoomDetail"],
  ["rooms/:spaceId/:roomId", "RoomDetail"],
  ["whiteboards", "Whiteboards"],
  ["whiteboard/:id", "Whiteboard"],
  ["settings/*", "NewSettings"],
  ["settings/memory", "NewSettings"],
  ["settings/appearance", "NewSettings"],
  ["settings/plan", "NewSettings"],
  ["settings/account", "NewSettings"],
  ["settings/context", "Context"],
  ["settings/data", "Data"],
  ["settings/developer", "Developer", expert],
  ["settings/personas", "PersonasSettings"],
  ["settings/integrations", "ConnectorsSettings"],
  ["settings/tool-audit", "ToolAudit", expert],
  ["settings/trace", "TraceTimeline", expert],
  ["settings/cost-vs-quality", "CostVsQuality"],
  ["settings/answer-model", "AnswerModel"],
  ["settings/prep-model", "PrepModel"],
  ["settings/vendor-preferences", "VendorPreferences"],
  ["settings/memory-context", "MemoryContext"],
  ["settings/vendors/bulk", "VendorsBulk"],
  ["settings/budgets", "BudgetSettings"],
  ["vendors", "Vendors"],
  ["privacy", "PrivacyPage"],
  ["advanced", "Advanced", advanced],
  ["usage", "Usage", (element) => <UsageGate>{element}</UsageGate>],
  ["dashboard", "Dashboard"],
  ["activity", "Activity"],
  ["analytics", "Analytics"],
  ["finops", "TokenSavings"],
  ["reports", "Reports"],
  ["budget", "BudgetDashboard", advanced],
  ["billing/spend", "SpendDashboard", advanced],
  ["billing/spend/by-context", "ByContext", advanced],
  ["session/:id", "SessionDetail"],
  ["digest", "DigestPage"],
  ["contributor", "Contributor"],
  ["benchmarks", "Benchmarks"],
  ["help", "Help"],
  ["help/:slug", "Help"],
];

/**
 * These rows have no guard, because `AppRoutes` leaves out the routes that the user may not have.
 * Their addresses then fall through to the `*` route under `/app`. An operator without `isAdmin`
 * gets `admin/access` but is told that `admin/metrics` doesn't exist. A new row is for
 * administrators alone until its path is also added to `OPERATOR_PAGES`. `admin/dashboard` isn't
 * listed here, as both kinds of user have it through a route of its own.
 */
export const ADMIN_PAGES: readonly (readonly [path: string, page: PageName])[] = [
  ["admin/access", "AccessRequests"],
  ["admin/bug-reports", "BugReports"],
  ["admin/moderation", "AdminModeration"],
  ["admin/metrics", "Metrics"],
  ["admin/metrics/alpha-cohort", "AlphaCohortMetrics"],
  ["admin/team-analytics", "TeamAnalytics"],
  ["admin/policy-compliance", "PolicyCompliance"],
  ["admin/compliance-export", "ComplianceExport"],
  ["admin/audit-log", "AuditLog"],
  ["admin/sso", "SsoAdmin"],
  ["admin/dlp", "DlpAdmin"],
  ["admin/budgets", "BudgetsAdmin"],
  ["admin/storage", "StorageAdmin"],
  ["__components", "ComponentsDemo"],
];

/** An operator who is no administrator has these alone, to which an operator's notices lead. */
const OPERATOR_PAGES: readonly string[] = ["admin/access", "admin/bug-reports"];

/** Paths under /app that only lead on. */
const APP_REDIRECTS: readonly (readonly [path: string, target: string])[] = [
  ["home", "/app/chat"],
  ["onboarding", "/app/chat"],
  ["shared-conversations", "/app/shared"],
  ["memory/entries", "/app/memory/imports"],
  ["vendor-memory", "/app/memory"],
  ["policy", "/app/library"],
  ["rules", "/app/library"],
  ["behaviors", "/app/library"],
  ["personas", "/app/settings/personas"],
  ["profiles", "/app/settings/personas"],
  ["settings/memory/library", "/app/memory/library"],
  ["settings/memory/reviews", "/app/memory/reviews"],
  ["settings/memory/profiles", "/app/memory/profiles"],
  ["settings/memory/imports", "/app/memory/imports"],
  ["settings/memory/entries", "/app/memory/imports"],
  ["settings/vendors", "/app/vendors"],
  ["context", "/app/settings/context"],
  ["data", "/app/settings/data"],
  ["developer", "/app/settings/developer"],
  ["integrations", "/app/settings/integrations"],
  ["appearance", "/app/settings/appearance"],
];

/**
 * Builds the routes from the tables above and looks after the session around them. Everything
 * under `/app` sits inside one `RequireLogin`, so the rows of the tables need no sign-in check of
 * their own. A route outside `/app` is open to everybody unless it brings that wrapper itself, as
 * `/join/:token` does. The paths serve as keys, so a path may occur just once within each table.
 */
export function AppRoutes() {
  // The admin routes depend on this value. While it is null they are absent, and they join the
  // others in the render that follows the user's arrival in the store.
  const user = authStore((state) => state.user);
  const isLoggedIn = authStore((state) => state.isLoggedIn);

  // Read before any page is drawn: one that was opened with a token takes it out of the address at once.
  const [pathAtLoad] = useState(window.location.pathname);
  // The state's setter isn't kept, so `pathAtLoad` stays the same and the check starts once per
  // mount. Effects of child components run before this one: a page opened at `/magic-login/abc`
  // may have changed the address by now, while `pathAtLoad` still holds the token's path. What the
  // check returns is handed to React as the effect's cleanup, so keep the arrow function without
  // braces.
  useEffect(() => checkSessionAtBoot(pathAtLoad), [pathAtLoad]);

  // The id stands in for the user object, because a new object for the same account would
  // otherwise start the effect below again and count another session. A change from one account to
  // another alters the id even though `isLoggedIn` stays true.
  const account = user?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account may follow without a sign-out
  useEffect(() => {
    // Signing out also runs the effect, and it ends here. Signing in again turns the flag from
    // false to true, so the personas are loaded anew and another session is counted.
    if (!isLoggedIn) return;
    // The frame brings this code along, so the first page does without it.
    fetchCode(() => import("../lib/stores/personas.ts")).then(
      ({ personaStore }) => personaStore.getState().hydrate(),
      () => {},
    );
    // Doesn't wait for the personas, so the session is counted even if their code can't be
    // fetched. The empty second handler above swallows just that failed fetch, not an error from
    // `hydrate`.
    trackProductEvent("session_start");
  }, [isLoggedIn, account]);

  return (
    <Suspense fallback={<PageSkeleton />}>
      <Routes>
        <Route path="/" element={<RootRedirect />} />
        <Route path="/login" element={<LoginPage />} />
        <Route path="/register" element={<RegisterPage />} />
        <Route path="/password-reset" element={<PasswordResetPage />} />
        <Route path="/forgot-password" element={to("/password-reset")} />
        <Route path="/reset-password" element={to("/password-reset")} />
        <Route path="/verify-email" element={<VerifyEmailPage />} />
        <Route path="/oauth/callback" element={<OAuthCallbackPage />} />
        {/* Both take the token out of the address, so a reload comes without it. */}
        <Route path="/magic-login/:token?" element={<MagicLoginPage />} />
        <Route path="/invite/:token?" element={<InviteAcceptPage />} />
        <Route path="/join/:token" element={<RequireLogin>{page("JoinWhiteboard")}</RequireLogin>} />
        <Route path="/auth/local" element={page("TrayAuthorizePage")} />
        <Route path="/allow-program" element={<RequireLogin>{page("ProgramAccess")}</RequireLogin>} />

        <Route path="/tester-accept" element={<RequireLogin>{page("TesterAccept")}</RequireLogin>} />
        <Route path="/tester-confirm" element={<TesterConfirmPage />} />
        <Route path="/tester-signup" element={page("TesterSignupWizard")} />
        <Route path="/request-access" element={to("/tester-signup")} />

        <Route path="/share/:id" element={page("SharedConversationPage")} />
        <Route path="/shared/:shareId" element={page("ShareReceiptPage")} />
        <Route path="/explore" element={page("Explore")} />
        <Route path="/explore/:slug/:version" element={page("ExploreDetailPage")} />
        <Route path="/intake/:formId" element={page("IntakeRequest")} />

        <Route path="/cookies" element={page("CookiePolicyPage")} />
        <Route path="/terms" element={page("TermsOfService")} />
        <Route path="/refunds" element={page("RefundPolicy")} />
        <Route path="/privacy-policy" element={page("PrivacyPolicy")} />
        <Route path="/privacy" element={to("/privacy-policy")} />
        <Route path="/dpa" element={page("DpaPage")} />
        <Route path="/family/privacy" element={to("/")} />
        <Route path="/family/terms" element={to("/")} />

        <Route path="/free" element={to("/app/chat?free=1")} />
        <Route path="/welcome" element={to("/app/chat")} />

        <Route
          path="/app"
          element={
            <RequireLogin>
              <LazyShell />
            </RequireLogin>
          }
        >
          <Route index element={<AppHomeRedirect />} />
          <Route path="work" element={<WorkHomeRedirect />} />
          <Route path="settings/memory/library/:id" element={<MemoryLibraryIdRedirect />} />
          {APP_PAGES.map(([path, name, guard = (element) => element]) => (
            <Route key={path} path={path} element={guard(page(name))} />
          ))}
          {APP_REDIRECTS.map(([path, target]) => (
            <Route key={path} path={path} element={to(target)} />
          ))}
          {(user?.isAdmin || user?.is_operator) && (
            <Route path="admin/dashboard" element={page("OperatorDashboard")} />
          )}
          {ADMIN_PAGES.filter(
            ([path]) => user?.isAdmin || (user?.is_operator && OPERATOR_PAGES.includes(path)),
          ).map(([path, name]) => (
            <Route key={path} path={path} element={page(name)} />
          ))}
          <Route path="*" element={<AppNotFoundPage />} />
        </Route>
        <Route path="*" element={<NotFoundPage />} />
      </Routes>
      <ConsentBanner />
      <UpdateToast />
      <ToastStack />
    </Suspense>
  );
}

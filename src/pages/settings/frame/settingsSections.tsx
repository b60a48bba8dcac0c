/** The component of every settings section, Library tab, Usage tab and Advanced tab. Most load when first shown. */
import type { ComponentType } from "react";
import { lazyPage } from "../../../lib/lazyPage.ts";
import { AccountTab } from "../account/AccountTab.tsx";
import { DevicesTab } from "../account/DevicesTab.tsx";
import { SecuritySection } from "../account/SecuritySection.tsx";
import { SignInAccountsSection } from "../account/SignInAccountsSection.tsx";
import { DataAndAccount } from "../data/DataAndAccount.tsx";
import { NotificationsSection } from "../notifications/NotificationsSection.tsx";

/**
 * Joins two components into one, since a section has room for a single component. Call it at
 * module level, as below: every call makes a new component type, and one made during a render
 * would mount both parts anew and lose their state.
 */
const stacked = (Upper: ComponentType, Lower: ComponentType) =>
  function StackedSections() {
    return (
      <div className="settings-pair">
        <Upper />
        <Lower />
      </div>
    );
  };

/**
 * The keys are the ids by which sections are looked up, so renaming one affects the lists and
 * addresses that use it. The components imported at the top load together with this module; those
 * behind `import()` are separate requests. `satisfies` checks that the values are components and
 * still keeps the exact keys, which a `Record<string, …>` annotation would widen to any string.
 */
export const settingsSections = {
  profile: AccountTab,
  security: stacked(SecuritySection, DevicesTab),
  "sign-in": SignInAccountsSection,
  notifications: NotificationsSection,
  appearance: lazyPage(() => import("../Appearance.tsx")),
  defaults: lazyPage(() => import("../ChatDefaults.tsx")),
  "answer-model": lazyPage(() => import("../AnswerModel.tsx")),
  overview: lazyPage(() => import("../../memory/Memory.tsx")),
  "memory-settings": lazyPage(() => import("../../memory/MemorySettings.tsx")),
  privacy: lazyPage(() => import("../PrivacyPage.tsx")),
  data: stacked(
    lazyPage(() => import("../Data.tsx")),
    DataAndAccount,
  ),
  providers: lazyPage(() => import("../../vendors/Vendors.tsx")),
  preferences: lazyPage(() => import("../VendorPreferences.tsx")),
  "connected-apps": lazyPage(() => import("../ConnectorsSettings.tsx")),

  spend: lazyPage(() => import("../../usage/SpendDashboard.tsx")),
  budgets: lazyPage(() => import("../../usage/BudgetSettings.tsx")),
  savings: lazyPage(() => import("../../usage/TokenSavings.tsx")),
  usage: lazyPage(() => import("../../usage/Analytics.tsx")),
  activity: lazyPage(() => import("../../usage/Activity.tsx")),
  reports: lazyPage(() => import("../../usage/Reports.tsx")),

  "cost-vs-quality": lazyPage(() => import("../CostVsQuality.tsx")),
  "prep-model": lazyPage(() => import("../PrepModel.tsx")),
  "memory-profiles": lazyPage(() => import("../../memory/MemoryProfiles.tsx")),
  scope: lazyPage(() => import("../../memory/PromotionQueue.tsx")),
  context: lazyPage(() => import("../Context.tsx")),
  retrieval: lazyPage(() => import("../MemoryContext.tsx")),
  "tool-audit": lazyPage(() => import("../../usage/ToolAudit.tsx")),
  trace: lazyPage(() => import("../../usage/TraceTimeline.tsx")),
  "api-keys": lazyPage(() => import("../Developer.tsx")),

  "memory-library": lazyPage(() => import("../../memory/MemoryLibrary.tsx")),
  "memory-reviews": stacked(
    lazyPage(() => import("../../memory/MemoryReviews.tsx")),
    lazyPage(() => import("../../memory/MemoryEntries.tsx")),
  ),
} satisfies Record<string, ComponentType>;

/**
 * Derived from the keys above, so a list that names a removed section no longer compiles.
 */
export type SectionId = keyof typeof settingsSections;

export interface Section {
  readonly id: string;
  /**
   * The text on the tab, and also the accessible name of the panel when there are several tabs.
   */
  readonly label: string;
  readonly Component: ComponentType;
}

/**
 * Needs no case for a missing component, because `SectionId` admits existing keys alone. The
 * object is new on each call but its `Component` is the same reference, so React does not remount
 * a section when its list is built again. Further fields of the argument are not carried over.
 */
export const toSection = ({ id, label }: { id: SectionId; label: string }): Section => ({
  id,
  label,
  Component: settingsSections[id],
});

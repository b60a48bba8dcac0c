/** The profile section: who the user is, and how much of the app they want to see. */
import { Link } from "react-router";
import type { AccountPreferences } from "#common/preferences.ts";
import { DescriptionList, Switch, useLoad } from "#ui/index.ts";
import { requestFirstRunChecklist } from "../../../lib/preferences/firstRun.ts";
import { useUserMode } from "../../../lib/preferences/userMode.tsx";
import { authStore } from "../../../lib/stores/auth.ts";
import { loadPreferences } from "../api.ts";
import { AccountDataPointer, SettingsCard, WhenLoaded } from "../parts/index.ts";
import { PackInterestsCard } from "./PackInterestsCard.tsx";
import { DisplayNameField, TimeZoneField } from "./ProfileFields.tsx";
import { ProfilePicture } from "./ProfilePicture.tsx";
import "./account.css";

/**
 * AccountTab renders this from the callback of `WhenLoaded`, so `preferences` is there from the
 * first render. That matters because ProfilePicture and TimeZoneField copy their `stored` value
 * into state when they mount and don't follow later changes of the prop. The name, email and ID
 * come from the auth store instead, so they follow a change there at once.
 */
function Profile({ preferences }: { preferences: AccountPreferences }) {
  const user = authStore((state) => state.user);
  return (
    <>
      <ProfilePicture stored={preferences.avatar_data_url} />
      <DisplayNameField />
      <TimeZoneField stored={preferences.profile_timezone ?? ""} />
      <DescriptionList
        pairs={[
          ["Email", user?.email || "—"],
          ["User ID", user?.id || "—", "settings-code"],
        ]}
      />
    </>
  );
}

/**
 * AccountTab reads `showAdvanced` from the same hook, so this switch also decides whether
 * PackInterestsCard is on the page.
 */
function AdvancedModeCard() {
  const { showAdvanced, setShowAdvanced } = useUserMode();
  return (
    <SettingsCard
      title="Advanced features"
      hint="Adds Routines to the sidebar, Rules to the Library, and Usage, Advanced and Team to the account menu. Turn them off to keep the interface simple."
      actions={<Switch aria-label="Advanced features" checked={showAdvanced} onChange={setShowAdvanced} />}
    />
  );
}

/**
 * The link's own click handler runs before the router navigates, so the list is requested before
 * the chat page opens.
 */
function GettingStartedCard() {
  return (
    <SettingsCard
      title="Getting started"
      hint="The getting-started list shows what is left to try: asking a question, importing history and adding a model key."
    >
      <p>
        <Link to="/app/chat" onClick={requestFirstRunChecklist}>
          Show the getting-started list again
        </Link>
      </p>
    </SettingsCard>
  );
}

/**
 * The loaded preferences feed the Profile card alone. The other cards stand outside `WhenLoaded`,
 * so they stay usable while the preferences load or after that load has failed. PackInterestsCard
 * loads its own data on mounting, which means that nothing is fetched for it while the advanced
 * features are off.
 */
export function AccountTab() {
  const preferences = useLoad(loadPreferences);
  // The Library shows its packs with the advanced features alone.
  const { showAdvanced } = useUserMode();
  return (
    <div className="settings-stack">
      <SettingsCard title="Profile">
        <WhenLoaded query={preferences} what="your profile">
          {(loaded) => <Profile preferences={loaded} />}
        </WhenLoaded>
      </SettingsCard>
      {showAdvanced && <PackInterestsCard />}
      <AdvancedModeCard />
      <GettingStartedCard />
      <AccountDataPointer />
    </div>
  );
}

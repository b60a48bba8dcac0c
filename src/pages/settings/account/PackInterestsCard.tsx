/** What the user does and cares about, for the packs that the Library recommends. */
import { Link } from "react-router";
import { Chip, useAction, useLoad } from "#ui/index.ts";
import {
  changePrivateProfile,
  listPackTags,
  type PrivateProfile,
  readPrivateProfile,
} from "../../../lib/privateProfile/api.ts";
import { useContentKey } from "../../../lib/vault/useContentKey.tsx";
import { ErrorLine, SettingsCard, WhenLoaded } from "../parts/index.ts";

/** The packs' tags that say how somebody wants to work; the others say what they do. */
const FIELDS = new Map<string, keyof PrivateProfile>([
  ["privacy", "privacy_posture"],
  ["strict", "privacy_posture"],
  ["low-cost", "cost_sensitivity"],
]);
/**
 * Sorts a flat list of tags into the profile's three fields; a tag that FIELDS doesn't know counts
 * as an interest. For example, "developer", "privacy" and "low-cost" end up in `interests`,
 * `privacy_posture` and `cost_sensitivity`, one in each. A new kind of tag needs an entry in
 * FIELDS, or it is stored as an interest.
 */
function toProfile(tags: readonly string[]): PrivateProfile {
  const tagsFor = (field: string) => tags.filter((tag) => (FIELDS.get(tag) ?? "interests") === field);
  return {
    interests: tagsFor("interests"),
    privacy_posture: tagsFor("privacy_posture"),
    cost_sensitivity: tagsFor("cost_sensitivity"),
  };
}
/**
 * The way back from `toProfile`: it joins the lists of all fields into one. No profile gives an
 * empty list.
 */
const tagsOf = (profile: PrivateProfile | null) =>
  Object.values(profile ?? {})
    .flat()
    .map(String);

/**
 * Both requests run side by side, and the failure of either fails the whole load.
 */
const loadTags = async () => {
  const [offered, profile] = await Promise.all([listPackTags(), readPrivateProfile()]);
  return { offered, chosen: tagsOf(profile) };
};

export function PackInterestsCard() {
  const tags = useLoad(loadTags);
  const saving = useAction();
  const [ensureContentKey, vaultDialogs] = useContentKey();
  // Going through `saving.run` disables the chips until the save has ended, so two clicks on this
  // card can't overlap.
  const choose = (tag: string, isChosen: boolean) =>
    saving.run(async () => {
      // Without a content key nothing is sent, and the chips stay as they were.
      if (!(await ensureContentKey())) return;
      // The new profile is worked out from `stored`, not from the chips on the screen, which may
      // be out of date. That keeps what another device has saved in the meantime, so this callback
      // must not read `chosen`.
      const profile = await changePrivateProfile((stored) => {
        // Taking the tag out first keeps it from being stored twice: choosing "privacy" when
        // another device has already chosen it leaves one copy.
        const others = tagsOf(stored).filter((one) => one !== tag);
        return toProfile(isChosen ? [...others, tag] : others);
      });
      // The chips change only after the save, and to what was really saved, including choices from
      // other devices.
      tags.setData((loaded) => ({ ...loaded, chosen: tagsOf(profile) }));
    });
  return (
    <SettingsCard
      title="What describes you"
      hint="The Library recommends packs by this. It is encrypted in your browser, and the service can't read it."
    >
      <WhenLoaded query={tags} what="your choices">
        {({ offered, chosen }) => (
          <fieldset className="account-tags" aria-label="What describes you">
            {offered.map((tag) => (
              <Chip
                key={tag}
                checked={chosen.includes(tag)}
                disabled={saving.busy}
                onClick={() => choose(tag, !chosen.includes(tag))}
              >
                {tag}
              </Chip>
            ))}
          </fieldset>
        )}
      </WhenLoaded>
      {saving.error && <ErrorLine text={saving.error} />}
      {vaultDialogs}
      <p>
        <Link to="/app/library?tab=rules">See the recommended packs</Link>
      </p>
    </SettingsCard>
  );
}

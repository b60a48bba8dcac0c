/** The look of the app. Every choice goes straight to the theme engine, which applies and stores it. */
import { useState } from "react";
import { Button, LinkButton, SaveButton, SwitchRow, useConfirmDialog, useSave } from "#ui/index.ts";
import { useDraft, useFormDraft } from "../../lib/drafts/useDraft.ts";
import {
  type CustomTheme,
  isHexColor,
  loadCustomThemes,
  NEW_DRAFT,
  type ThemeDraft,
  useTheme,
} from "../../theme/index.ts";
import { AccentCard, type LockableField, TypeAndSpacingRows } from "./appearance/AppearanceControls.tsx";
import { AppearancePreview } from "./appearance/AppearancePreview.tsx";
import { ThemeBuilder, ThemeBuilderPreview } from "./appearance/ThemeBuilder.tsx";
import { ThemeCardGrid, ThemeList } from "./appearance/ThemePickers.tsx";
import { ErrorLine, SettingsCard } from "./parts/index.ts";
import "./appearance/appearance.css";

/** The theme that is being made, if any. It is kept like every unfinished form. */
function useThemeDraft() {
  const [draft, change] = useFormDraft<ThemeDraft>("settings:newTheme", NEW_DRAFT);
  const [isOpen, setOpen] = useState(false);
  // Tells a draft with content from one that was merely opened. One field that differs from
  // `NEW_DRAFT` is enough.
  const isBegun = Object.entries(NEW_DRAFT).some(
    ([field, value]) => draft[field as keyof ThemeDraft] !== value,
  );
  // Either sign shows the builder. After a reload `isOpen` is false again, but a draft with
  // something in it brings the builder back; one that was opened and left untouched does not.
  return {
    draft: isOpen || isBegun ? draft : undefined,
    change,
    begin: () => setOpen(true),
    // Both steps are needed. If only `isOpen` were set to false, a draft with changed fields would
    // still count as begun and the builder would stay on the page.
    end() {
      change();
      setOpen(false);
    },
  };
}

function ColorCard({ making }: { making: ReturnType<typeof useThemeDraft> }) {
  const { wearNewTheme } = useTheme();
  const [customThemes, setCustomThemes] = useState(loadCustomThemes);
  // Runs after the builder has saved. The list is read from storage again so that the new theme
  // appears in it, then the draft is dropped, and last the theme is put on by its id.
  const adopt = (theme: CustomTheme) => {
    setCustomThemes(loadCustomThemes());
    making.end();
    wearNewTheme(theme.id);
  };
  return (
    <SettingsCard title="Color" hint="Choose a color palette. Works independently of your layout.">
      <ThemeList customThemes={customThemes} />
      <ThemeCardGrid />
      {making.draft ? (
        <ThemeBuilder draft={making.draft} onChange={making.change} onSaved={adopt} onCancel={making.end} />
      ) : (
        <p>
          <LinkButton onClick={making.begin}>+ Create custom theme</LinkButton>
        </p>
      )}
    </SettingsCard>
  );
}

export default function Appearance({
  lockedFields = new Set(),
}: {
  /**
   * Fields named here are shown as locked. “colorTheme” governs the accent card, and the type and
   * spacing rows get the whole set. Without the prop nothing is locked.
   */
  lockedFields?: ReadonlySet<LockableField>;
}) {
  const theme = useTheme();
  const { appearance, matchSystem, setAppearance, setMatchSystem, saveToAccount } = theme;
  // This is the text as typed, which may be half a color. The preview gets it only once
  // `isHexColor` accepts it, and until then has no override.
  const [hex, setHex] = useDraft<string>("settings:accent", "");
  // Held here and not in `ColorCard`, because the preview column must show the same draft that the
  // builder is changing.
  const making = useThemeDraft();
  const [confirm, question] = useConfirmDialog();
  const save = useSave();

  // Nothing happens unless the user confirms. The typed accent is a draft of this page, apart from
  // the theme engine, so it is emptied separately. The “Saved” mark goes too, since it spoke of
  // the look before the reset.
  const reset = async () => {
    const confirmed = await confirm({
      title: "Reset all appearance settings?",
      message: "This clears your theme and color choices and restores the defaults.",
      confirmLabel: "Reset to defaults",
    });
    if (!confirmed) return;
    theme.reset();
    setHex("");
    save.clearSaved();
  };

  // `setAppearance` is given a whole object, so a single switch spreads the present appearance and
  // replaces its own field. `question` must stay in the tree, as it is the dialog that `confirm`
  // waits for.
  return (
    <div className="appearance">
      <div className="settings-stack">
        <div className="settings-row">
          <p className="settings-row__label settings-card__text">
            Pick a layout and a color independently — any color works with any design.
          </p>
          <Button small onClick={reset}>
            Reset to defaults
          </Button>
        </div>
        <ColorCard making={making} />
        <AccentCard locked={lockedFields.has("colorTheme")} hex={hex} onType={setHex} />
        <TypeAndSpacingRows lockedFields={lockedFields} />
        <section className="settings-card">
          <SwitchRow
            title="Match system color scheme"
            note="When your OS switches between light and dark, swap to the paired theme automatically."
            checked={matchSystem}
            onChange={setMatchSystem}
          />
          <SwitchRow
            title="Reduce motion"
            note="Stops spinning and pulsing indicators and makes animations and transitions nearly instant. Your device setting for reduced motion is always honored as well."
            checked={appearance.reduceMotion}
            onChange={(reduceMotion) => setAppearance({ ...appearance, reduceMotion })}
          />
        </section>
        <ErrorLine text={save.error} />
        <p className="note">
          The theme, and whether it matches the system, stay in this browser: your phone can be light while
          your desk is dark. The rest follows your account.
        </p>
        <div>
          {/* The engine's own saves fail silently, so "Saved" needs a request of its own to be true. */}
          <SaveButton save={save} savedLabel="✓ Saved" onClick={() => save.run(saveToAccount)}>
            Save to account
          </SaveButton>
        </div>
      </div>
      <div className="appearance__preview">
        <h2 className="heading">Preview</h2>
        {making.draft ? (
          <ThemeBuilderPreview draft={making.draft} />
        ) : (
          <AppearancePreview accentOverride={isHexColor(hex) ? hex : undefined} />
        )}
      </div>
      {question}
    </div>
  );
}

/** The themes to choose from: as a list, which also holds the user's own, and as cards. */
import type { CSSProperties } from "react";
import { moveChoice } from "#ui/helpers/moveChoice.ts";
import { Badge } from "#ui/index.ts";
import {
  type CustomTheme,
  PICKABLE_THEMES,
  type TokenTheme,
  themeAttributes,
  useTheme,
} from "../../../theme/index.ts";

/**
 * Offers themes in two forms that both read and set the current theme id in `useTheme`, so a
 * choice in one shows in the other. The list joins the built-in themes with the user's own, while
 * the card grid shows the built-in ones grouped by dark and light. Each sample carries the
 * attributes of its own theme, so these token names resolve to that theme's colours and not to the
 * page's.
 */
const CARD_COLORS = ["--dw-bg", "--dw-surface", "--dw-accent", "--dw-text"];

/**
 * Computed once when the module loads. `filter` keeps the same theme objects, which the grid
 * relies on when it compares themes by identity.
 */
const GROUPS = [
  { label: "Dark", themes: PICKABLE_THEMES.filter(({ dark }) => dark) },
  { label: "Light", themes: PICKABLE_THEMES.filter(({ dark }) => !dark) },
];

/**
 * The badge depends on whether the `_custom` key is present, not on its value, so a built-in theme
 * must not carry that key at all.
 */
export function ThemeList({ customThemes }: { customThemes: readonly CustomTheme[] }) {
  const { themeId, setThemeId } = useTheme();
  return (
    <ul className="theme-list" aria-label="Switch theme">
      {[...PICKABLE_THEMES, ...customThemes].map((theme) => (
        <li key={theme.id}>
          <button type="button" aria-current={theme.id === themeId} onClick={() => setThemeId(theme.id)}>
            <span className="themed color-dot" {...themeAttributes(theme)} />
            <span className="theme-list__name">{theme.name}</span>
            {"_custom" in theme && <Badge>custom</Badge>}
            {theme.id === themeId && <span aria-hidden="true">✓</span>}
          </button>
        </li>
      ))}
    </ul>
  );
}

/**
 * Expects to sit inside a radiogroup. One card in the whole grid should get `isTabStop`; the
 * others take -1, so Tab enters the group once and does not stop at every card.
 */
function ThemeCard({ theme, isTabStop }: { theme: TokenTheme; isTabStop: boolean }) {
  const { themeId, setThemeId } = useTheme();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button makes picture and name one target
    <button
      type="button"
      className="theme-card"
      role="radio"
      title={theme.name}
      aria-checked={theme.id === themeId}
      tabIndex={isTabStop ? 0 : -1}
      onClick={() => setThemeId(theme.id)}
    >
      <span className="themed theme-card__picture" {...themeAttributes(theme)}>
        <span className="color-dot" />
        <span className="theme-lines" />
      </span>
      <span>
        {theme.name} {theme.id === themeId && <span aria-hidden="true">✓</span>}
      </span>
      <span className="themed theme-card__dots" {...themeAttributes(theme)}>
        {CARD_COLORS.map((token) => (
          <span key={token} className="color-dot" style={{ "--dot": `var(${token})` } as CSSProperties} />
        ))}
      </span>
    </button>
  );
}

export function ThemeCardGrid() {
  const { themeId } = useTheme();
  // If the current theme is one of the user's own, no card matches. The first card then takes the
  // tab stop, as otherwise the keyboard could not enter the grid.
  const tabStop = PICKABLE_THEMES.find(({ id }) => id === themeId) ?? PICKABLE_THEMES[0];
  // The key handler sits on the common parent, so both groups form a single radio group.
  return (
    <div role="radiogroup" aria-label="Themes" onKeyDown={(event) => moveChoice(event, "radio")}>
      {GROUPS.map(({ label, themes }) => (
        <div key={label}>
          <p className="field__label">{label}</p>
          <div className="settings-tiles theme-cards">
            {themes.map((theme) => (
              <ThemeCard key={theme.id} theme={theme} isTabStop={theme === tabStop} />
            ))}
          </div>
        </div>
      ))}
    </div>
  );
}

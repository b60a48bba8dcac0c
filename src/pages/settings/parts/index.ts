/** The building blocks of the settings sections. */
import "../settings.css";

export * from "./AccountDataPointer.tsx";
export * from "./ErrorLine.tsx";
export * from "./FormEnd.tsx";
export * from "./SegmentedControl.tsx";
export * from "./SettingsCard.tsx";
export * from "./SettingsPage.tsx";
export * from "./SettingsRow.tsx";
export * from "./SettingsSlider.tsx";
export * from "./WhenLoaded.tsx";

/**
 * The kit of both clients. Screens are put together from these pieces and from the class names of the style
 * files; `ui/styles.css` is the whole look in one import, loaded once by each client's entry.
 *
 *   buttons   Button (variant, small, busy="Saving…"), IconButton, LinkButton, HoldButton
 *   marks     Mark (index letter), StatusDot, Badge, KeyCap
 *   fields    Field (label, hint, error around one control), TextField, TextAreaField, Select, SearchField
 *   choosing  Segments (legend, pressed buttons), Tabs, ChoiceList (radio with a sentence), Checkbox,
 *             Switch, SwitchRow (checked, onChange), Chip (checked)
 *   news      Notice, AlertLine ("Try again"), StatusLine ("Dismiss"), Toasts, PaneEmptyState, CenteredSpinner,
 *             LoadingState, Skeleton
 *   contents  Card, CardHeader, Tile (inside class "card-grid"), DescriptionList (terms and values), Disclosure
 *   pickRow   PickRow: a row of a list whose chosen entry is shown beside it
 *   dialog    Dialog (modal, size, placement, foot), portalRoot
 *   popover   Popover (say what closes it), PopoverHead, Menu, MenuItem
 *   confirm   ConfirmDialog, useConfirmDialog (answers a promise)
 *   hooks     useLoad, useAction, useLatest, usePoll, useKeptFocus, useFocusTrap, useDragResize, useDismiss
 *   banner    ErrorBanner (a Notice whose action may be one that the service sent)
 *   others    SvgIcon (of={LucideIcon}, small), errorText, copyText, cx
 *   markdown  Markdown (text), inside class "prose"; import it from ui/markdown.tsx, it brings a parser along
 *
 * Classes without a component of their own: moment, title, asked, named, heading, lead, note, cost, number, row,
 * stack, table, steps, terms, turn, prose, code, writing-desk, plate, seal, chart, unseen.
 * Colours, sizes and fonts come from the names in the second half of styles/tokens.css (--ink, --page, --s-4 …).
 */
export * from "./AlertLine.tsx";
export * from "./Badge.tsx";
export * from "./Button.tsx";
export * from "./Card.tsx";
export * from "./CenteredSpinner.tsx";
export * from "./Checkbox.tsx";
export * from "./Chip.tsx";
export * from "./ChoiceList.tsx";
export * from "./ConfirmDialog.tsx";
export * from "./copyText.ts";
export * from "./cx.ts";
export * from "./DescriptionList.tsx";
export * from "./Dialog.tsx";
export * from "./Disclosure.tsx";
export * from "./ErrorBanner.tsx";
export * from "./errorText.ts";
export * from "./Field.tsx";
export * from "./HoldButton.tsx";
export * from "./hooks/useAction.ts";
export * from "./hooks/useDismiss.ts";
export * from "./hooks/useDragResize.ts";
export * from "./hooks/useFocusTrap.ts";
export * from "./hooks/useKeptFocus.ts";
export * from "./hooks/useLatest.ts";
export * from "./hooks/useLoad.ts";
export * from "./hooks/usePoll.ts";
export * from "./IconButton.tsx";
export * from "./KeyCap.tsx";
export * from "./LinkButton.tsx";
export * from "./LoadingState.tsx";
export * from "./Mark.tsx";
export * from "./Menu.tsx";
export * from "./Notice.tsx";
export * from "./PaneEmptyState.tsx";
export * from "./PickRow.tsx";
export * from "./Popover.tsx";
export * from "./SearchField.tsx";
export * from "./Segments.tsx";
export * from "./Select.tsx";
export * from "./Skeleton.tsx";
export * from "./StatusDot.tsx";
export * from "./StatusLine.tsx";
export * from "./SvgIcon.tsx";
export * from "./Switch.tsx";
export * from "./SwitchRow.tsx";
export * from "./Tabs.tsx";
export * from "./TextAreaField.tsx";
export * from "./TextField.tsx";
export * from "./Tile.tsx";
export * from "./Toasts.tsx";

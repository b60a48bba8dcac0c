/**
 * The kit of both clients. Screens are put together from these pieces and from the class names of the style
 * files; `ui/styles.css` is the whole look in one import, loaded once by each client's entry.
 *
 *   buttons   Button (look, small, busy="Saving…"), IconButton, LinkButton, HoldButton
 *   marks     Mark (index letter), StatusDot, Badge, KeyCap
 *   fields    Field (label, hint, error around one control), TextField, TextAreaField, Select, SearchField
 *   choosing  Segments (legend, pressed buttons), Tabs, ChoiceList (radio with a sentence), Tick, Switch, SwitchRow, Chip
 *   news      Notice, AlertLine ("Try again"), StatusLine ("Dismiss"), Toasts, PaneEmptyState, CenteredSpinner,
 *             LoadingState, Bones
 *   contents  Card, CardHeader, Slip (inside class "card-grid"), Facts (terms and values), Reveal
 *   pickRow   PickRow: a row of a list whose chosen entry is shown beside it
 *   dialog    Dialog (modal, size, placement, foot), portalRoot
 *   popover   Popover (say what closes it), PopoverHead, Menu, MenuItem
 *   confirm   ConfirmDialog, useConfirmDialog (answers a promise)
 *   panels    useFocusTrap, useDragResize
 *   banner    ErrorBanner (a Notice whose action may be one that the service sent)
 *   others    SvgIcon (of={LucideIcon}, small), useDismiss, copyText, cx
 *   markdown  Markdown (text), inside class "prose"; import it from ui/markdown.tsx, it brings a parser along
 *
 * Classes without a component of their own: moment, title, asked, named, heading, lead, note, cost, number, row,
 * stack, table, steps, terms, turn, prose, code, writing-desk, plate, seal, chart, unseen.
 * Colours, sizes and fonts come from the names in the second half of styles/tokens.css (--ink, --page, --s-4 …).
 */
export * from "./buttons.tsx";
export * from "./choosing.tsx";
export * from "./confirm.tsx";
export * from "./contents.tsx";
export { copyText } from "./copyText.ts";
export { cx } from "./cx.ts";
export * from "./dialog.tsx";
export * from "./errorBanner.tsx";
export * from "./fields.tsx";
export * from "./icon.tsx";
export * from "./marks.tsx";
export * from "./news.tsx";
export * from "./panels.ts";
export * from "./pickRow.tsx";
export * from "./popover.tsx";
export * from "./useDismiss.ts";

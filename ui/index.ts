/**
 * The kit of both clients, one component a file. Screens are put together from these pieces and from the class names
 * of the style files. Each client's entry loads `ui/styles.css`; a piece that few pages need imports its own styles.
 *
 *   buttons   Button (variant, small, busy="Saving…"), IconButton, LinkButton, HoldButton, CopyButton,
 *             SaveButton (with useSave), LoadMore
 *   marks     Mark (index letter), Avatar, StatusDot, Badge, KeyCap, StarRating, SvgIcon (of={LucideIcon}, small)
 *   fields    Field (label, hint, error around one control), TextField, AmountField (US dollars), TextAreaField,
 *             Select, SearchField, Slider, FileDrop, StarRatingInput
 *   choices   Segments, Tabs, ChoiceList (radio with a sentence), Checkbox, Switch, SwitchRow, Chip (checked),
 *             PickRow (a list's row whose entry is shown beside it), CommandList (search over a list)
 *   feedback  Notice, ErrorBanner (a Notice from what the service sent), AlertLine ("Try again"), StatusLine, Toasts,
 *             UnsentNotice (typed words that can no longer be sent), DeletedBlocksNotice, PaneEmptyState, CenteredSpinner, LoadingState, Skeleton
 *   content   Card (as), CardHeader (`note` is its subtitle), Tile (inside class "card-grid"), DescriptionList,
 *             Disclosure, DataTable (TableFrame for a table of one's own), StatTile (inside StatGrid), Meter, QuestionText (what a person asked)
 *   overlays  Dialog (size, placement, foot), Popover, PopoverHead, Menu, MenuItem, portalRoot
 *   confirm   ConfirmDialog, useConfirmDialog (answers a promise), InlineConfirm (two steps in place)
 *   hooks     useLoad, useAction, useSave, useLatest, usePoll, useFlash, useFileDrop, useKeptFocus, useFocusTrap,
 *             useSettledValue, useFoundNews (reads out what a search has found), useDragResize, useDismissOnOutsideClick, useWidth
 *   helpers   cx, errorText, copyText, downloadText, downloadBlob, localStore, sessionStore, toBase64, fromBase64,
 *             announce (news that no element shows),
 *             focusAfterWait (back to a field whose answer has come),
 *             isComposingKey (for whatever answers to Enter in a text field),
 *             muteLog (for earlier messages that a conversation shows),
 *             showQuestion (scrolls a chat to a question and its answer),
 *             keepFocusNear, speakNews, tellCutPastes (both clients call them once, when they start)
 *
 * Imported by path, because each brings a library along:
 *   ui/markdown     Markdown (text), inside class "prose"
 *   ui/chart        Chart (lines, areas, bars), DonutChart; the library loads when the first one is drawn
 *   ui/codeEditor   CodeEditor (YAML, with an optional JSON Schema); loads when first shown
 *
 * Classes without a component of their own: moment, title, asked, named, heading, lead, note, cost, number, row,
 * stack, table, steps, terms, turn, prose, code, writing-desk, plate, seal, chart, unseen.
 * Colours, sizes and fonts come from the names in the second half of styles/tokens.css (--ink, --page, --s-4 …).
 */
export * from "./AlertLine.tsx";
export * from "./AmountField.tsx";
export * from "./Avatar.tsx";
export * from "./Badge.tsx";
export * from "./Button.tsx";
export * from "./Card.tsx";
export * from "./CenteredSpinner.tsx";
export * from "./Checkbox.tsx";
export * from "./Chip.tsx";
export * from "./ChoiceList.tsx";
export * from "./CommandList.tsx";
export * from "./ConfirmDialog.tsx";
export * from "./CopyButton.tsx";
export * from "./DataTable.tsx";
export * from "./DeletedBlocksNotice.tsx";
export * from "./DescriptionList.tsx";
export * from "./Dialog.tsx";
export * from "./Disclosure.tsx";
export * from "./ErrorBanner.tsx";
export * from "./Field.tsx";
export * from "./FileDrop.tsx";
export * from "./HoldButton.tsx";
export * from "./helpers/base64.ts";
export * from "./helpers/copyText.ts";
export * from "./helpers/cx.ts";
export * from "./helpers/download.ts";
export * from "./helpers/errorText.ts";
export * from "./helpers/focusAfterWait.ts";
export * from "./helpers/isComposingKey.ts";
export * from "./helpers/isSafeUrl.ts";
export * from "./helpers/keepFocusNear.ts";
export * from "./helpers/muteLog.ts";
export * from "./helpers/showQuestion.ts";
export * from "./helpers/speakNews.ts";
export * from "./helpers/storage.ts";
export * from "./helpers/tellCutPastes.ts";
export * from "./helpers/textDirection.ts";
export * from "./hooks/useAction.ts";
export * from "./hooks/useDismissOnOutsideClick.ts";
export * from "./hooks/useDragResize.ts";
export * from "./hooks/useEmptyNews.ts";
export * from "./hooks/useFileDrop.ts";
export * from "./hooks/useFlash.ts";
export * from "./hooks/useFocusTrap.ts";
export * from "./hooks/useFoundNews.ts";
export * from "./hooks/useKeptFocus.ts";
export * from "./hooks/useLatest.ts";
export * from "./hooks/useLoad.ts";
export * from "./hooks/usePoll.ts";
export * from "./hooks/useSave.ts";
export * from "./hooks/useSettledValue.ts";
export * from "./hooks/useWidth.ts";
export * from "./IconButton.tsx";
export * from "./InlineConfirm.tsx";
export * from "./KeyCap.tsx";
export * from "./LinkButton.tsx";
export * from "./LoadingState.tsx";
export * from "./LoadMore.tsx";
export * from "./Mark.tsx";
export * from "./Menu.tsx";
export * from "./Meter.tsx";
export * from "./Notice.tsx";
export * from "./PaneEmptyState.tsx";
export * from "./PickRow.tsx";
export * from "./Popover.tsx";
export * from "./QuestionText.tsx";
export * from "./RedactionBadge.tsx";
export * from "./SaveButton.tsx";
export * from "./SearchField.tsx";
export * from "./Segments.tsx";
export * from "./Select.tsx";
export * from "./Skeleton.tsx";
export * from "./Slider.tsx";
export * from "./StarRating.tsx";
export * from "./StatTile.tsx";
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
export * from "./UnsentNotice.tsx";

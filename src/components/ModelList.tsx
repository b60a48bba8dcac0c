/** The pieces that both model pickers are made of: a search over groups of rows, each with its star. */
import { Check, Star } from "lucide-react";
import { type ComponentProps, type KeyboardEvent, type ReactNode, useId } from "react";
import { cx, IconButton, SearchField, SvgIcon } from "#ui/index.ts";
import "./ModelList.css";

/** The arrow keys walk from the search field through the rows, past their stars. */
function moveThroughRows(event: KeyboardEvent<HTMLElement>): void {
  // Undefined for other keys, which then keep their normal effect, such as typing in the search
  // field.
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  // Read from the page at each key press, so the walk follows the rows as filtered and ordered
  // now. Disabled rows are passed over.
  const stops = [
    ...event.currentTarget.querySelectorAll<HTMLElement>("[type=search], .model-row__pick:enabled"),
  ];
  // Gives -1 when the focus is on something that is no stop, such as a star. The arrow key is then
  // left alone.
  const at = stops.indexOf(event.target as HTMLElement);
  if (!step || at < 0) return;
  event.preventDefault();
  // Wraps at both ends. With 5 stops, down from 4 gives 5 % 5 = 0, the search field; up from 0
  // gives -1, which at() reads as the last row.
  stops.at((at + step) % stops.length)?.focus();
}

export function ModelList({
  search,
  onSearch,
  above,
  below,
  children,
}: {
  search: string;
  onSearch(text: string): void;
  /** Stands between the search field and the rows. */
  above?: ReactNode;
  below?: ReactNode;
  children: ReactNode;
}) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys come from the field and the buttons inside
    <div className="model-list" onKeyDown={moveThroughRows}>
      <SearchField label="Search models" placeholder="Search models…" value={search} onType={onSearch} />
      {above}
      <div className="model-list__rows">{children}</div>
      {below}
    </div>
  );
}

export function ModelGroup({
  title,
  end,
  children,
}: {
  title: string;
  end?: ReactNode;
  children: ReactNode[];
}) {
  const titleId = useId();
  // A group without rows drops its heading too, so callers can pass a filtered list as it is. The
  // check stands after useId because hooks must run on every render.
  if (children.length === 0) return null;
  return (
    <fieldset aria-labelledby={titleId}>
      <div className="model-list__group menu__group">
        <span id={titleId}>{title}</span>
        {end}
      </div>
      {children}
    </fieldset>
  );
}

export interface ModelRowProps extends Pick<ComponentProps<"button">, "title" | "disabled"> {
  name: string;
  selected?: boolean;
  /** Small print under the name. */
  details?: ReactNode;
  star?: ReactNode;
  onPick?(): void;
}

/**
 * The star is a sibling of the picking button, as buttons must not be nested, and a click on it
 * therefore does not pick the row. The remaining props, title and disabled, go to the picking
 * button.
 */
export function ModelRow({ name, selected = false, details, star, onPick, ...button }: ModelRowProps) {
  return (
    <div className={cx("model-row", selected && "model-row--selected")}>
      <button
        type="button"
        className="menu__item model-row__pick"
        aria-current={selected || undefined}
        onClick={onPick}
        {...button}
      >
        <span>
          <strong>{name}</strong> {details && <small className="model-row__details">{details}</small>}
        </span>
        {selected && <SvgIcon of={Check} small />}
      </button>
      {star}
    </div>
  );
}

export function StarButton({
  pressed,
  ...button
}: {
  pressed: boolean;
  label: string;
  title: string;
  onClick(): void;
}) {
  return <IconButton icon={Star} className="model-star" aria-pressed={pressed} {...button} />;
}

/**
 * The label carries the model's name, since a screen reader would otherwise hear the same words
 * for each star in the list. The tooltip can do without it.
 */
export function FavoriteStar({
  name,
  favorite,
  onToggle,
}: {
  name: string;
  favorite: boolean;
  onToggle(): void;
}) {
  return (
    <StarButton
      pressed={favorite}
      label={favorite ? `Remove ${name} from favorites` : `Add ${name} to favorites`}
      title={favorite ? "Remove from favorites" : "Add to favorites"}
      onClick={onToggle}
    />
  );
}

/**
 * The props are spread last, so a name given by the caller replaces the default one.
 */
export const AutoRow = (props: Pick<ModelRowProps, "selected" | "onPick"> & { name?: string }) => (
  <ModelRow name="Auto (Corvane picks)" {...props} />
);

export const NoModelsMatch = ({ search }: { search: string }) => (
  <p className="note model-list__note" role="status">{`No models match "${search}"`}</p>
);

/** A search field over a grouped list, walked with the arrow keys: the inside of a command palette. */
import { Search } from "lucide-react";
import {
  Fragment,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useId,
  useRef,
  useState,
} from "react";
import { isComposingKey } from "./helpers/isComposingKey.ts";
import { SvgIcon } from "./SvgIcon.tsx";
import "./styles/commandList.css";

export interface CommandItem {
  id: string;
  /** A heading stands wherever the group changes. */
  group?: string | undefined;
  title: ReactNode;
  note?: ReactNode;
  /** A mark or an icon before the title. */
  start?: ReactNode;
  end?: ReactNode;
}

export interface CommandListProps<Item extends CommandItem> {
  /** Already filtered by `query`, and in order. */
  items: readonly Item[];
  query: string;
  onQueryChange(query: string): void;
  onRun(item: Item): void;
  searchLabel: string;
  listLabel: string;
  placeholder?: string;
  /** Stands at the end of the search line. */
  searchEnd?: ReactNode;
  /** Shown when there is no item. */
  empty: ReactNode;
  /** Whether the arrow keys go on from the last item to the first. */
  wraps?: boolean;
  /** Makes the field a combobox that keeps the focus, also against Tab, and names the ids that it points at. */
  combobox?: { listId: string; optionPrefix: string };
  inputRef?: Ref<HTMLInputElement>;
}

export function CommandList<Item extends CommandItem>({
  items,
  query,
  onQueryChange,
  onRun,
  searchLabel,
  listLabel,
  placeholder,
  searchEnd,
  empty,
  wraps = true,
  combobox,
  inputRef,
}: CommandListProps<Item>) {
  const generatedId = useId();
  const id = combobox?.listId ?? generatedId;
  const optionId = (item: Item, index: number) =>
    combobox ? combobox.optionPrefix + item.id : `${id}-${index}`;
  const list = useRef<HTMLDivElement>(null);
  const [wanted, setSelected] = useState(0);
  const selected = Math.min(wanted, items.length - 1);
  const current = items[selected];

  useEffect(() => {
    list.current?.querySelectorAll('[role="option"]')[selected]?.scrollIntoView?.({ block: "nearest" });
  }, [selected]);

  const onKeyDown = (event: KeyboardEvent) => {
    if (combobox && event.key === "Tab") event.preventDefault();
    if (!current || isComposingKey(event)) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step)
      setSelected(wraps ? (selected + step + items.length) % items.length : Math.max(0, selected + step));
    else if (event.key === "Enter") onRun(current);
    else return;
    event.preventDefault();
  };

  return (
    <div className="command-list">
      <div className="search">
        <SvgIcon of={Search} small />
        <input
          ref={inputRef}
          type="search"
          aria-label={searchLabel}
          {...(combobox && {
            role: "combobox",
            "aria-expanded": items.length > 0,
            "aria-autocomplete": "list",
          })}
          aria-controls={id}
          aria-activedescendant={current && optionId(current, selected)}
          placeholder={placeholder}
          value={query}
          onKeyDown={onKeyDown}
          onChange={(event) => {
            onQueryChange(event.target.value);
            setSelected(0);
          }}
        />
        {searchEnd}
      </div>
      <div className="menu" role="listbox" aria-label={listLabel} id={id} ref={list} onKeyDown={onKeyDown}>
        {items.map((item, index) => (
          <Fragment key={item.id}>
            {item.group && item.group !== items[index - 1]?.group && (
              <p className="menu__group" role="presentation">
                {item.group}
              </p>
            )}
            <button
              type="button"
              className="menu__item"
              role="option"
              id={optionId(item, index)}
              aria-selected={index === selected}
              onMouseMove={() => setSelected(index)}
              onFocus={() => setSelected(index)}
              onClick={() => onRun(item)}
            >
              {item.start}
              <span>
                <strong>{item.title}</strong>
                {item.note && <small>{item.note}</small>}
              </span>
              {item.end}
            </button>
          </Fragment>
        ))}
      </div>
      {items.length === 0 && (
        <p className="command-list__empty" role="status">
          {empty}
        </p>
      )}
    </div>
  );
}

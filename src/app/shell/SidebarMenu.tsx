/** A menu that hangs from a full-width button of the sidebar. */
import { type ReactNode, useState } from "react";
import { useNavigate } from "react-router";
import { Menu, Popover } from "#ui/index.ts";

interface MenuActions {
  close(): void;
  /** Closes the menu and goes to a page. */
  goTo(path: string): void;
}

interface SidebarMenuProps {
  label: string;
  /** The button's accessible name. It holds the words on the button, for those who say what they see. */
  triggerLabel: string;
  triggerClass: string;
  /** What the button shows. */
  face: ReactNode;
  side?: "top" | "bottom";
  onNavigate(): void;
  children(actions: MenuActions): ReactNode;
}

export function SidebarMenu({
  label,
  triggerLabel,
  triggerClass,
  face,
  side = "bottom",
  onNavigate,
  children,
}: SidebarMenuProps) {
  const navigate = useNavigate();
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  const goTo = (path: string) => {
    close();
    onNavigate();
    void navigate(path);
  };
  return (
    <Popover
      open={open}
      onOpenChange={setOpen}
      label={label}
      side={side}
      className="sidebar-menu"
      trigger={
        <button type="button" className={triggerClass} aria-label={triggerLabel} aria-haspopup="menu">
          {face}
        </button>
      }
    >
      <Menu label={label}>{children({ close, goTo })}</Menu>
    </Popover>
  );
}

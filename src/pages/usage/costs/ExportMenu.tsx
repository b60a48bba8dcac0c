/** The four files of a period's spending, as links in a small menu. */
import { ChevronDown, Download } from "lucide-react";
import { useState } from "react";
import { Button, Menu, Popover, SvgIcon } from "#ui/index.ts";
import { listExportLinks, type SpendChoice } from "../api.ts";
import "../usage.css";

/**
 * Shows a button that opens a popover with one link for each entry listExportLinks gives for the
 * current choice. The open state is held here because a click on a link must close the popover
 * too, while the browser follows the href. Labels serve as keys, so they have to differ.
 */
export function ExportMenu({ choice }: { choice: SpendChoice }) {
  const [open, setOpen] = useState(false);
  return (
    <Popover
      open={open}
      onOpenChange={setOpen}
      label="Export"
      align="end"
      className="usage-popover"
      trigger={
        <Button variant="quiet" small>
          <SvgIcon of={Download} small /> Export <SvgIcon of={ChevronDown} small />
        </Button>
      }
    >
      <Menu label="Files">
        {listExportLinks(choice).map(({ label, href }) => (
          <a key={label} className="menu__item" role="menuitem" href={href} onClick={() => setOpen(false)}>
            <span>{label}</span>
          </a>
        ))}
      </Menu>
    </Popover>
  );
}

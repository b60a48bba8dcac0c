/** The user's own keys for model vendors: a card for each vendor, whose dialog takes the key and never shows it. */

import { useState } from "react";
import { vendorDescription, vendorLabel } from "#common/vendors.ts";
import { AlertLine, Badge, SearchField, Skeleton, StatusLine, Tile, useAction, useLoad } from "#ui/index.ts";
import { type Connection, connectionsBridge, type Payload } from "../../lib/bridge/index.ts";
import { confirmed } from "../../lib/questions.ts";
import { ConnectionDialog } from "./ConnectionDialog.tsx";
import { matchesProvider } from "./providers.ts";

/**
 * Reads the vendor rows over the bridge, draws a tile for those that match the search, and opens a
 * dialog on the selected one. Saving and removing share one action with one busy flag and one
 * error, and `doing` tells the dialog which of the two is under way. After either, the list is
 * read again, so that the tiles follow the stored state and not the click. Error and notice go to
 * the dialog while one is open, and to the page otherwise.
 */
export function ConnectionsWorkspace() {
  const list = useLoad(connectionsBridge.list);
  const action = useAction();
  const [doing, setDoing] = useState<"save" | "remove">("save");
  const [search, setSearch] = useState("");
  const [selected, setSelected] = useState<Connection>();
  const [notice, setNotice] = useState("");
  // A failed load counts as an empty list and not as undefined, because undefined draws the
  // skeleton, which would go on promising rows beside the error.
  const rows = list.error === undefined ? list.data : [];
  // The action's failure hides the list's, and an empty action error falls through to it.
  const error = action.error || list.error?.message;

  // Both sources of `error` are dealt with here. What is repeated is the reading of the list, not
  // the save or removal that failed.
  const tryAgain = () => {
    action.clearError();
    void list.reload();
  };
  // Error and notice belong to no vendor, so they go before a dialog opens. Otherwise one vendor's
  // failure would stand in the next one's dialog.
  const open = (row: Connection) => {
    action.clearError();
    setNotice("");
    setSelected(row);
  };

  const connect = (fields: Payload<"connections.set">) => {
    setNotice("");
    setDoing("save");
    // The promise is handed back, unlike in disconnect, so that the dialog can wait for the end of
    // the save.
    return action.run(async () => {
      const { validated, reason } = await connectionsBridge.set(fields);
      const name = vendorLabel(fields.vendor);
      // Set before the list is read again, so the outcome doesn't wait for that. Without a reason
      // the second text would end in a space, hence the trim.
      setNotice(
        validated
          ? `${name} was validated and connected.`
          : `${name}'s key was saved, but could not be checked with the vendor. ${reason ?? ""}`.trim(),
      );
      // `selected` is a copy of a row, which reading the list does not change, so it has to be
      // marked as configured separately.
      await list.reload();
      // Another one may be open by now.
      setSelected((row) => (row?.vendor === fields.vendor ? { ...row, configured: true } : row));
    });
  };

  const disconnect = async ({ vendor }: Connection) => {
    const name = vendorLabel(vendor);
    const question = `Remove the encrypted ${name} credential from this computer?`;
    // A "no" leaves before anything has changed, and an earlier notice stays.
    if (!(await confirmed(question, "Remove"))) return;
    setDoing("remove");
    void action.run(async () => {
      const { removed } = await connectionsBridge.remove(vendor);
      // Asked of the bridge directly, since the check below needs the rows themselves. They also
      // go into the list before that check, so the tiles are current even when it throws.
      const now = await connectionsBridge.list();
      list.setData(now);
      // Success takes both: the service says it removed the key, and the new list shows the vendor
      // as not configured. With removed true and the row still configured it throws, and so it
      // does with removed false and the row gone. The throw also skips the closing of the dialog,
      // which then shows the error.
      if (!removed || now.some((row) => row.vendor === vendor && row.configured))
        throw new Error(
          `${name} may still be connected: the local service did not confirm that its key is gone. Try again.`,
        );
      setNotice(`${name} was disconnected.`);
      // Closes the dialog of this vendor and leaves another's open. Once none is open, the notice
      // shows on the page.
      setSelected((row) => (row?.vendor === vendor ? undefined : row));
    });
  };

  return (
    <section className="connections-workspace" aria-label="Vendor connections">
      <header>
        <p className="lead">Add your own vendor keys. Keys are encrypted on this computer.</p>
        <p className="note">
          A key answers everybody who uses this window, whichever account is signed in, also after you have
          signed out. Its owner pays, and may read the questions at the vendor. “Disconnect” ends that.
        </p>
      </header>
      <div className="connections-toolbar">
        <SearchField label="Search vendors" placeholder="Find a vendor…" value={search} onType={setSearch} />
        <Badge>Keys are encrypted before storage</Badge>
      </div>
      {error && !selected && <AlertLine onRetry={tryAgain}>{error}</AlertLine>}
      {notice && !selected && <StatusLine onDismiss={() => setNotice("")}>{notice}</StatusLine>}
      {rows ? (
        <div className="connections-grid card-grid">
          {rows
            .filter((row) => matchesProvider(row, search))
            .map((row) => {
              const [name, description] = [vendorLabel(row.vendor), vendorDescription(row.vendor)];
              return (
                <Tile
                  key={row.vendor}
                  name={name}
                  note={description}
                  aside={row.label}
                  badge={row.configured ? <Badge tone="good">Connected</Badge> : <Badge>Connect</Badge>}
                  onOpen={() => open(row)}
                />
              );
            })}
        </div>
      ) : (
        <Skeleton lines={6} label="Reading encrypted vendor connections…" />
      )}
      {selected && (
        <ConnectionDialog
          key={selected.vendor}
          connection={selected}
          saving={action.busy && doing === "save"}
          removing={action.busy && doing === "remove"}
          error={error}
          notice={notice}
          onSave={connect}
          onDisconnect={() => disconnect(selected)}
          onClose={() => setSelected(undefined)}
        />
      )}
    </section>
  );
}

/** The encrypted containers on this device, who may open them, and their export. */

import { useEffect, useState } from "react";
import { AlertLine, Button, DescriptionList, StatusLine, useAction, useLoad } from "#ui/index.ts";
import { useSyncStatus } from "../../bars/useStatus.ts";
import { Answer } from "../../lib/Answer.tsx";
import { type VaultSummary, vaultBridge } from "../../lib/bridge/index.ts";
import { FailureLine } from "../../lib/failureLine.tsx";
import { formatDateTime, formatSize } from "../../lib/format.ts";
import { ContainerMembers } from "./ContainerMembers.tsx";
import { VAULTS_CHANGED } from "./TeamVaultForm.tsx";
import { useRecoveryBackedUp } from "./useRecoveryBackedUp.ts";

/**
 * A kind without an entry here is shown by its raw value, because the card falls back to
 * `vault.kind`.
 */
const CONTAINER_KIND_LABELS: Record<string, string> = {
  personal: "Personal",
  team: "Team",
  share: "Shared folder",
};

/** Texts alone take many years to get there. */
const NEARLY_FULL = 0.75;

/**
 * Each entry becomes one row with its own button, and its `format` is what the bridge receives.
 * `as const` keeps the formats as literal types, from which `save` takes its parameter type, so a
 * new entry widens that type by itself. `noteOnImports` is shown for the personal container only.
 */
const EXPORTS = [
  {
    format: "encrypted",
    note: "An encrypted export stays unreadable to anyone without your recovery phrase or a device that holds a key for this container. “Import file” on the Memory page reads it back.",
    noteOnImports: "It has what you imported or captured on this computer, too.",
    action: "Export encrypted",
  },
  {
    format: "plaintext",
    note: "A readable export is not protected: anyone who opens the file can read every conversation inside it. It can be imported too.",
    noteOnImports: "What you imported or captured is not in it: “Export” on the Memory page has that.",
    action: "Export as readable text",
  },
] as const;

/**
 * Takes the place of `noteOnImports` for each container whose kind is not "personal".
 */
const NOTE_ON_OTHERS = "None of your conversations is in it: they are in the container “Personal”.";

/**
 * Draws one card per container. The size warning begins strictly above three quarters of
 * `maxSizeBytes`: with a limit of 4,000,000,000 bytes, a container of 3,000,000,000 has no warning
 * yet, and one byte more brings it. Only team containers get the list of members.
 */
export function VaultContainers() {
  const status = useSyncStatus();
  const list = useLoad(vaultBridge.list, { revision: status });
  // After a failed load no cards from earlier data stand beside the failure line. The hint for an
  // empty list asks for `list.error` as well, or this empty array would make it claim that there
  // are no containers. While there is no data yet, neither hint nor cards appear.
  const vaults = list.error ? [] : list.data;
  const { reload } = list;

  // The form that creates team vaults shares no state with this list, so a window event carries
  // the news. When `reload` changes, the old listener is taken off before the new one is added.
  useEffect(() => {
    // The wrapper keeps the event object from being passed to `reload` as an argument, and the
    // same function reference is needed again to remove the listener.
    const again = () => void reload();
    window.addEventListener(VAULTS_CHANGED, again);
    return () => window.removeEventListener(VAULTS_CHANGED, again);
  }, [reload]);

  return (
    <section className="containers" aria-label="Containers">
      <h2 className="heading">Containers</h2>
      <FailureLine action="" load={list} />
      {status.damagedFiles?.map((file) => (
        <AlertLine key={file}>
          A vault on this device is damaged, so conversations may be missing. If another of your devices holds
          it, pairing again brings it back: show a pairing code here and type it on that device. What you say
          meanwhile is kept. The damaged file is <code>{file}</code>.
        </AlertLine>
      ))}
      {vaults?.length === 0 && !list.error && (
        <p className="lead">
          Containers appear here once an identity exists. Each one holds conversations and facts, encrypted on
          this device.
        </p>
      )}
      {vaults?.map((vault) => (
        <article key={vault.vaultId} className="container-card">
          <h3 className="named">{vault.name}</h3>
          <DescriptionList
            pairs={[
              ["Kind", CONTAINER_KIND_LABELS[vault.kind] ?? vault.kind],
              ["Size", formatSize(vault.sizeBytes, "gigabytes")],
              ["Devices holding a key", vault.keyHolders.map(({ label }) => label).join(", ")],
              [
                "Last synchronized",
                vault.lastSyncAt ? formatDateTime(vault.lastSyncAt) : "Not synchronized yet",
              ],
            ]}
          />
          {vault.sizeBytes > vault.maxSizeBytes * NEARLY_FULL && (
            <AlertLine>
              From about {formatSize(vault.maxSizeBytes, "gigabytes")} on, this computer's memory is too small
              to pair or export a container. “Export” on the Memory page still saves all conversations: use
              that one, and then remove old conversations there, on each of your devices.
            </AlertLine>
          )}
          {vault.kind === "team" && <ContainerMembers vaultId={vault.vaultId} name={vault.name} />}
          <Exports vault={vault} />
        </article>
      ))}
    </section>
  );
}

/**
 * Each card has its own instance, so the notice and the chosen format belong to one container and
 * do not show up on another card.
 */
function Exports({ vault }: { vault: VaultSummary }) {
  const [notice, setNotice] = useState("");
  // The format of the latest export, kept after it has finished: it decides which button shows the
  // progress text and whether the notice is about an encrypted file.
  const [chosen, setChosen] = useState("");
  const { busy, error, run } = useAction();
  // The comparison with `false` is strict, because undefined means that the backup state is not
  // known, and then no warning is given. This is worked out on each render, so the added sentence
  // disappears from a standing notice once the phrase counts as backed up.
  const isUnopenable = useRecoveryBackedUp() === false && chosen === "encrypted";
  const save = (format: (typeof EXPORTS)[number]["format"]) => {
    // Without this, the path of an earlier export would stand next to the error of a failed one.
    setNotice("");
    setChosen(format);
    void run(async () => {
      // When the export is rejected, the notice stays empty and only the error line is shown.
      const { exportPath } = await vaultBridge.exportVault(vault.vaultId, format);
      setNotice(`Saved to ${exportPath}.`);
    });
  };

  // Both buttons are disabled while one export runs, since they share one notice and one chosen
  // format, but only the clicked one changes its label.
  return (
    <>
      <div className="container-card__exports">
        {EXPORTS.map(({ format, note, noteOnImports, action }) => (
          <div key={format}>
            <p className="note">
              {note} {vault.kind === "personal" ? noteOnImports : NOTE_ON_OTHERS}
            </p>
            <Button
              small
              aria-description={vault.name}
              busy={busy && chosen === format && "Exporting…"}
              disabled={busy}
              onClick={() => save(format)}
            >
              {action}
            </Button>
          </div>
        ))}
      </div>
      {error && (
        <Answer>
          <AlertLine>{error}</AlertLine>
        </Answer>
      )}
      {notice && (
        <Answer>
          <StatusLine onDismiss={() => setNotice("")}>
            {notice}
            {isUnopenable &&
              " Now write down this computer's recovery phrase, above: no other phrase opens the file elsewhere."}
          </StatusLine>
        </Answer>
      )}
    </>
  );
}

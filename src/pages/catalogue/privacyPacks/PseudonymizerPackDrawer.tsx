/** A privacy pack's patterns, a box to try them in, and installing or uninstalling it. */
import { useState } from "react";
import type { TemplateItem } from "#common/api/marketplace.ts";
import type { PackTestResult } from "#common/api/privacyPacks.ts";
import type { PseudonymizerPattern } from "#common/catalogue/manifest.ts";
import { pluralize } from "#common/text.ts";
import {
  Badge,
  Button,
  DataTable,
  Dialog,
  LoadingState,
  Notice,
  useAction,
  useConfirmDialog,
  useLoad,
} from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { DrawerSection } from "../marketplace/DrawerSection.tsx";
import { toggleInList } from "../marketplace/formParts.tsx";
import { TextBox } from "../marketplace/TemplatePreview.tsx";
import { installPack, listInstalledPacks, loadPatterns, testPack, uninstallPack } from "./api.ts";

/**
 * The drawer loads the list of installed packs and the patterns of the offered version separately,
 * and picks its buttons by comparing the installed version with the offered one. Installing and
 * uninstalling go through one shared action, and the parent hears of either only after the request
 * has succeeded. The table below remembers which rows are open by pattern id, so several can be
 * open at once. The tester keeps its own text, result and error, and needs only the slug, so it
 * works even where the patterns could not be loaded.
 */
function PatternTable({ patterns }: { patterns: readonly PseudonymizerPattern[] }) {
  const [openIds, setOpenIds] = useState<string[]>([]);
  function drawToggle({ id, label }: PseudonymizerPattern) {
    const isOpen = openIds.includes(id);
    return (
      <Button
        small
        variant="quiet"
        aria-expanded={isOpen}
        aria-label={`${isOpen ? "Collapse" : "Expand"} ${label || id}`}
        onClick={() => setOpenIds(toggleInList(openIds, id))}
      >
        {isOpen ? "▲" : "▼"}
      </Button>
    );
  }
  return (
    <DataTable
      label="Patterns"
      rows={patterns}
      rowKey={({ id }) => id}
      empty="No patterns found in manifest."
      columns={[
        { key: "label", header: "Pattern", cell: ({ id, label }) => label || id },
        { key: "prefix", header: "Token prefix", cell: ({ prefix }) => <code>{prefix}</code> },
        { key: "toggle", header: "Details", headerHidden: true, numeric: true, cell: drawToggle },
      ]}
      renderDetails={({ id, regex, flags }) =>
        openIds.includes(id) && (
          <>
            <code className="market-prose">{regex}</code>
            {flags && <p className="note">Flags: {flags}</p>}
          </>
        )
      }
    />
  );
}

/**
 * The matching is done by the service, which gets the slug and the text but no version. The text
 * is sent as typed: trimming only decides whether the button is enabled.
 */
function PackPatternTester({ slug }: { slug: string }) {
  const [text, setText] = useState("");
  const [result, setResult] = useState<PackTestResult>();
  const test = useAction();
  function run(): void {
    // The old result goes first. Otherwise a failed run would show its error beside the output of
    // an earlier text.
    setResult(undefined);
    // The result is stored inside the action, so a rejected request skips that step and surfaces
    // through test.error. The promise itself can be dropped because busy and error carry the
    // outcome.
    void test.run(async () => setResult(await testPack(slug, text)), "Test failed");
  }
  return (
    <>
      <textarea
        className="input"
        rows={4}
        aria-label="Sample text"
        placeholder="Paste sample text to test this pack's patterns…"
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <div className="market-spread">
        <Button small disabled={text.trim() === ""} busy={test.busy && "Running…"} onClick={run}>
          Test patterns
        </Button>
        <span className="note" role="status">
          {result && `${pluralize(result.spans_redacted, "replacement")} · ${result.latency_ms}ms`}
        </span>
      </div>
      {result && (
        <>
          <p className="field__label">Redacted output</p>
          <TextBox label="Redacted output" text={result.redacted_text} />
        </>
      )}
      <ActionError text={test.error} />
    </>
  );
}

export interface PseudonymizerPackDrawerProps {
  pack: TemplateItem;
  onClose(): void;
  /**
   * Called once the service has accepted the installation, for a first install and for an update
   * alike, with the service's reply.
   */
  onInstalled(pack: TemplateItem, reply: { message: string }): void;
  onUninstalled(pack: TemplateItem): void;
}

/**
 * The version on offer decides what is shown. With 1.0.0 installed and 1.1.0 offered, both
 * "Uninstall" and "Update to 1.1.0" appear; with equal versions only "Uninstall" does; with
 * nothing installed only "Install pack" does. The test is for a difference, not for a higher
 * number, so any other installed version brings up the update button.
 */
export function PseudonymizerPackDrawer({
  pack,
  onClose,
  onInstalled,
  onUninstalled,
}: PseudonymizerPackDrawerProps) {
  // The fallback is used throughout: in the path that loads the patterns, in the body of the
  // install request and in the comparison with the installed version.
  const { slug, version = "latest", verified } = pack;
  // Undefined covers three cases: the list is still loading, it failed to load, or the pack is not
  // in it. All three are drawn as not installed.
  const installed = useLoad(listInstalledPacks).data?.find((own) => own.slug === slug);
  // A failure here stays within the patterns section, which offers a retry. Installing and
  // uninstalling do not wait for this load, but the uninstall question words its warning by
  // whether the patterns arrived.
  const patterns = useLoad(() => loadPatterns(slug, version));
  // One action for both requests, so a single error line serves them and the buttons react while
  // either is running.
  const change = useAction();
  // The question has to be rendered for the confirmation to appear, which is why it sits at the
  // end of the dialog.
  const [confirm, question] = useConfirmDialog();

  const install = () =>
    change.run(async () => onInstalled(pack, await installPack(slug, version)), "Install failed");
  // Nothing is sent until the user confirms. The message takes the cautious wording whenever the
  // patterns are absent, which includes the time before they have loaded.
  async function uninstall(): Promise<void> {
    const isSure = await confirm({
      title: "Uninstall pack?",
      // A withdrawn pack's patterns can't be read any more.
      message: `This pack's patterns will stop applying to your prompts. ${
        patterns.data
          ? "You can reinstall from the marketplace."
          : "If it has left the marketplace, you can't install it again."
      }`,
      confirmLabel: "Uninstall",
    });
    // The result of run is tested as well as the answer, so a failed request leaves the drawer as
    // it is, with the error shown, and onUninstalled is not called.
    if (isSure && (await change.run(() => uninstallPack(slug), "Uninstall failed"))) onUninstalled(pack);
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      placement="right"
      focusesField={false}
      className="market-drawer"
      title={pack.name}
      description={pack.description}
    >
      <div className="flow market-drawer__body">
        <div className="market-spread">
          <span className="market-tags">
            <Badge tone={verified ? "good" : "warning"}>{verified ? "Verified" : "Unsigned"}</Badge>
            {verified && <Badge>Signed by author</Badge>}
          </span>
          <span className="row">
            {installed && <span className="market-good">Installed</span>}
            {installed && (
              <Button disabled={change.busy} onClick={uninstall}>
                Uninstall
              </Button>
            )}
            {installed?.version !== version && (
              <Button variant="primary" busy={change.busy && "Installing…"} onClick={install}>
                {installed ? `Update to ${version}` : "Install pack"}
              </Button>
            )}
          </span>
        </div>
        <ActionError text={change.error} />
        <Notice kind={verified ? "success" : "warning"}>
          {verified
            ? "This pack has been reviewed and verified by an administrator of this service."
            : "This pack has not been verified. Review all patterns before installing."}
        </Notice>
        <DrawerSection title={`Patterns (${patterns.data?.length ?? "…"})`}>
          <p className="note">
            Once installed, they apply to every message but one that you send as written, and those from
            Corvane Desktop while a vendor is connected there: they go from your computer straight to the
            vendor.
          </p>
          {patterns.loading && <LoadingState inline />}
          <QueryError error={patterns.error} onRetry={patterns.reload} />
          {patterns.data && <PatternTable patterns={patterns.data} />}
        </DrawerSection>
        <DrawerSection title="Test this pack">
          <PackPatternTester slug={slug} />
        </DrawerSection>
      </div>
      {question}
    </Dialog>
  );
}

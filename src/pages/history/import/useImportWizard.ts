/** The guided import of an export: choosing its vendor, reading the file, and uploading what it holds. */
import { useState } from "react";
import { detectExportVendor, EXPORT_READERS, type ExportVendor } from "#common/imports/readExport.ts";
import { errorText, localStore, useLatest } from "#ui/index.ts";
import { trackProductEvent } from "../../../lib/consent/productEvents.ts";
import { announceConversationsChanged } from "../../../lib/history/changes.ts";
import { type ConversationRecord, deriveConversationId } from "../../../lib/history/record.ts";
import { uploadConversation } from "../../../lib/history/upload.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { type ExportFile, HtmlTakeoutError, isZipFile, readExportFile } from "./exportFile.ts";
import { type ImportSummary, summarizeImport, toRecord } from "./records.ts";
import { IMPORT_VENDORS, type ImportVendor } from "./vendors.ts";

type ReadFile = ExportFile & { name: string };

export interface ImportResult {
  imported: number;
  failed: number;
}

interface WizardState {
  stage: "source" | "instructions" | "upload";
  vendor?: ImportVendor | undefined;
  /** The vendor was told from the file, not chosen. */
  detected?: boolean;
  /** A file that was read but not recognised; `unrecognised` until the user has dismissed the notice. */
  pending?: ReadFile | undefined;
  unrecognised?: boolean;
  preview?:
    | { records: ConversationRecord[]; summary: ImportSummary; extractedFrom: string | undefined }
    | undefined;
  error?: string | undefined;
  reading?: { percent?: number } | undefined;
  uploaded?: number | undefined;
  result?: ImportResult | undefined;
}

const BATCH = 10;
const PROGRESS_FROM_BYTES = 10 * 1024 * 1024;
const EMPTY_EXPORT = "We found the file but couldn't find any conversations in it. The export may be empty.";
const OTHER_FAILURE =
  "Something went wrong with that file. Try a different vendor below, or use the CLI: `dw import <path>`";

function explainReadFailure(failure: unknown): string {
  const message = errorText(failure);
  if (failure instanceof HtmlTakeoutError) return message;
  if (/zip|ZIP|too large/.test(message))
    return "That file is larger than your browser can handle. Try uploading it with the Corvane CLI instead: `dw import <path>`";
  if (/JSON|parse/.test(message))
    return "We couldn't read that file. Make sure you downloaded the full export (not a partial file), then try again.";
  return OTHER_FAILURE;
}

function previewOf(reader: ExportVendor, { data, name, pickedFile }: ReadFile): Partial<WizardState> {
  try {
    const records = EXPORT_READERS[reader](data).map(toRecord);
    const summary = summarizeImport(records);
    if (summary.messages === 0) return { error: EMPTY_EXPORT };
    const preview = { records, summary, extractedFrom: pickedFile === name ? undefined : name };
    return { stage: "upload", pending: undefined, preview };
  } catch {
    return { error: OTHER_FAILURE };
  }
}

/** `unlock` gives a Private account the chance to load its key before anything is encrypted. */
export function useImportWizard(unlock: () => Promise<boolean>) {
  const [state, setState] = useState<WizardState>({ stage: "source" });
  const update = (change: Partial<WizardState>) => setState((before) => ({ ...before, ...change }));
  const begin = useLatest();

  async function readFile(file: File): Promise<void> {
    const isNewest = begin();
    const finish = (change: Partial<WizardState>) => isNewest() && update({ reading: undefined, ...change });
    update({ error: undefined, unrecognised: false, preview: undefined, reading: {} });
    const showProgress = (percent: number) => void finish({ reading: { percent } });
    try {
      const isLarge = isZipFile(file) && file.size > PROGRESS_FROM_BYTES;
      const read = { ...(await readExportFile(file, isLarge ? showProgress : undefined)), name: file.name };
      const chosen = state.stage === "upload" ? state.vendor?.reader : undefined;
      const reader = chosen ?? detectExportVendor(read.data);
      if (!reader) return void finish({ pending: read, unrecognised: true });
      const vendor = IMPORT_VENDORS.find(({ key }) => key === reader);
      finish({ ...(!chosen && { vendor, detected: true }), ...previewOf(reader, read) });
    } catch (failure) {
      finish({ error: explainReadFailure(failure) });
    }
  }

  function chooseVendor(vendor: ImportVendor): void {
    begin();
    update({
      vendor,
      detected: false,
      unrecognised: false,
      error: undefined,
      preview: undefined,
      reading: undefined,
    });
    if (state.pending && vendor.reader) update(previewOf(vendor.reader, state.pending));
    else update({ stage: vendor.reader ? "upload" : "instructions" });
  }

  async function addToHistory(): Promise<void> {
    const records = state.preview?.records;
    const userId = authStore.getState().user?.id;
    if (!records) return;
    if (!userId) return update({ error: "You need to be signed in to import conversations." });
    if (!(await unlock()))
      return update({ error: "Unlock your vault to import: your conversations are encrypted with its key." });

    const upload = async (record: ConversationRecord) => {
      const conversationId = await deriveConversationId(record, userId);
      // The import goes on behind other pages, but never into the account of whoever signs in next.
      if (authStore.getState().user?.id !== userId) throw new Error("Signed out");
      await uploadConversation(record, { conversationId });
    };
    let imported = 0;
    for (let at = 0; at < records.length; at += BATCH) {
      update({ uploaded: at, error: undefined });
      const outcomes = await Promise.allSettled(records.slice(at, at + BATCH).map(upload));
      imported += outcomes.filter(({ status }) => status === "fulfilled").length;
    }
    const failed = records.length - imported;
    if (imported > 0) {
      localStore.set("dw_import_done", "1");
      trackProductEvent("import_completed", {
        vendor: state.vendor?.key,
        conversation_count: imported,
        failed,
      });
      announceConversationsChanged();
    }
    setState({ stage: "source", result: { imported, failed } });
  }

  function startOver(): void {
    begin();
    setState({ stage: "source" });
  }

  return { ...state, update, readFile, chooseVendor, addToHistory, startOver };
}

export type ImportWizard = ReturnType<typeof useImportWizard>;

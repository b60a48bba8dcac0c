/** The place of the daily digest, which does not exist yet. */
import { ClipboardList } from "lucide-react";
import { PaneEmptyState, SvgIcon } from "#ui/index.ts";
import { ReportPage } from "../../components/report/index.ts";

/**
 * The content is fixed: the component takes no props, loads nothing and holds no state, so it
 * needs no ReportState around it and shows the same empty state on every visit.
 */
export default function DigestPage() {
  return (
    <ReportPage title="Daily digest" lead="Your AI activity, summarized.">
      <PaneEmptyState
        icon={<SvgIcon of={ClipboardList} />}
        text={
          <>
            <strong>Digest coming soon</strong>
            <br />A daily summary of your AI conversations, costs, and insights — available once the feature
            ships.
          </>
        }
      />
    </ReportPage>
  );
}

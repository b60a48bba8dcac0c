/** The latest video for contributors, and links to the earlier ones. */
import { ExternalLink } from "../../../components/ExternalLink.tsx";
import { ReportSection } from "../../../components/report/index.ts";
import "./community.css";

/** Only a share address of the video host is framed: any other page could pose as part of the app. */
export function toEmbedUrl(url: string, host: string | null): string | undefined {
  const sharePath = `https://${host}/share/`;
  return host && url.startsWith(sharePath)
    ? `https://${host}/embed/${url.slice(sharePath.length)}`
    : undefined;
}

export interface ContributorUpdatesProps {
  latest: string;
  /** The newest first. */
  archive: readonly string[];
  host: string | null;
}

export function ContributorUpdates({ latest, archive, host }: ContributorUpdatesProps) {
  const embedUrl = toEmbedUrl(latest, host);
  return (
    <ReportSection
      title="Latest contributor update"
      actions={<ExternalLink href={latest}>Watch on Loom</ExternalLink>}
    >
      {embedUrl && (
        <iframe className="contributor-video" title="Contributor update" src={embedUrl} allowFullScreen />
      )}
      {archive.length > 0 && (
        <div className="stack">
          <h3 className="note">Archive</h3>
          <ul className="row">
            {archive.map((url, index) => (
              <li key={url}>
                <ExternalLink href={url}>Update #{archive.length - index}</ExternalLink>
              </li>
            ))}
          </ul>
        </div>
      )}
    </ReportSection>
  );
}

/** The address of the issue tracker's form for a new bug, with what is known about this browser filled in. */
export function buildIssueReportUrl({
  repoUrl,
  appVersion,
  userAgent = "unknown",
  route = "unknown",
}: {
  repoUrl: string;
  appVersion: string;
  userAgent?: string;
  route?: string;
}): string {
  const body = [`App version: ${appVersion}`, `Browser/OS: ${userAgent}`, `Route: ${route}`].join("\n");
  return `${repoUrl.replace(/\/+$/, "")}/issues/new?${new URLSearchParams({ template: "bug_report.md", body })}`;
}

/** The parts of pages that report figures: the usage pages and those of administrators. */
import "./report.css";

export * from "./HashLine.tsx";
export * from "./PillSelector.tsx";
export * from "./QuarterSelect.tsx";
export * from "./ReportPage.tsx";
export * from "./ReportSection.tsx";
export * from "./ReportState.tsx";

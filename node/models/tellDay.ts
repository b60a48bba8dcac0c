/** Models know no date: what "next Friday" means, and whether a dated memory lies ahead or behind, would be a guess. */
export const tellDay = (now: number, timeZone?: string): string =>
  `Today is ${new Date(now).toLocaleDateString("en-GB", { dateStyle: "full", timeZone })}${timeZone === "UTC" ? " in UTC" : ""}.`;

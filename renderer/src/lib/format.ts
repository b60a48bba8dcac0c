/** Figures and times in the user's own format. */

export const count = (value: number | undefined): string => (value ?? 0).toLocaleString();

export const money = (dollars: number | undefined): string => `$${(dollars ?? 0).toFixed(2)}`;

/** Date and time of day. */
export const moment = (time: string | number): string => new Date(time).toLocaleString();

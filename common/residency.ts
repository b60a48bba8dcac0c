/** Where a vendor's answers are worked out: in the European Union or on this computer, or elsewhere. */
const EU_VENDORS: readonly string[] = ["mistral", "ollama", "local"];

export const answersInEurope = (vendor: string): boolean => EU_VENDORS.includes(vendor.toLowerCase());

/** Where a vendor's answers are worked out: in the European Union or on this computer, or elsewhere. */
const ON_THIS_COMPUTER: readonly string[] = ["this device", "local", "ollama"];

/** Such answers cost nothing and are sent nowhere. */
export const answersHere = (vendor: string): boolean => ON_THIS_COMPUTER.includes(vendor.toLowerCase());

const EU_VENDORS: readonly string[] = ["mistral", "ollama", "local"];

export const answersInEurope = (vendor: string): boolean => EU_VENDORS.includes(vendor.toLowerCase());

/** For tests: models to ask where any would do. Their names age here alone, as the stand-ins refuse retired ones. */
export const GPT = "gpt-5.4";
export const GPT_MINI = "gpt-5.4-mini";
export const GEMINI = "gemini-3.8-flash";
/** Of Azure's interface. A version that never was is refused too. */
export const AZURE_VERSION = "2025-04-01-preview";

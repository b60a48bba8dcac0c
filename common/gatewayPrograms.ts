/** How a shell points a vendor's programs at the service. The variables are those that the vendors' own packages read. */
export const GATEWAY_PROGRAMS = {
  anthropic: {
    label: "Anthropic (/v1/messages)",
    urlVariable: "ANTHROPIC_BASE_URL",
    path: "",
    keyVariable: "ANTHROPIC_API_KEY",
  },
  gemini: {
    label: "Gemini (/v1beta/models)",
    urlVariable: "GOOGLE_GEMINI_BASE_URL",
    path: "",
    keyVariable: "GEMINI_API_KEY",
  },
  openai: {
    label: "OpenAI (/v1/chat/completions)",
    urlVariable: "OPENAI_BASE_URL",
    path: "/v1",
    keyVariable: "OPENAI_API_KEY",
  },
} as const;

export type GatewayProgram = keyof typeof GATEWAY_PROGRAMS;

export function writeShellLine(program: GatewayProgram, origin: string, key = "dw_<your_key>"): string {
  const { urlVariable, path, keyVariable } = GATEWAY_PROGRAMS[program];
  return `export ${urlVariable}="${origin}${path}" ${keyVariable}="${key}"`;
}

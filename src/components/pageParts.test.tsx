/*
 * Renders three small page parts and compares what they put on the page: a model's name beside its
 * vendor's, a page's heading with its figures, and the line for a failed load.
 */
import { render, screen } from "@testing-library/react";
import { expect, it } from "vitest";
import { EmbeddedPageContext } from "../lib/embeddedPage.ts";
import { PageHeader } from "./PageHeader.tsx";
import { QueryError } from "./QueryError.tsx";
import { VendorBadge } from "./VendorBadge.tsx";

// Without a vendor of its own, a row relies on the part before the first colon; gpt-4o has neither
// and stays Unknown, though its name is recognised. Trailing dates go, and the version moves
// behind the name: claude-3-5-sonnet-20241022 reads Sonnet 3.5. The last row is a property that
// plain objects inherit, so a bare lookup by vendor would find something.
it.each([
  ["anthropic:claude-opus-4-7", undefined, "Anthropic · Opus 4.7"],
  ["claude-opus-5-5", "anthropic", "Anthropic · Opus 5.5"],
  ["claude-haiku-4-5-20251001", "anthropic", "Anthropic · Haiku 4.5"],
  ["claude-3-5-sonnet-20241022", "anthropic", "Anthropic · Sonnet 3.5"],
  ["gemini-2.5-pro-preview", "google", "Google · Gemini 2.5 Pro"],
  ["gpt-6.1-sol", "openai", "OpenAI · GPT-6.1 Sol"],
  ["gpt-4o-mini", "openai", "OpenAI · GPT-4o mini"],
  ["gpt-4-turbo", "openai", "OpenAI · GPT-4 Turbo"],
  ["o1-preview", "openai", "OpenAI · o1 preview"],
  ["deepseek-r1", "deepseek", "DeepSeek · DeepSeek R1"],
  ["deepseek-r1-distill-qwen-7b", "deepseek", "DeepSeek · R1 Distill 7B"],
  ["grok-2-latest", "xai", "xAI · Grok 2"],
  ["openrouter:openai/gpt-oss-20b:free", "openai", "Free · GPT-OSS"],
  ["openrouter/free", undefined, "Free"],
  ["groq:openai/gpt-oss-120b", undefined, "Groq · openai/gpt-oss-120b"],
  ["openrouter:other/model:free", undefined, "OpenRouter · other/model"],
  ["mistral:mistral-large-latest", undefined, "Mistral · mistral-large-latest"],
  ["gpt-4o", undefined, "Unknown · GPT-4o"],
  ["gpt-4o", "openai", "OpenAI · GPT-4o"],
  ["xai:grok-3:beta", undefined, "xAI · Grok 3"],
  ["constructor:constructor", undefined, "Unknown · constructor"],
])("VendorBadge names %s (vendor %s)", (model, vendor, text) => {
  expect(render(<VendorBadge model={model} vendor={vendor} />).container.textContent).toBe(text);
});

it("PageHeader drops figures without a value, and is not there inside another page", () => {
  // A dash with blanks around it counts as no value and takes its label along, whereas 0 is a
  // figure and stays.
  const stats = [
    { label: "Spend", value: " — " },
    { label: "Calls", value: 0 },
  ];
  const header = <PageHeader title="Costs" status="paused" stats={stats} />;
  expect(render(header).container.textContent?.trim()).toBe("ACTIVECostsCalls0");
  // The markup itself has to be empty: an empty wrapper would fail here.
  expect(render(<EmbeddedPageContext value={true}>{header}</EmbeddedPageContext>).container.innerHTML).toBe(
    "",
  );
});

it("QueryError names what failed when the error has no message", () => {
  // An empty message is still a string, so a fallback for null and undefined alone would leave the
  // alert blank.
  render(<QueryError error={new Error("")} what="your devices" />);
  expect(screen.getByRole("alert").textContent).toBe("Could not load your devices.");
});

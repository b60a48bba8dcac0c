import { render, screen } from "@testing-library/react";
import { expect, it } from "vitest";
import { EmbeddedPageContext } from "../lib/embeddedPage.ts";
import { PageHeader } from "./PageHeader.tsx";
import { QueryError } from "./QueryError.tsx";
import { VendorBadge } from "./VendorBadge.tsx";

it.each([
  ["anthropic:claude-opus-4-7", undefined, "Anthropic · Opus 4.7"],
  ["openrouter:openai/gpt-oss-20b:free", "openai", "Free · GPT-OSS"],
  ["openrouter/free", undefined, "Free"],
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
  const stats = [
    { label: "Spend", value: " — " },
    { label: "Calls", value: 0 },
  ];
  const header = <PageHeader title="Costs" status="paused" stats={stats} />;
  expect(render(header).container.textContent?.trim()).toBe("ACTIVECostsCalls0");
  expect(render(<EmbeddedPageContext value={true}>{header}</EmbeddedPageContext>).container.innerHTML).toBe(
    "",
  );
});

it("QueryError names what failed when the error has no message", () => {
  render(<QueryError error={new Error("")} what="your devices" />);
  expect(screen.getByRole("alert").textContent).toBe("Could not load your devices.");
});

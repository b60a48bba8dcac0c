/** Publishes a privacy pack in four steps. */
import { Check } from "lucide-react";
import { useEffect, useState } from "react";
import { Link, useNavigate } from "react-router";
import { PRIVACY_PACK_KIND } from "#common/catalogue/kinds.ts";
import {
  buildManifest,
  newPattern,
  type PackMetadata,
  type PseudonymizerPackManifest,
  type PseudonymizerPattern,
  validateMetadata,
  validatePatterns,
} from "#common/catalogue/manifest.ts";
import { Button, Card, DescriptionList, useAction, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { ProblemList } from "../../components/ProblemList.tsx";
import { useFormDraft } from "../../lib/drafts/useDraft.ts";
import { listCategories, publishYaml } from "./marketplace/api.ts";
import { signManifest, validateManifest, writeManifest } from "./privacyPacks/api.ts";
import { MetadataStep, PatternsStep, type Signing, SignStep } from "./privacyPacks/steps.tsx";
import "./marketplace/marketplace.css";
import "./privacyPacks/wizard.css";

const LISTING = `/app/marketplace?kind=${PRIVACY_PACK_KIND}`;
const LEAVE_AFTER_MS = 1_500;
const STEPS = ["1. Metadata", "2. Patterns", "3. Sign", "4. Publish"];
/**
 * There is one label fewer than there are steps. At the last step, index 3, the lookup gives
 * undefined, and that turns the button into the one that submits.
 */
const NEXT_LABELS = ["Next: Patterns →", "Next: Sign →", "Next: Review →"];
const EMPTY_METADATA: PackMetadata = {
  name: "",
  slug: "",
  version: "1.0.0",
  description: "",
  recommended_mode: "balanced",
  license: "",
  categories: [],
};

/**
 * This is what the draft starts from. The pack begins with one pattern, so the second step has
 * something to fill in.
 */
const EMPTY_PACK = {
  step: 0,
  metadata: EMPTY_METADATA,
  patterns: [newPattern(1)] as readonly PseudonymizerPattern[],
};

/** Answers what the service finds wrong; nothing when the pack was submitted. */
async function submitPack(manifest: PseudonymizerPackManifest, key: string): Promise<string[]> {
  // The calls build on each other: validate, sign, write as text, publish. A validation call that
  // fails is treated as an invalid pack without details, which the next line reports as
  // "Validation failed".
  const { valid, errors } = await validateManifest(manifest).catch(() => ({ valid: false, errors: [] }));
  if (!valid) return errors.length > 0 ? errors : ["Validation failed"];
  // An empty key means an unsigned pack, and the signing service is not called. A failed call
  // becomes an object with `error`, the same shape the check below looks for.
  const signed =
    key === "" ? {} : await signManifest(manifest, key).catch(() => ({ error: "Signing failed" }));
  if ("error" in signed) return [String(signed.error)];
  // What signing returned is merged over the manifest before it is written. Failures here are not
  // caught, so they reach the caller's `submitting.run`, unlike the problems above, which are
  // returned as a list.
  await publishYaml(await writeManifest({ ...manifest, ...signed }), "public");
  return [];
}

/**
 * Confirms the submission and moves on to the marketplace listing after a moment.
 */
function Submitted() {
  const navigate = useNavigate();
  useEffect(() => {
    const timer = setTimeout(() => navigate(LISTING), LEAVE_AFTER_MS);
    // Stops the timer when the component goes away. Otherwise a user who had already left by a
    // link would still be pulled to the listing.
    return () => clearTimeout(timer);
  }, [navigate]);
  return (
    <div className="page" role="status">
      <EmptyPanel icon={Check} title="Pack submitted for review." text="Redirecting to marketplace…" />
    </div>
  );
}

/**
 * The wizard keeps step, metadata and patterns in one draft and shows the part that belongs to the
 * current step. `goOn` checks a step before moving forward, and the last step hands the built
 * manifest to `submitPack`.
 */
export default function PseudonymizerPackPublishPage() {
  const categories = useLoad(listCategories);
  // The step is part of the draft, so a reopened wizard continues where it stopped. Signing is
  // separate state and starts switched off, so a draft reopened at the last step shows "Signed:
  // No" until a key is entered again.
  const [pack, change, removeSent] = useFormDraft("privacy-pack:new", EMPTY_PACK);
  const { step, metadata, patterns } = pack;
  const setStep = (next: number) => change({ step: next });
  // The signing key is never kept.
  const [signing, setSigning] = useState<Signing>({ isOn: false, key: "" });
  const [problems, setProblems] = useState<string[]>([]);
  const [done, setDone] = useState(false);
  const submitting = useAction();
  // This return must stay below the hooks, which React needs to be called in the same order on
  // each render.
  if (done) return <Submitted />;

  // Switching signing off counts as having no key, even if one is still typed in the state.
  const key = signing.isOn ? signing.key : "";
  const nextLabel = NEXT_LABELS[step];

  function goOn(): void {
    // Step 0 checks the metadata and step 1 the patterns. Step 2 has no check here, so it moves on
    // directly.
    const found = step === 0 ? validateMetadata(metadata) : step === 1 ? validatePatterns(patterns) : [];
    // An old submission error has to go first, because the problem list shows it in place of the
    // problems found here.
    submitting.clearError();
    setProblems(found);
    if (found.length === 0) setStep(step + 1);
  }

  const submit = () =>
    submitting.run(async () => {
      // Clears the findings of the previous attempt, so they are not shown while the new one runs.
      setProblems([]);
      const found = await submitPack(buildManifest(metadata, patterns), key);
      setProblems(found);
      // With findings the draft stays and the user can go back to correct it.
      if (found.length > 0) return;
      // The draft is removed just after a successful submission, so the next visit starts with an
      // empty pack.
      removeSent(pack);
      setDone(true);
    }, "Publish failed");

  // Going back is possible without a check, while going forward runs through `goOn`.
  return (
    <div className="page flow market-narrow">
      <PageIntro title="Publish a privacy pack" trail={<Link to={LISTING}>← Back to marketplace</Link>} />
      <ol className="pack-steps">
        {STEPS.map((name, at) => (
          <li key={name} aria-current={at === step ? "step" : undefined}>
            {name}
          </li>
        ))}
      </ol>
      {step === 0 && (
        <MetadataStep
          value={metadata}
          onChange={(next) => change({ metadata: next })}
          categories={categories}
        />
      )}
      {step === 1 && <PatternsStep value={patterns} onChange={(next) => change({ patterns: next })} />}
      {step === 2 && <SignStep value={signing} onChange={setSigning} />}
      {step === 3 && (
        <>
          <Card>
            <DescriptionList
              pairs={[
                ["Name:", metadata.name],
                ["Slug:", metadata.slug],
                ["Version:", metadata.version],
                ["Patterns:", String(patterns.length)],
                ["Signed:", key === "" ? "No" : "Yes"],
                ["Categories:", metadata.categories.join(", ")],
              ]}
            />
          </Card>
          <p className="lead">
            Packs go through a brief review before appearing publicly. You will be notified when your pack is
            approved.
          </p>
        </>
      )}
      <ProblemList problems={submitting.error ? [submitting.error] : problems} />
      <div className="row">
        {step > 0 && <Button onClick={() => setStep(step - 1)}>← Back</Button>}
        <Button variant="primary" busy={submitting.busy && "Submitting…"} onClick={nextLabel ? goOn : submit}>
          {nextLabel ?? "Submit pack"}
        </Button>
      </div>
    </div>
  );
}

/** One published prompt: its text, its score, and saving, rating and testing it. */
import { useState } from "react";
import { Link, useNavigate, useParams } from "react-router";
import { pluralize } from "#common/text.ts";
import {
  Badge,
  Button,
  Card,
  CardHeader,
  CopyButton,
  LoadingState,
  StarRatingInput,
  useAction,
  useLoad,
} from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import { QueryError } from "../../components/QueryError.tsx";
import { rateItem } from "./marketplace/api.ts";
import { WithdrawButton } from "./marketplace/WithdrawButton.tsx";
import { findPrompt, loadScore, savePrompt } from "./prompts/api.ts";
import { PromptTestDialog } from "./prompts/PromptTestDialog.tsx";
import { ScoreBadge } from "./prompts/ScoreBadge.tsx";
import { Scores } from "./prompts/Scores.tsx";
import "./marketplace/marketplace.css";

/**
 * The element has no props that vary, so one instance serves both the normal page and the failure
 * view.
 */
const BACK = <Link to="/app/prompts">← Back to Prompts</Link>;

/**
 * The text starts hidden. Once revealed, a non-empty body appears in a read-only field with a copy
 * button beside it, while an empty body gets a note in place of the field and no copy button.
 */
function PromptBody({ body }: { body: string }) {
  const [shown, setShown] = useState(false);
  const actions = (
    <>
      {shown && body !== "" && <CopyButton small text={body} />}
      <Button small aria-expanded={shown} onClick={() => setShown(!shown)}>
        {shown ? "Hide prompt" : "Show prompt"}
      </Button>
    </>
  );
  return (
    <Card>
      <CardHeader level={2} title="Prompt body" actions={actions} />
      {shown && body !== "" ? (
        <textarea
          className="input input--code"
          dir="auto"
          readOnly
          rows={8}
          aria-label="Prompt body"
          value={body}
        />
      ) : (
        <p className="note">
          {shown ? "Prompt body available — click to test." : 'Hidden. Click "Show prompt" to reveal.'}
        </p>
      )}
    </Card>
  );
}

/**
 * The prompt and its score load independently, and the page is drawn from whichever data arrived.
 * Saving, rating and testing then act on the same slug, and a graded test loads the score again.
 */
function Prompt({ slug }: { slug: string }) {
  const navigate = useNavigate();
  // Neither load is given a key that follows `slug`. They rely on the parent mounting a new
  // component for each slug.
  const item = useLoad(() => findPrompt(slug));
  const score = useLoad(() => loadScore(slug));
  // Two separate actions keep the busy states apart: a running save does not disable the stars,
  // and a running rating does not mark the save button as busy.
  const [saving, rating] = [useAction(), useAction()];
  const [saved, setSaved] = useState(false);
  const [rated, setRated] = useState(false);
  const [testing, setTesting] = useState(false);
  // The whole page gives way to the loading state just while a part has no data yet. Without the
  // `!score.data` check, the reload after a graded test would unmount the open test dialog.
  if ((item.loading && !item.data) || (score.loading && !score.data)) return <LoadingState />;
  // A failed save or rating replaces the page with its message and the link back. This return,
  // like the one above, has to stay below the hooks, because React needs them called in the same
  // order on each render.
  const failure = saving.error || rating.error;
  if (failure)
    return (
      <>
        <QueryError error={{ message: failure }} />
        <p>{BACK}</p>
      </>
    );

  // The defaults cover a prompt that did not load as well as single fields that are undefined, so
  // the title can fall back to the slug. `version` is also what saving and rating send along with
  // the slug.
  const {
    name = slug,
    description,
    primary_category,
    author_id,
    download_count = 0,
    version = "1.0.0",
    body = "",
  } = item.data ?? {};
  // The separately loaded score comes first, then the figure on the prompt itself, then null.
  // Because `??` is used, a real 0 is kept: a loaded score of 0 with 72 on the prompt gives 0.
  const composite = score.data?.composite_score ?? item.data?.composite_score ?? null;
  // After a successful save, a further click on the save button sends no request, because `saved`
  // short-circuits it. The owner of the prompt gets the link for a new version in place of the
  // stars, and after a successful rating the stars give way to a short confirmation.
  return (
    <>
      <PageIntro title={name} trail={BACK} action={<ScoreBadge large score={composite} />}>
        <span className="row">
          {primary_category && <Badge>{primary_category}</Badge>}
          {author_id && <span>@{author_id}</span>}
          <span>{pluralize(download_count, "install")}</span>
        </span>
      </PageIntro>
      <QueryError error={item.error} onRetry={item.reload} />
      {description && <p className="market-prose">{description}</p>}
      <PromptBody body={body} />
      <Scores composite={composite} score={score.data} />
      <div className="row">
        <Button
          variant="primary"
          busy={saving.busy && "Saving…"}
          onClick={async () => setSaved(saved || (await saving.run(() => savePrompt({ slug, version }))))}
        >
          {saved ? "✓ Saved" : "Save"}
        </Button>
        <Link className="button" to={`/app/prompts/publish?fork=${encodeURIComponent(slug)}`}>
          Fork
        </Link>
        {item.data?.is_own ? null : rated ? (
          <span className="market-good" role="status">
            Rated!
          </span>
        ) : (
          <StarRatingInput
            disabled={rating.busy}
            onRate={async (stars) => setRated(await rating.run(() => rateItem({ slug, version }, stars)))}
          />
        )}
        {item.data?.is_own && (
          <Link className="button" to={`/app/prompts/publish?update=${encodeURIComponent(slug)}`}>
            New version
          </Link>
        )}
        {item.data && (
          <WithdrawButton
            slug={slug}
            isOwn={item.data.is_own}
            copiesStay={false}
            onWithdrawn={() => void navigate("/app/prompts")}
          />
        )}
        <Button className="market-card__end" onClick={() => setTesting(true)}>
          Test
        </Button>
      </div>
      {testing && (
        <PromptTestDialog
          slug={slug}
          onClose={() => setTesting(false)}
          onGraded={() => void score.reload()}
        />
      )}
    </>
  );
}

export default function PromptDetailPage() {
  const { slug = "" } = useParams();
  // The key makes another slug mount a new `Prompt`. This resets the saved, rated and testing
  // flags and starts both loads again; without it they would carry over from the previous prompt.
  return (
    <div className="page flow market-narrow">
      <Prompt key={slug} slug={slug} />
    </div>
  );
}

/** One item of the public catalogue. Using and rating it happen in the marketplace. */
import { useState } from "react";
import { Link, useParams } from "react-router";
import type { MarketplaceItem } from "#common/api/marketplace.ts";
import { PRIVACY_PACK_KIND, PROMPT_KIND } from "#common/catalogue/kinds.ts";
import { Badge, Button, CardHeader, copyText, Dialog, LinkButton, LoadingState, useLoad } from "#ui/index.ts";
import { ExternalLink } from "../../../components/ExternalLink.tsx";
import { PageIntro } from "../../../components/PageIntro.tsx";
import { QueryError } from "../../../components/QueryError.tsx";
import { config } from "../../../lib/config.ts";
import { TextBox } from "../marketplace/TemplatePreview.tsx";
import { KIND_PATHS } from "../marketplace/tables.ts";
import { loadPublicItem } from "./api.ts";
import { PublicFrame, useIsSignedIn } from "./PublicFrame.tsx";

/**
 * Shows one catalogue item, found by the slug and version in the address. `ExploreDetailPage`
 * loads it and tells apart loading, failed, not found and found; `PublicItem` draws what was
 * found. Whoever is signed in gets links into the app, with the target chosen by `pathInApp`,
 * while a visitor gets buttons that open the sign-in dialog.
 */
const WORKS_WITH_TOOLS = ["Claude", "ChatGPT", "Gemini", "Cursor", "Copilot", "Any AI"];

/**
 * Mounted only while it is wanted, so `open` is constant and closing means that the parent stops
 * rendering it.
 */
function SignInPromptDialog({ onClose }: { onClose(): void }) {
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="sm"
      title="Sign in to continue"
      description="Create a free account to install, fork, and rate AI rules and behaviors."
      foot={
        <>
          <Link className="button button--primary" to="/register">
            Sign up free
          </Link>
          <Link className="button" to="/login">
            Log in
          </Link>
        </>
      }
    />
  );
}

/**
 * Only a prompt has an address of its own here, and its slug is encoded because it becomes a path
 * segment. Other kinds lead to a marketplace list without the slug.
 */
function pathInApp({ kind, slug }: MarketplaceItem): string {
  if (kind === PROMPT_KIND) return `/app/prompts/${encodeURIComponent(slug)}`;
  // Tested before `KIND_PATHS`, so this kind is picked by query and not by path, whatever that
  // list holds.
  if (kind === PRIVACY_PACK_KIND) return `/app/marketplace?kind=${kind}`;
  // A kind that has no page of its own lands on the marketplace's front page.
  return KIND_PATHS.includes(kind) ? `/app/marketplace/${kind}` : "/app/marketplace";
}

/**
 * "Use this", "Fork" and "Rate" share one target. Both versions of the last paragraph carry the id
 * "tesk", so the link to the open format finds its anchor whether or not somebody is signed in. An
 * empty `yaml` hides the preview and its copy button.
 */
function PublicItem({ item, yaml }: { item: MarketplaceItem; yaml: string }) {
  const isSignedIn = useIsSignedIn();
  const [asking, setAsking] = useState(false);
  const ask = () => setAsking(true);
  return (
    <>
      <PageIntro
        title={item.name}
        trail={<Link to="/explore">← Back to Explore</Link>}
        action={
          isSignedIn ? (
            <Link className="button button--primary" to={pathInApp(item)}>
              Use this
            </Link>
          ) : (
            <Button variant="primary" onClick={ask}>
              Sign in to use
            </Button>
          )
        }
      >
        <Badge>{item.kind}</Badge> by {item.author_name}
      </PageIntro>
      <p className="market-chips note">
        Works with:
        {WORKS_WITH_TOOLS.map((tool) => (
          <Badge key={tool}>{tool}</Badge>
        ))}
        <a href="#tesk">via the open format →</a>
      </p>
      <p className="market-prose">{item.description}</p>
      <p className="market-chips">
        {item.tags.map((tag) => (
          <Link key={tag} className="chip" to={`/explore?tag=${encodeURIComponent(tag)}`}>
            #{tag}
          </Link>
        ))}
      </p>
      {yaml !== "" && (
        <div>
          <CardHeader
            level={2}
            title="YAML preview"
            actions={
              <Button small onClick={() => copyText(yaml)}>
                Copy
              </Button>
            }
          />
          <TextBox label="YAML" text={yaml} />
        </div>
      )}
      {isSignedIn ? (
        <p id="tesk" className="row">
          <Link className="button" to={pathInApp(item)}>
            Fork
          </Link>
          <Link className="button" to={pathInApp(item)}>
            Rate
          </Link>
        </p>
      ) : (
        <p id="tesk">
          <LinkButton onClick={ask}>Sign in</LinkButton> to fork or rate.
        </p>
      )}
      <p className="note">
        This artifact uses the <em>Tesk</em> — an open standard for AI artifacts that work across all major AI
        tools. <ExternalLink href={config.openFormatPage}>Learn about the open format →</ExternalLink> For
        another tool, copy the text: this service exports to none.
      </p>
      {asking && <SignInPromptDialog onClose={() => setAsking(false)} />}
    </>
  );
}

export function ExploreDetailPage() {
  const { slug = "", version = "" } = useParams();
  // Both parts of the address belong in the key, since another version of the same slug is another
  // item.
  const { data, loading, error, reload } = useLoad(() => loadPublicItem({ slug, version }), {
    key: [slug, version],
  });
  // `data` is undefined until a load succeeds, while `data.item` is null when the service answered
  // 404. The strict comparison with null keeps "Not found" from showing during loading or after an
  // error. Until there is an item, the unseen heading gives the page its `h1`.
  return (
    <PublicFrame>
      {data?.item ? <PublicItem item={data.item} yaml={data.yaml} /> : <h1 className="unseen">Explore</h1>}
      {loading && <LoadingState />}
      <QueryError error={error} onRetry={reload} />
      {data?.item === null && (
        <p className="lead">
          Not found. <Link to="/explore">Browse all →</Link>
        </p>
      )}
    </PublicFrame>
  );
}

/**
 * The forms of keys and tokens, for each service that gives its own a sign. Forms change, so a find is hidden or
 * warned of, and a key that the user enters is never refused for its form.
 *
 * Every repetition that something must follow has an upper limit, so that the time grows with the text's length alone.
 */
import { listMatches } from "../listMatches.ts";

const FORMS = {
  // AI services
  "OpenRouter, ElevenLabs": /sk-or-v1-[0-9a-f]{64}|sk_[0-9a-f]{48}/,
  xAI: /xai-[\w-]{70,}/,
  Groq: /gsk_[A-Za-z0-9]{52}/,
  Perplexity: /pplx-[A-Za-z0-9]{48}/,
  "Hugging Face": /(?:hf|api_org)_[A-Za-z0-9]{34}/,
  Replicate: /r8_[\w-]{37}/,
  "Together AI": /tgp_v1_[\w-]{43}/,
  Cerebras: /csk-[a-z0-9]{48}/,
  "Fireworks AI": /fw_(?=[A-Za-z]{0,39}\d)[A-Za-z0-9]{20,40}/,
  NVIDIA: /nvapi-[\w-]{60,}/,
  LangSmith: /lsv2_(?:pt|sk)_[0-9a-f]{32}_[0-9a-f]{10}/,
  Pinecone: /pcsk_[A-Za-z0-9]{5,6}_[A-Za-z0-9]{63}/,
  // Code and packages
  GitLab:
    /gl(?:pat|dt|rt|cbt|ptt|ft|imt|agent|soat|oas|ffct)-[\w-]{20,300}(?:\.[a-z0-9]{2}\.?[a-z0-9]{7,9})?/,
  "Atlassian, Bitbucket": /AT[AC]TT3[\w=-]{60,}|ATBB[\w=.-]{28,}/,
  npm: /npm_[A-Za-z0-9]{36}/,
  PyPI: /pypi-AgEI[\w-]{50,}/,
  RubyGems: /rubygems_[0-9a-f]{48}/,
  "Rust packages": /cio[A-Za-z0-9]{32}/,
  NuGet: /oy2[a-z0-9]{43}/,
  "Docker Hub": /dckr_[op]at_[\w-]{27,32}/,
  CircleCI: /CCIPAT_[A-Za-z0-9]{22}_[0-9a-fA-F]{40}/,
  Sentry: /sntryu_[0-9a-f]{64}|sntrys_eyJ[\w+/=]{80,}/,
  Postman: /PMAK-[0-9a-f]{24}-[0-9a-f]{34}/,
  // Hosting and data
  "AWS Bedrock": /ABSK[A-Za-z0-9+/]{109,}=*/,
  Azure: /[\w~.]{3}\dQ~[\w~.-]{31,34}|AccountKey=[A-Za-z0-9+/]{86}==/,
  "Google OAuth": /GOCSPX-[\w-]{28}|ya29\.[\w-]{20,}/,
  "Alibaba Cloud": /LTAI[A-Za-z0-9]{17,21}/,
  Cloudflare: /cf(?:k|ut|at)_[A-Za-z0-9]{40}[0-9a-f]{8}/,
  DigitalOcean: /do[opr]_v1_[0-9a-f]{64}/,
  Vercel: /vc[aciprk]_[\w-]{56}/,
  Netlify: /nfp_\w{36}/,
  Render: /rnd_[A-Za-z0-9]{24,28}/,
  Heroku: /HRKU-AA[\w-]{58}/,
  "Fly.io": /fm\d[ar]?_[\w+/=,-]{100,}/,
  Supabase: /sb_secret_[\w-]{31}|sbp_[a-z0-9_-]{40,}/,
  Neon: /napi_[A-Za-z0-9]{64}/,
  PlanetScale: /pscale_(?:tkn|oauth|pw)_[\w=.-]{32,64}/,
  Databricks: /dapi[0-9a-f]{32}/,
  HashiCorp: /hv[bs]\.[\w-]{90,}|[A-Za-z0-9]{14}\.atlasv1\.[\w=-]{60,70}/,
  Doppler: /dp\.[a-z]{2,5}\.(?:[a-z0-9_-]{2,35}\.)?[A-Za-z0-9]{40,44}/,
  Pulumi: /pul-[0-9a-f]{40}/,
  Tailscale: /tskey-[a-z]{2,10}-[\w-]{20,}/,
  Grafana: /glsa_[A-Za-z0-9]{32}_[0-9a-fA-F]{8}|glc_[A-Za-z0-9+/]{40,}=*/,
  "New Relic": /NRAK-[A-Z0-9]{27}/,
  // Messages, mail, money
  Discord:
    /[MNO][\w-]{23,27}\.[\w-]{6}\.[\w-]{27,38}|discord(?:app)?\.com\/api\/webhooks\/\d{17,20}\/[\w-]{60,80}/,
  "Telegram bot": /\d{8,10}:A[\w-]{34}/,
  Twilio: /SK[0-9a-f]{32}/,
  SendGrid: /SG\.[\w-]{20,24}\.[\w-]{39,50}/,
  Mailgun: /key-[0-9a-f]{32}/,
  Mailchimp: /[0-9a-f]{32}-us\d{1,2}/,
  Brevo: /xkeysib-[0-9a-f]{64}-[A-Za-z0-9]{16}/,
  Resend: /re_[A-Za-z0-9]{8}_[A-Za-z0-9]{24}/,
  "Stripe webhook": /whsec_[A-Za-z0-9+/]{32,}=*/,
  Square: /sq0[a-z]{3}-[\w-]{22,50}|EAAA[\w-]{60}/,
  WooCommerce: /c[ks]_[0-9a-f]{40}/,
  "Mollie, SumUp": /live_[A-Za-z0-9]{30}|sup_(?:sk|afk)_[A-Za-z0-9]{20,64}/,
  Shopify: /shp(?:at|ca|pa|ss)_[0-9a-fA-F]{32}/,
  Plaid: /access-(?:sandbox|development|production)-[0-9a-f-]{36}/,
  // Work tools
  Notion: /ntn_\d{11}[A-Za-z0-9]{35}|secret_[A-Za-z0-9]{43}/,
  Linear: /lin_(?:api|oauth)_[A-Za-z0-9]{40,}/,
  Airtable: /pat[A-Za-z0-9]{14}\.[0-9a-f]{64}/,
  Asana: /\d\/\d{16}(?:\/\d{16})?:[A-Za-z0-9]{32}/,
  ClickUp: /pk_\d{7,9}_[A-Z0-9]{32}/,
  Figma: /fig[a-z]{1,3}_[\w=-]{38,54}/,
  HubSpot: /pat-[a-z]{2}\d-[0-9A-Za-z-]{36}/,
  PostHog: /phx_[\w-]{41,49}/,
  "1Password": /ops_eyJ[A-Za-z0-9+/]{250,}=*|A3-[A-Z0-9]{6}(?:-[A-Z0-9]{5,11}){4,5}/,
  age: /AGE-SECRET-KEY-1[A-Z0-9]{58}/,
};

/** In an address, "bot" may stand right before it. */
const PATTERNS = Object.values(FORMS).map(
  ({ source }) => new RegExp(`(?<![A-Za-z0-9](?<!/bot))(?:${source})(?![A-Za-z0-9])`, "g"),
);

/** False for "ghp_xxxxxxxx…", which documentation writes where a reader's own key goes. */
export const isRealKey = (key: string): boolean => !/x{8}/i.test(key);

/** The shortest key is that long, and no word of a sentence is. */
const LONG_RUN = /[\w~.+/=:,%-]{21,}/g;

/** Looks only at long runs of characters, one below the other: with so many forms, whole texts would take long. */
export function* findServiceKeys(text: string) {
  const runs = Array.from(listMatches(text, LONG_RUN), ({ 0: run, index }) => ({ run, index }));
  if (runs.length === 0) return;
  const lines = runs.map(({ run }) => run).join("\n");
  for (const pattern of PATTERNS) {
    let [line, lineStart] = [0, 0];
    for (const { 0: key, index } of listMatches(lines, pattern)) {
      for (
        let length = runs[line]?.run.length ?? 0;
        index > lineStart + length;
        length = runs[line]?.run.length ?? 0
      ) {
        lineStart += length + 1;
        line++;
      }
      const start = (runs[line]?.index ?? 0) + index - lineStart;
      if (isRealKey(key)) yield [start, start + key.length] as const;
    }
  }
}

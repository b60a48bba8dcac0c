/**
 * What a release sets: addresses of the cloud service and of the releases, and names of other programs.
 * Without a setting this build belongs to the service that runs beside it on this machine.
 */
const localServiceOrigin = `http://127.0.0.1:${process.env.CORVANE_CLOUD_PORT || "4000"}`;

/** The service that this computer's window belongs to: a team's, or its own. */
const { CORVANE_APP_URL: teamAddress = "" } = process.env;
const serviceOrigin = URL.canParse(teamAddress) ? new URL(teamAddress).origin : localServiceOrigin;

export const settings = {
  /** The cloud API; the web app, the attestation client and the window's policy use the same one. */
  apiOrigin: serviceOrigin,
  /** Where the system browser signs in. */
  webAppUrl: serviceOrigin,
  /** Where the service answers that this computer runs itself. */
  localServiceOrigin,
  /** A framed link to a sign-in page of these hosts leaves for the system browser. */
  signInHosts: ["app.corvane.example", "api.corvane.example"],
  /** The window and the web app in it have the origins `https://desktop.<site>` and `https://web.<site>`. */
  site: "corvane.example",
  releases: {
    productSite: "https://corvane.example",
    /** Host, owner and name of the repository that carries the installers. */
    repository: { host: "code.corvane.example", path: "corvane/desktop" },
    internalFeed: "https://storage.corvane.example/desktop-internal/",
  },
  /** The runtime product's other tray build; `ps` cuts names to fifteen characters. */
  otherTrayProcesses: ["dw-tray-classic", "dw-tray-classic.exe"],
} as const;

/**
 * What a release sets: addresses of the cloud service and of the releases, and names of other programs.
 * This build belongs to the cloud service that runs beside it on this machine.
 */
const cloudPort = process.env.CORVANE_CLOUD_PORT || "4000";

export const settings = {
  /** The cloud API; the web app, the attestation client and the window's policy use the same one. */
  apiOrigin: `http://127.0.0.1:${cloudPort}`,
  /** Where the system browser signs in; `CORVANE_APP_URL` replaces it. */
  webAppUrl: `http://127.0.0.1:${cloudPort}`,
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

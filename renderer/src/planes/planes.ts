/** The four planes on which a conversation, a project or a share can live, and what each means for the user. */
export const PLANES = {
  "private-device": {
    label: "Private, this device",
    description: "Kept on this computer and not yet synchronized anywhere.",
    whereStored: "Only in the encrypted local vault on this computer.",
    whoHoldsKeys: "This device only (operating system credential store).",
    aiPath: "Local retrieval and shaping on this computer, then direct HTTPS to your chosen model.",
    canChangeTo: ["cloud", "session-only"],
  },
  "private-synced": {
    label: "Private, synchronized",
    description: "Encrypted and synchronized between the devices and people who hold its keys.",
    whereStored: "Encrypted in your local vault and replicated as ciphertext to paired devices.",
    whoHoldsKeys: "Your paired devices and invited members.",
    aiPath: "Local retrieval and shaping on this computer, then direct HTTPS to your chosen model.",
    canChangeTo: ["cloud", "session-only"],
  },
  cloud: {
    label: "Cloud",
    description: "Stored with your account, where the Corvane service can read it.",
    whereStored: "Corvane cloud servers, synchronized across signed-in browsers and devices.",
    whoHoldsKeys: "Corvane cloud service under your account session.",
    aiPath:
      "Direct HTTPS to your chosen models with your own keys, after the redaction that you chose. While no model is connected here, your account's service asks one.",
    canChangeTo: ["private-device", "session-only"],
  },
  "session-only": {
    label: "Incognito",
    description: "Nothing is kept after this session ends.",
    whereStored: "In memory for the current session only; never written to disk or cloud.",
    whoHoldsKeys: "Ephemeral session memory only.",
    aiPath: "Direct model turn with zero history persistence.",
    canChangeTo: ["private-device", "cloud"],
  },
} as const;

/**
 * Taken from the table's keys, so a plane added there joins the type by itself, and each Record or
 * lookup over planes is checked against it.
 */
export type DataPlane = keyof typeof PLANES;

/**
 * Replaces wording only. canChangeTo is left out on purpose of the type: the switches on offer
 * stay those of the plane. Each field is optional, and one that is left out falls back to the
 * plane's sentence when the badge merges the two.
 */
export type PlaneFacts = Partial<
  Record<"label" | "description" | "whereStored" | "whoHoldsKeys" | "aiPath", string>
>;

/**
 * Meant to lie over "cloud", whose aiPath it leaves as it is. Its label is also read by
 * planeSwitchLabel, so a new name here changes the text of the switch buttons as well.
 */
export const SMART_CHAT_FACTS: PlaneFacts = {
  label: "Smart",
  description:
    "Saved to your account as typed, where the Corvane service can read it, and recalled for later questions. What an answer quotes of your files and other conversations is saved with it.",
  whereStored:
    "In your account, with a copy on this computer. With Private memory, Local only or an account that is encrypted end to end, on this computer and its paired devices alone.",
  whoHoldsKeys: "The Corvane service for what your account holds; otherwise your own devices.",
};

/**
 * Replaces the storage sentence alone. The two constants that follow build on it when the module
 * loads, so it has to stand before them.
 */
export const HISTORY_FACTS: PlaneFacts = {
  whereStored:
    "Private chats lie in the encrypted vault. Smart, captured and imported ones lie unencrypted in a folder that only you can open.",
};

/**
 * The spread brings in the storage sentence from HISTORY_FACTS, and the description is added to
 * it. Label, keys and AI path remain those of the plane that is shown.
 */
export const PAIRED_HISTORY_FACTS: PlaneFacts = {
  ...HISTORY_FACTS,
  description:
    "Kept on this computer. Paired devices get this window's chats, but none that was captured or imported.",
};

/**
 * The storage text begins with the sentences of HISTORY_FACTS and goes on from them: "the others"
 * and "private ones" refer back to the kinds of chat named there. A change to that wording has to
 * be read together with this one.
 */
export const HISTORY_WITH_ACCOUNT_FACTS: PlaneFacts = {
  label: "This device and your account",
  description:
    "The account's conversations are copied here. Private, captured and imported ones are not uploaded.",
  whereStored: `${HISTORY_FACTS.whereStored} The account's leave this computer when you sign out. To have the others in your account too, export them here as JSON, and drop the file on the web app's import page. It takes private ones only where your account is encrypted end to end.`,
  whoHoldsKeys: "The Corvane service for what your account holds; otherwise your own devices.",
};

/**
 * Only the storage sentence differs for a share; its label, description, keys and AI path come
 * from the plane.
 */
export const SHARE_FACTS: PlaneFacts = {
  whereStored: "The files stay where they are. They travel encrypted, and paired devices keep plain copies.",
};

/**
 * Replaces both the storage and the key sentence, because the planes' own ones speak of an
 * encrypted vault, and these projects lie unencrypted in a folder.
 */
export const OWN_PROJECT_FACTS: PlaneFacts = {
  whereStored: "On this computer, unencrypted in a folder that only you can open.",
  whoHoldsKeys: "Your user account on this computer.",
};

/** Only a chat can be switched, and its "cloud" is Smart. */
export const planeSwitchLabel = (target: DataPlane): string =>
  `Switch to ${target === "cloud" ? SMART_CHAT_FACTS.label : PLANES[target].label}`;

/** What a switch to the target means for new turns. */
export function planeSwitchNote(_current: DataPlane, target: DataPlane): string {
  // Tested against the same target as in planeSwitchLabel, so that the button and its note both
  // speak of Smart.
  if (target === "cloud")
    return "Switching to Smart means new turns in this context are saved to your account and recalled for later questions, unless your privacy settings keep them here.";
  // Both private planes share one note. No canChangeTo in the table lists "private-synced", so the
  // badge itself asks only for "private-device".
  if (target === "private-device" || target === "private-synced")
    return "Switching to Private means new turns stay encrypted on your devices and never pass through Corvane servers.";
  // What is left is "session-only". A plane added to the table needs a test of its own above, or
  // it would be given this sentence.
  return "Switching to Incognito means nothing from new turns will be saved after you close the session.";
}

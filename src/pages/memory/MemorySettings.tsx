/** What is remembered and where it comes from: privacy modes, other assistants, topics, profiles and repositories. */
import { Link } from "react-router";
import { Button, Disclosure, Notice } from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import { useMemoryGate } from "../../lib/memory/gate.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { ImportReadings } from "./learning/ImportReadings.tsx";
import { LearningSwitch } from "./learning/LearningSwitch.tsx";
import { Section } from "./parts.tsx";
import { ContextSyncPanel } from "./settings/ContextSyncPanel.tsx";
import { TopicPolicies } from "./settings/TopicPolicies.tsx";
import { VendorMemoryCards } from "./settings/VendorMemoryCards.tsx";

/**
 * Explains how the privacy modes treat memory and, while the memory gate is open, offers the
 * settings themselves. The explanation and the account line show in either case. With the gate
 * closed, a notice with a button that opens it takes the place of the settings; the panels get no
 * props from here and share no state through this page.
 */
export default function MemorySettings() {
  // This picks the wording of the account line and nothing else; whether the settings appear is up
  // to the gate. Any other encryption mode, or no user, gives the short "Encrypted".
  const holdsOwnKey = authStore((state) => state.user?.encryption_mode === "private");
  // The hook gives the state together with the function that changes it, so the notice can give
  // way to the settings on this page, without a detour through another one.
  const [isOpen, open] = useMemoryGate();
  // The settings are not rendered at all while the gate is closed, rather than shown as disabled.
  // Their components are then not mounted, and input that was not saved in them is lost if the
  // gate closes.
  return (
    <div className="page flow">
      <PageIntro title="Memory settings" trail={<Link to="/app/memory">← Memory</Link>}>
        Choose what Corvane remembers and where it comes from.
      </PageIntro>
      <Section
        title="How privacy modes affect memory"
        text="Smart mode remembers useful things and checks them against your rules. Private mode remembers nothing new. Incognito chats are never remembered."
      >
        <p>
          Your account:{" "}
          {holdsOwnKey ? (
            <>
              Encrypted, only you hold the key to the conversations that were saved since you chose that.
              Corvane learns nothing from them, and holds the key to your memory.
            </>
          ) : (
            "Encrypted"
          )}
        </p>
      </Section>
      {isOpen ? (
        <>
          <LearningSwitch />
          <ImportReadings />
          <VendorMemoryCards />
          <TopicPolicies />
          <Section
            title="Profiles"
            text="Facts about you, your projects and your team, each with where it came from."
            action={<Link to="/app/memory/profiles">Open profiles</Link>}
          />
          <section>
            <Disclosure summary="For coding projects">
              <ContextSyncPanel />
            </Disclosure>
          </section>
        </>
      ) : (
        <Notice action={<Button onClick={open}>Open memory for changes</Button>}>
          Memory settings are available in Smart mode.
        </Notice>
      )}
    </div>
  );
}

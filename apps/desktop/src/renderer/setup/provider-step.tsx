/*
 * Lets the user select one of the providers that the HQ offers and connect it, or put the step
 * off. The list and the connect panel take turns on one screen: the main button ends the step at
 * once for a provider without a key, and otherwise swaps the list for the panel. The selection is
 * kept as an id and looked up in the current list on each render. A connection and a delay both
 * leave through useEnd, which reports the result and calls onEnd a single time.
 */
import { ArrowLeft } from "lucide-react";
import { useRef, useState } from "react";
import type { RuntimeProvider } from "../../shared/models.ts";
import { api } from "../lib/api.ts";
import { track } from "../lib/usage.ts";
import { useKeyChecks } from "../providers/key-checks.ts";
import { oauthConfig, sortProviders } from "../providers/provider-catalog.ts";
import { ProviderConnectPanel } from "../providers/provider-connect-panel.tsx";
import { useRuntimeProviders } from "../providers/use-runtime-providers.ts";
import { Button } from "../ui/button.tsx";
import { choiceClass } from "../ui/choice.ts";
import { cx } from "../ui/cx.ts";
import { ReadFailure } from "../ui/read-state.tsx";
import { Screen, ScreenHeading, Waiting } from "../ui/screen.tsx";
import type { StepEnd } from "./setup-steps.ts";
import { FooterActions } from "./wizard-shell.tsx";

export function ProviderStep({ onEnd }: { onEnd: (how: StepEnd) => void }) {
  const catalog = useRuntimeProviders();
  const providers = sortProviders(catalog.providers);
  // Stays null until the user selects something. An id, unlike a stored provider, still finds the
  // right entry after the list has been read again.
  const [pickedId, setPickedId] = useState<string | null>(null);
  const [isConnecting, setConnecting] = useState(false);
  // Falls back to the first provider in sorted order when nothing is selected or the selected id
  // has left the list. It is undefined only for an empty list, and then the screen shows that it
  // is loading or that the read failed.
  const picked = providers.find(({ id }) => id === pickedId) ?? providers[0];
  const { connected, doLater } = useEnd(onEnd);
  const { startCheck } = useKeyChecks();

  return (
    <>
      {picked && isConnecting ? (
        <Screen wide>
          <ProviderConnectPanel
            key={picked.id}
            provider={picked}
            guidance
            titleAs="h1"
            onConnected={() => {
              // Settings show what the provider said.
              startCheck(picked.id, picked.id, "default");
              // The check is started but not awaited, so the step ends without waiting for what it
              // finds.
              connected();
            }}
          />
        </Screen>
      ) : (
        <Screen wide>
          <ScreenHeading title="Connect an AI provider">
            Your crewlet thinks with an AI provider. Your Mac sends your messages to the provider
            directly. orvanta is not in between.
          </ScreenHeading>
          {picked ? (
            <>
              <ProviderGrid providers={providers} picked={picked} onPick={setPickedId} />
              <div className="sticky bottom-0 -mb-4 flex flex-col bg-canvas pb-4">
                <Button
                  look="primary"
                  size="large"
                  onClick={() => (picked.keyless ? connected() : setConnecting(true))}
                >
                  Continue with {picked.label}
                </Button>
              </div>
            </>
          ) : catalog.loading ? (
            <Waiting>Loading providers…</Waiting>
          ) : (
            <ReadFailure tone={catalog.error ? "bad" : "warn"} onRetry={catalog.refetch}>
              {catalog.error ??
                "Your HQ sent no providers. Turn on the AI providers plugin in Settings > Plugins, or select Do this later."}
            </ReadFailure>
          )}
        </Screen>
      )}
      <FooterActions>
        {isConnecting && (
          <Button look="quiet" onClick={() => setConnecting(false)}>
            <ArrowLeft />
            Back
          </Button>
        )}
        <Button onClick={doLater}>Do this later</Button>
      </FooterActions>
    </>
  );
}

interface ProviderGridProps {
  readonly providers: readonly RuntimeProvider[];
  /**
   * Required, because the grid is drawn only when there is a provider to mark as pressed.
   */
  readonly picked: RuntimeProvider;
  readonly onPick: (id: string) => void;
}

/**
 * Draws the providers as toggle buttons in two columns. The last one spans both columns when the
 * count is odd: of three cards the third fills its row, of four none does. In the small label, a
 * provider without a key comes before one with a sign-in, so a keyless one reads "No key needed"
 * even if it has both.
 */
function ProviderGrid({ providers, picked, onPick }: ProviderGridProps) {
  return (
    <div className="flex flex-col gap-2">
      <div className="grid auto-rows-fr grid-cols-2 gap-2">
        {providers.map(({ id, label, keyless, ui }) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === picked.id}
            onClick={() => onPick(id)}
            className={cx(
              choiceClass,
              // Below them stands a button that the others scroll under.
              "flex scroll-mb-18 flex-col gap-0.5 px-3.5 py-2.5 last:odd:col-span-2",
            )}
          >
            <span className="flex flex-wrap items-baseline justify-between gap-x-2">
              <span className="font-semibold text-body">{label}</span>
              <span className="shrink-0 text-ink-muted text-micro">
                {keyless ? "No key needed" : oauthConfig(id) ? "Sign-in or API key" : "API key"}
              </span>
            </span>
            {ui?.description && (
              <span className="text-pretty text-ink-muted text-small">{ui.description}</span>
            )}
          </button>
        ))}
      </div>
      <p className="text-center text-ink-faint text-small">
        The list comes from your HQ. More providers appear as plugins add them.
      </p>
    </div>
  );
}

/** The step ends once, however many ways lead out of it at the same time. */
function useEnd(onEnd: (how: StepEnd) => void) {
  // Refs rather than state, because a change must be visible at once. Two clicks before the next
  // render would both read the old state.
  const isOver = useRef(false);
  // Kept apart from isOver, which stays false while the delay is being saved. A connection that
  // completes in that time can still end the step as "done".
  const isPuttingOff = useRef(false);

  const end = (result: "ok" | "later") => {
    if (isOver.current) return;
    // Set before onEnd runs, so a call that comes back in from there is already turned away.
    isOver.current = true;
    track("setup_step", { step: "provider", result });
    onEnd(result === "ok" ? "done" : "skipped");
  };
  const doLater = async () => {
    if (isOver.current || isPuttingOff.current) return;
    isPuttingOff.current = true;
    // A failure here is only logged, and the step still ends. The user isn't held back because the
    // delay could not be saved.
    await api
      .setupCompleteLater()
      .catch((error) => console.warn("setupCompleteLater failed", error));
    // end looks at isOver again after the wait. If a connection ended the step meanwhile, this
    // "later" is dropped and neither tracked nor reported.
    end("later");
  };
  return { connected: () => end("ok"), doLater };
}

/*
 * Lets the user choose between automatic routing and being asked when a message is sent during a
 * response. The page reads the routing configuration and keeps it fresh, and a change goes through
 * `setMode`, whose result is put into the same read. The radio group therefore shows the mode of
 * the last configuration held, not a local copy of the choice.
 */
import { Link } from "@tanstack/react-router";
import { useKeptFresh } from "../../asking/use-kept-fresh.ts";
import { useRead } from "../../asking/use-read.ts";
import { useWrite } from "../../asking/use-write.ts";
import { settle } from "../../hq-state/settle.ts";
import { api } from "../../lib/api.ts";
import { TitledCard } from "../../ui/card.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { Notice } from "../../ui/notice.tsx";
import { Page } from "../../ui/page.tsx";
import { RadioGroup } from "../../ui/radio-group.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";

/**
 * `as const` keeps the values as the literals "auto" and "ask", which are the modes that `setMode`
 * accepts.
 */
const OPTIONS = [
  {
    value: "auto",
    label: "Route automatically",
    description:
      "orvanta decides whether your message guides the current response (Steer) or waits until it finishes (Follow Up). When it is not sure, it asks.",
  },
  {
    value: "ask",
    label: "Always ask",
    description: "Choose Steer or Follow Up yourself every time.",
  },
] as const;

/**
 * Serves as the card's title and as the label of the radio group, so the two stay the same.
 */
const HEADING = "While a response is running";

/**
 * Pairs the write with a check that reads the configuration back. The check gives the whole view
 * when its mode is the wanted one and false otherwise: after asking for "ask", a view that still
 * says "auto" does not count.
 */
const setMode = (mode: "auto" | "ask") =>
  settle(
    () => api.messageRoutingSetMode(mode),
    async () => {
      const now = await api.messageRoutingGetConfig();
      return now.config.mode === mode && now;
    },
  );

export function ChatSettings() {
  // A failure and a view can be there together, and then both are shown; the loading line needs
  // both to be absent.
  const { value: view, failure, reload, refresh, put } = useRead(api.messageRoutingGetConfig);
  useKeptFresh(refresh);
  const saving = useWrite(["“Chat”", "saved"]);

  return (
    <Page level={2} title="Chat" description="How your HQ handles messages in every chat app.">
      {failure !== null && <ReadFailure onRetry={reload}>{failure}</ReadFailure>}
      {!view && failure === null && <Reading>Loading…</Reading>}
      {view && (
        <TitledCard
          level={3}
          title={HEADING}
          description="What happens when you send a message while your agent is still responding. This applies to every chat app that supports automatic routing."
        >
          <RadioGroup
            label={HEADING}
            options={OPTIONS}
            value={view.config.mode}
            disabled={saving.busy}
            onChange={(mode) => saving.run(() => setMode(mode).then(put))}
          />
          {view.reason === "no_openrouter_key" && (
            <Notice tone="warn">
              Automatic routing needs an OpenRouter key, so orvanta asks every time for now. Add one
              in{" "}
              <Link to="/settings/ai-providers" className="underline underline-offset-4">
                AI Providers
              </Link>
              .
            </Notice>
          )}
          <FailureLine>{saving.failure}</FailureLine>
        </TitledCard>
      )}
    </Page>
  );
}

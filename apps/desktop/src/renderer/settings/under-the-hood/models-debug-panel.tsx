import type { ReactNode } from "react";
import type { ModelsDebugSnapshot } from "../../../shared/models.ts";
import { useWrite } from "../../asking/use-write.ts";
import { api } from "../../lib/api.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { FoldingCard } from "../../ui/folding-card.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { localDateAndClock } from "../../words/times.ts";
import { Fact, Facts } from "../card-parts.tsx";

interface ModelsDebugPanelProps {
  value: ModelsDebugSnapshot | undefined;
  failure: string | null;
  reload: () => Promise<void>;
}

export function ModelsDebugPanel({ value: snapshot, failure, reload }: ModelsDebugPanelProps) {
  const refreshing = useWrite(["The models", "refreshed"]);
  const refresh = () => refreshing.run(() => api.modelsRefresh().then(reload));

  if (failure !== null) return <ReadFailure onRetry={reload}>{failure}</ReadFailure>;
  if (!snapshot) return <Reading>Loading model debug snapshot…</Reading>;
  const { source, models, bootstrap, patterns } = snapshot;
  const errors = Object.entries(snapshot.errors);

  return (
    <>
      <Card className="flex flex-col items-start gap-4">
        <Facts>
          <Fact term="Source:">
            <Badge tone={source === "live" ? "good" : "warn"}>{source}</Badge>
            {source === "bootstrap" && (
              <span className="text-ink-faint"> (no provider credentials configured)</span>
            )}
          </Fact>
          <Fact term="Fetched:">{localDateAndClock(snapshot.fetchedAt) ?? snapshot.fetchedAt}</Fact>
          <Fact term="Reviewed at:">{snapshot.supportedModelsReviewedAt}</Fact>
          <Fact term="Providers configured:">
            {snapshot.providersConfigured.join(", ") || "(none)"}
          </Fact>
          <Fact term="Providers available:">{snapshot.providersAvailable.join(", ")}</Fact>
        </Facts>
        <Button busy={refreshing.busy} onClick={refresh}>
          {refreshing.busy ? "Refreshing…" : "Refresh from HQ"}
        </Button>
        <FailureLine>{refreshing.failure}</FailureLine>
      </Card>
      <FoldingCard defaultOpen title={`Live (${models.length})`}>
        <ModelRows models={models} />
      </FoldingCard>
      <FoldingCard
        title={`Bootstrap (${bootstrap.length})`}
        summary="← used only when no provider credentials are configured"
      >
        <ModelRows models={bootstrap} />
      </FoldingCard>
      <FoldingCard title={`Allow-list patterns (${patterns.length})`}>
        {patterns.map(({ provider, pattern, tier }) => (
          <Row key={`${provider} ${pattern}`} name={`${provider}: ${pattern}`}>
            tier {tier}
          </Row>
        ))}
      </FoldingCard>
      {errors.length > 0 && (
        <FoldingCard defaultOpen title={`Last fetch errors (${errors.length})`}>
          {errors.map(([provider, text]) => (
            <p key={provider} className="wrap-anywhere text-bad text-small">
              <span className="font-mono">{provider}:</span> {text}
            </p>
          ))}
        </FoldingCard>
      )}
    </>
  );
}

function ModelRows({ models }: { models: ModelsDebugSnapshot["models"] }) {
  if (models.length === 0) return <p className="text-ink-faint">(empty)</p>;
  return models.map(({ value, label }) => (
    <Row key={value} name={value}>
      {label}
    </Row>
  ));
}

function Row({ name, children }: { name: string; children: ReactNode }) {
  return (
    <p className="flex justify-between gap-4 text-small">
      <span className="wrap-anywhere font-mono">{name}</span>
      <span className="text-right text-ink-muted">{children}</span>
    </p>
  );
}

import type { ProviderFailure } from "../../../shared/chat-frames.ts";
import { useProviderLabel } from "../../providers/use-available-models.ts";
import { LinkButton } from "../../ui/link-button.tsx";
import { useTranscriptControls } from "../controls.ts";
import { ACTION_LABELS, actionHandler, type RecoveryAction, recoveryFor } from "./recovery.ts";

/** The agent got past this failure by itself, but its cause is still there. */
export function FallbackRepair({ failure }: { failure: ProviderFailure }) {
  const { onNavigateToConnections } = useTranscriptControls();
  const labelOf = useProviderLabel();
  const { action } = recoveryFor(failure);
  const onClick = actionHandler(action, onNavigateToConnections, failure);
  if (!action || !onClick) return null;
  const provider = failure.provider ? labelOf(failure.provider) : "the provider";
  const namingProvider: Partial<Record<RecoveryAction, string>> = {
    connect: `Connect ${provider}`,
    sign_in: `Sign in to ${provider} again`,
    replace_key: `Replace ${provider} key`,
  };
  return (
    <LinkButton onClick={onClick}>{namingProvider[action] ?? ACTION_LABELS[action]}</LinkButton>
  );
}

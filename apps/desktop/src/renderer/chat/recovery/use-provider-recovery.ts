import { useNavigate } from "@tanstack/react-router";
import { useCallback, useMemo, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { failureKind, ipcErrorMessage } from "../../asking/ipc-error.ts";
import { isUnsafeRetryRefusal } from "../../chat-state/chat-errors.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { firstMessageOf } from "../../chat-state/projection/messages.ts";
import { tellIfLeft } from "../../chat-state/tell-if-left.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { withoutKey } from "../../lib/without.ts";
import { useKeyChecks } from "../../providers/key-checks.ts";
import type { ProviderRepairDialogProps } from "../../providers/provider-repair-dialog.tsx";
import { refreshModels } from "../../providers/use-available-models.ts";
import type { RecoveryControls } from "../../transcript/controls.ts";
import type { OpenProviders } from "../../transcript/recovery/recovery.ts";
import type { SelectedChat } from "../selected-chat.ts";
import { latestRetryableUser, type RetryableMessage } from "./retryable-message.ts";

interface ProviderRecovery {
  /** They stay the same while a reply streams. */
  readonly controls: RecoveryControls;
  readonly dialog: ProviderRepairDialogProps | undefined;
}

/** Repairs and retries of failed runs, remembered by run for as long as the chat screen is open. */
export function useProviderRecovery(chat: SelectedChat | null): ProviderRecovery {
  const navigate = useNavigate();
  const [failure, setFailure] = useState<Parameters<OpenProviders>[0]>();
  const [retries, setRetries] = useState<Readonly<Record<string, "refused" | "failed">>>({});
  // Every repair starts a check, so a run that has one is repaired.
  const { checks, startCheck } = useKeyChecks();
  const retryable = useChatStore(
    useShallow(({ projections }) => {
      const projection = chat && projections[chat.key];
      return projection && latestRetryableUser(projection);
    }),
  );

  const openProvidersPage = useCallback(() => {
    setFailure(undefined);
    navigate({ to: "/settings/ai-providers" });
  }, [navigate]);

  const key = chat?.key;
  const controls = useMemo((): RecoveryControls => {
    async function retry(to: ConversationKey, message: RetryableMessage): Promise<void> {
      const { retryOf: runId } = message;
      setRetries((known) => withoutKey(known, runId));
      try {
        await useChatStore.getState().sendMessage(to, message);
      } catch (error) {
        const isRefused = isUnsafeRetryRefusal(error);
        if (!isRefused) console.error("[Chat] Failed to retry the message:", error);
        setRetries((known) => ({ ...known, [runId]: isRefused ? "refused" : "failed" }));
        // Nobody knows yet what became of a superseded one; its chat tells when it is opened again.
        if (failureKind(error) !== "superseded") {
          tellIfLeft(useChatStore.getState(), to, "Your message", ipcErrorMessage(error));
        }
      }
    }
    return {
      failedTurnRecovery: (runId) => ({
        repaired: checks.has(runId),
        isUnasked: isUnasked(key, runId),
        keyCheck: checks.get(runId),
        retryRefused: retries[runId] === "refused",
        retryFailed: retries[runId] === "failed",
        onRetry: key && retryable?.retryOf === runId ? () => retry(key, retryable) : undefined,
      }),
      onNavigateToConnections: (failed) =>
        failed?.provider ? setFailure({ ...failed }) : openProvidersPage(),
      navigateToLogs: () => navigate({ to: "/under-the-hood" }),
    };
  }, [key, retryable, retries, checks, navigate, openProvidersPage]);

  return {
    controls,
    dialog: failure && {
      failure,
      onClose: () => setFailure(undefined),
      onSaved(keyName) {
        if (failure.runId) startCheck(failure.runId, failure.provider, keyName);
        // Closed while it saved, it may have a successor by now, with a copy of its own.
        setFailure((shown) => (shown === failure ? undefined : shown));
        refreshModels();
      },
      onUnknownProvider: openProvidersPage,
    },
  };
}

/** Whether a run was begun by anybody but the user. */
function isUnasked(chat: ConversationKey | undefined, runId: string): boolean {
  const projection = useChatStore.getState().projections[chat ?? ""];
  return (firstMessageOf(projection, runId)?.origin ?? "user") !== "user";
}

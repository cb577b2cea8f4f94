/*
 * Shows the browser profiles saved for one agent and lets the user delete them after a
 * confirmation. The list lives in a store shared by agent id; the tab itself keeps only the name
 * that waits for confirmation. Deleting goes through the store, which marks a name as leaving
 * while the request runs, and changes in the agent's chats make the list refresh. A failure is
 * shown above whatever rows are there, while the loading and empty texts give way to it.
 */
import { useEffect, useRef, useState } from "react";
import type { BrowserProfile } from "../../../shared/hq.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { useToastIfLeft } from "../../asking/use-refusal.ts";
import { onChatChanges } from "../../chat-state/chat-changes.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { useAgentProfilesStore } from "../../hq-state/agent-profiles-store.ts";
import { useShownAgent } from "../../hq-state/shown-agent.ts";
import { useNowForAges } from "../../lib/use-now.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { rowsClass } from "../../ui/card.tsx";
import { ConfirmDialog } from "../../ui/confirm-dialog.tsx";
import { NothingHere } from "../../ui/empty-state.tsx";
import { Reading } from "../../ui/read-state.tsx";
import { formatBytes } from "../../words/format-bytes.ts";
import { relativeTime } from "../../words/times.ts";
import { TabError, TabHeading } from "../tab-parts.tsx";

export function BrowserTab({ agentId }: { agentId: string }) {
  const store = useShownAgent(useAgentProfilesStore, agentId);
  const { isRead, leaving, error, refresh } = store;
  // Everything below counts the rows after this filter, so deleting the last profile shows the
  // empty text at once, before the HQ has answered.
  const profiles = store.profiles.filter(({ name }) => !leaving.includes(name));
  const hasRows = profiles.length > 0;
  // The name of the profile whose deletion is being confirmed, or null while no dialog is open.
  const [pending, setPending] = useState<string | null>(null);
  const nothing = useRef<HTMLParagraphElement>(null);
  // The focus may move to the empty text only when there are no rows and the dialog is closed too.
  // Without the second condition it could be drawn out of a dialog that is still open.
  useFocusAfter(hasRows || pending !== null, nothing);
  // For a refusal that arrives when the tab is gone and its error line can no longer be seen.
  const sayIfLeft = useToastIfLeft();
  // The row goes at once. After a refusal it comes back, and the store says why.
  const remove = (name: string) =>
    store
      .remove(agentId, name)
      .catch((failure) =>
        sayIfLeft(`Profile ${name} could not be deleted: ${ipcErrorMessage(failure)}`),
      );

  // The agent opens and closes its browser in the runs of its chats.
  useEffect(
    () =>
      onChatChanges((changes) => {
        // A chat that was removed has no present state, so its former one tells whose it was.
        // Changes in other agents' chats cause no read here.
        if (changes.some(({ before, now }) => (now ?? before)?.agentId === agentId)) {
          refresh(agentId);
        }
      }),
    [refresh, agentId],
  );

  return (
    <>
      <div>
        <TabHeading title="Browser" />
        <p className="text-ink-muted">
          Profiles keep this agent signed in to websites between conversations. Deleting one signs
          it out.
        </p>
      </div>
      <TabError error={error} canRetry={store.loadFailed} onRetry={() => store.load(agentId)} />
      {!isRead && error === null && <Reading>Loading…</Reading>}
      {isRead && !hasRows && error === null && (
        <NothingHere ref={nothing}>
          This agent has no saved browser profiles. It creates one when it opens the browser with a
          profile name.
        </NothingHere>
      )}
      {hasRows && (
        <ul className={rowsClass}>
          {profiles.map((profile) => (
            <ProfileRow key={profile.name} {...profile} onDelete={() => setPending(profile.name)} />
          ))}
        </ul>
      )}
      {pending !== null && (
        <ConfirmDialog
          wish={[`Profile ${pending}`, "deleted"]}
          title={`Delete profile "${pending}"?`}
          description="The agent will be signed out of every site in it."
          confirmLabel="Delete"
          onConfirm={() => void remove(pending)}
          onClose={() => setPending(null)}
        />
      )}
    </>
  );
}

/**
 * A profile in use cannot be deleted: its button is off until a later read of the list says that
 * the browser is closed.
 */
function ProfileRow(props: BrowserProfile & { onDelete: () => void }) {
  const { name, inUse, lastUsedAt, sizeBytes, onDelete } = props;
  const now = useNowForAges(lastUsedAt);
  return (
    <li className="flex items-center justify-between gap-4 px-4 py-3">
      <div className="min-w-0">
        <p className="flex items-center gap-2">
          <span className="truncate font-mono">{name}</span>
          {inUse && <Badge tone="good">In use</Badge>}
        </p>
        <p className="text-ink-faint text-small">
          Last used {relativeTime(lastUsedAt, now)} · {formatBytes(sizeBytes)}
        </p>
      </div>
      {/* A button that is off takes no pointer, so its tooltip lies around it. */}
      <span title={inUse ? "Close the agent's browser first" : undefined}>
        <Button
          look="quiet"
          size="small"
          aria-label={`Delete profile "${name}"`}
          disabled={inUse}
          onClick={onDelete}
        >
          Delete
        </Button>
      </span>
    </li>
  );
}

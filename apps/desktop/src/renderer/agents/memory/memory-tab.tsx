import { useRef, useState } from "react";
import type { MemoryConfig, MemoryEntry } from "../../../shared/agents.ts";
import { useWrite } from "../../asking/use-write.ts";
import { draftKey, keepDraft } from "../../drafts/drafts.ts";
import { isWritingElsewhere } from "../../hands/focus-unless-writing.ts";
import { useAgentMemoryStore } from "../../hq-state/agent-memory-store.ts";
import { useShownAgent } from "../../hq-state/shown-agent.ts";
import { Card } from "../../ui/card.tsx";
import { Checkbox } from "../../ui/checkbox.tsx";
import { Reading } from "../../ui/read-state.tsx";
import { Select } from "../../ui/select.tsx";
import { TabError, TabHeading } from "../tab-parts.tsx";
import { EditForm, memoryDraft } from "./edit-form.tsx";
import { MemoryList } from "./memory-list.tsx";

export function MemoryTab({ agentId }: { agentId: string }) {
  const store = useShownAgent(useAgentMemoryStore, agentId);
  const { memories, config, isRead, error } = store;
  const [editing, setEditing] = useState<MemoryEntry | null>(null);
  const lastAsked = useRef("");

  const open = async (name: string) => {
    lastAsked.current = name;
    const entry = await store.open(agentId, name);
    // A late answer must not take the place of an entry that is being edited, nor open over a search:
    // the rest of its words would go into the entry.
    if (lastAsked.current === name && !isWritingElsewhere()) setEditing(entry);
  };
  const remove = async (name: string) => {
    await store.remove(agentId, name);
    setEditing((shown) => (shown?.name === name ? null : shown));
    keepDraft(draftKey(`agent:${agentId}`, memoryDraft(name)), undefined);
  };

  return (
    <>
      <TabHeading title="Memory" count={isRead && memories.length} />
      <TabError
        error={editing ? null : error}
        canRetry={store.loadFailed}
        onRetry={() => store.load(agentId)}
      />
      {!isRead && error === null && <Reading>Loading…</Reading>}
      {isRead && (
        <>
          <MemoryConfigStrip agentId={agentId} config={config} />
          <MemoryList {...{ agentId, memories }} onEdit={open} onDelete={remove} />
        </>
      )}
      {editing && (
        <EditForm
          agentId={agentId}
          entry={editing}
          error={error}
          onSaved={(input) =>
            setEditing((shown) => (shown?.name === editing.name ? { ...shown, ...input } : shown))
          }
          onClose={() => setEditing(null)}
        />
      )}
    </>
  );
}

const SWEEPS = [
  { value: "auto", label: "Auto (non-frontier models)" },
  { value: "on", label: "On" },
  { value: "off", label: "Off" },
] as const;

/** It shows what the HQ holds: a change appears once the HQ has answered, and only then comes the next. */
function MemoryConfigStrip({ agentId, config }: { agentId: string; config: MemoryConfig }) {
  const { busy, run } = useWrite(["The memory settings", "saved"]);
  const change = (patch: Partial<MemoryConfig>) =>
    run(() => useAgentMemoryStore.getState().saveConfig(agentId, patch));
  return (
    <Card className="flex flex-wrap items-center justify-between gap-x-6 gap-y-3 py-3">
      <Checkbox
        checked={config.enabled}
        disabled={busy}
        onChange={(enabled) => change({ enabled })}
      >
        Automatic memory
      </Checkbox>
      <Select
        compact
        label="Post-turn sweep"
        className="flex-row items-center gap-3"
        disabled={busy}
        value={config.sweep}
        options={SWEEPS}
        onChange={(sweep) => change({ sweep })}
      />
    </Card>
  );
}

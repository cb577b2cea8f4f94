import { type SyntheticEvent, useState } from "react";
import type { AgentRecord } from "../../../../shared/agents.ts";
import type {
  ChannelRecord,
  RoutingCondition,
  RoutingRule,
} from "../../../../shared/integrations.ts";
import { useDraft } from "../../../drafts/drafts.ts";
import { Button } from "../../../ui/button.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { TextField } from "../../../ui/field.tsx";
import { FoldingCard } from "../../../ui/folding-card.tsx";
import { SectionHeading } from "../../../ui/section-heading.tsx";
import { Select } from "../../../ui/select.tsx";
import { commaList } from "../../../words/comma-list.ts";
import { EveryoneWarning } from "../everyone-warning.tsx";
import { buildCondition, IDS_PLACEHOLDER, idFault } from "../routing-rules.ts";

const TRIGGERS = [
  { value: "sender", label: "Specific people" },
  { value: "group", label: "Specific groups" },
  { value: "default", label: "Everyone" },
] as const;

interface AddRulePanelProps {
  channel: Pick<ChannelRecord, "name" | "adapter">;
  availableAgents: readonly AgentRecord[];
  error: string | null;
  saving: boolean;
  /** Whether the HQ took it. */
  onAdd: (rule: RoutingRule) => Promise<boolean>;
  onCancel: () => void;
}

const EMPTY: {
  readonly type: RoutingCondition["type"];
  readonly ids: string;
  /** Empty until another than the first is chosen. */
  readonly agentId: string;
  readonly allowed: string;
  readonly denied: string;
} = { type: "sender", ids: "", agentId: "", allowed: "", denied: "" };

export function AddRulePanel({
  channel,
  availableAgents,
  error,
  saving,
  onAdd,
  onCancel,
}: AddRulePanelProps) {
  const draft = useDraft("hq", `rule for ${channel.name}`, EMPTY);
  const { type, ids, allowed, denied } = draft.value;
  /** The agent whom everyone may reach. */
  const [openedId, setOpenedId] = useState<string | null>(null);
  const [firstId, setFirstId] = useState("");
  // Kept with the agent that it was begun for: found again, it must not lead to another.
  const change = (fields: Partial<typeof EMPTY>) =>
    draft.write({ ...draft.value, agentId: draft.value.agentId || firstId, ...fields });

  // The agents may arrive after the panel has opened.
  if (!firstId && availableAgents[0]) setFirstId(availableAgents[0].id);
  // When the one on show is gone, no other takes its place unseen: it would get the messages.
  const agent = availableAgents.find(({ id }) => id === (draft.value.agentId || firstId));
  const mustConfirm = type === "default" && agent !== undefined && openedId !== agent.id;
  const faultOf = (typed: string) => idFault(channel.adapter, typed);
  const isOdd = [type === "default" ? "" : ids, allowed, denied].some(faultOf);

  function choose(next: RoutingCondition["type"]) {
    change({ type: next });
    setOpenedId(null);
  }

  async function handleAdd(event: SyntheticEvent) {
    event.preventDefault();
    if (!agent || mustConfirm || isOdd) return;
    const isAdded = await onAdd({
      condition: buildCondition(type, ids),
      agentId: agent.id,
      allowList: commaList(allowed),
      denyList: commaList(denied),
    });
    if (isAdded) draft.letGo();
  }

  function cancel() {
    draft.letGo();
    onCancel();
  }

  return (
    <form
      aria-label="Add routing rule"
      className="-mx-4 flex flex-col gap-3 border-line border-t px-4 pt-4"
      onSubmit={handleAdd}
    >
      <SectionHeading as="h4">Add routing rule</SectionHeading>
      <Select
        compact
        autoFocus
        label="Who triggers this rule?"
        value={type}
        options={TRIGGERS}
        onChange={choose}
      />
      {mustConfirm && (
        <EveryoneWarning onCancel={() => choose("sender")} onConfirm={() => setOpenedId(agent.id)}>
          This will allow anyone to message this agent.
        </EveryoneWarning>
      )}
      {type !== "default" && (
        <TextField
          compact
          label={type === "sender" ? "Sender IDs (comma-separated)" : "Group IDs (comma-separated)"}
          placeholder={IDS_PLACEHOLDER}
          error={faultOf(ids)}
          value={ids}
          onChange={(event) => change({ ids: event.target.value })}
        />
      )}
      <Select
        compact
        label="Route to agent"
        value={agent?.id ?? ""}
        options={[
          ...(agent ? [] : [{ value: "", label: "No agent", disabled: true }]),
          ...availableAgents.map(({ id, name }) => ({ value: id, label: name })),
        ]}
        onChange={(agentId) => change({ agentId })}
      />
      <FoldingCard
        title="Advanced: allow/deny lists (optional)"
        defaultOpen={allowed !== "" || denied !== ""}
      >
        <TextField
          compact
          label="Only allow these senders (IDs, comma-separated)"
          placeholder="Leave empty to allow all"
          error={faultOf(allowed)}
          value={allowed}
          onChange={(event) => change({ allowed: event.target.value })}
        />
        <TextField
          compact
          label="Always block these senders (IDs, comma-separated)"
          placeholder="Leave empty to block nobody"
          error={faultOf(denied)}
          value={denied}
          onChange={(event) => change({ denied: event.target.value })}
        />
      </FoldingCard>
      <FailureLine>{error}</FailureLine>
      <div className="flex justify-end gap-2">
        <Button disabled={saving} onClick={cancel}>
          Cancel
        </Button>
        <Button type="submit" look="primary" disabled={saving || !agent || mustConfirm || isOdd}>
          Add rule
        </Button>
      </div>
    </form>
  );
}

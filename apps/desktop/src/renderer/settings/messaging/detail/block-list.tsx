import type { SyntheticEvent } from "react";
import type { ChannelRecord } from "../../../../shared/integrations.ts";
import { useWrite } from "../../../asking/use-write.ts";
import { useDraft } from "../../../drafts/drafts.ts";
import { useChannelsStore } from "../../../hq-state/channels-store.ts";
import { Chip } from "../../../ui/badge.tsx";
import { Button } from "../../../ui/button.tsx";
import { TitledCard } from "../../../ui/card.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { TextField } from "../../../ui/field.tsx";
import { commaList } from "../../../words/comma-list.ts";
import { entryKeys } from "../../entry-keys.ts";
import { idFault } from "../routing-rules.ts";

export function BlockList({ channel }: { channel: ChannelRecord }) {
  const updateChannel = useChannelsStore((store) => store.updateChannel);
  const draft = useDraft("hq", `sender to block in ${channel.name}`, "");
  const { busy: isPending, failure, run } = useWrite(channel.name);
  const fault = idFault(channel.adapter, draft.value);
  const keys = entryKeys(channel.globalDenyList);

  const save = (undone: string, change: (list: readonly string[]) => readonly string[]) =>
    run(
      () => updateChannel(channel.name, (now) => ({ globalDenyList: change(now.globalDenyList) })),
      undefined,
      undone,
    );

  async function addGlobalDeny(event: SyntheticEvent) {
    event.preventDefault();
    // Several, as in the page's other fields: as one entry they would block nobody.
    const ids = commaList(draft.value);
    if (ids.length === 0 || fault) return;
    if (await save("Could not block the sender.", (list) => [...list, ...ids])) draft.letGo();
  }

  const removeGlobalDeny = (entry: string) =>
    save(`Could not unblock ${entry}.`, (list) => list.filter((id) => id !== entry));

  return (
    <TitledCard
      level={3}
      title="Global block list"
      description="These senders are always blocked, regardless of routing rules."
    >
      {channel.globalDenyList.length > 0 && (
        <ul className="flex flex-wrap gap-2">
          {channel.globalDenyList.map((entry, index) => (
            <li key={keys[index]} className="max-w-full font-mono">
              <Chip
                remove={{
                  label: `Unblock ${entry}`,
                  disabled: isPending,
                  onClick: () => void removeGlobalDeny(entry),
                }}
              >
                {entry}
              </Chip>
            </li>
          ))}
        </ul>
      )}
      <form className="flex gap-2" onSubmit={addGlobalDeny}>
        <TextField
          compact
          labelHidden
          label="Sender ID to block"
          placeholder="Enter sender ID"
          error={fault}
          className="min-w-0 flex-1"
          value={draft.value}
          onChange={(event) => draft.write(event.target.value)}
        />
        <Button type="submit" disabled={isPending || fault !== null}>
          Block
        </Button>
      </form>
      <FailureLine>{failure}</FailureLine>
    </TitledCard>
  );
}

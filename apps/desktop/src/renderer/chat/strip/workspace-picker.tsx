import { ChevronDown, Folder, FolderOpen, FolderPen, RotateCcw } from "lucide-react";
import { useState } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { untilKnown } from "../../asking/outcome-unknown.ts";
import { useIsLocalHq } from "../../hq-state/use-hq-capability.ts";
import { useUnderWay } from "../../hq-state/use-under-way.ts";
import { customWorkspace, splitWorkspacePath } from "../../hq-state/workspace.ts";
import { api } from "../../lib/api.ts";
import { holdHq } from "../../lib/hq-store.ts";
import { DropdownMenu, type MenuEntry } from "../../ui/menu.tsx";
import { showFailure } from "../toasts.tsx";
import { changeFolder, sayFolderChanged } from "./changes.ts";
import { RemoteFolderDialog } from "./remote-folder-dialog.tsx";
import { STRIP_TRIGGER_CLASS } from "./strip-list.tsx";

/** The folder that the agent works in, in all its chats. */
export function ChatWorkspacePicker({ agent }: { agent: AgentRecord }) {
  const [isPending, run] = useUnderWay(`folder ${agent.id}`);
  const [isTyping, setTyping] = useState(false);
  const isLocalHq = useIsLocalHq();
  const folder = customWorkspace(agent.config?.workspace, agent.id);

  /** The empty path stands for the HQ's own folder, none for a choice that was given up. */
  async function change(choose: () => Promise<string | null>): Promise<void> {
    // The chooser may stand open for long.
    const isSameHq = holdHq();
    try {
      const workspace = await choose();
      if (workspace !== null && isSameHq()) {
        await untilKnown(changeFolder(agent.id, workspace), showFailure);
        sayFolderChanged();
      }
    } catch (failure) {
      console.error("[Chat] Failed to update agent workspace:", failure);
      showFailure(`Could not change the folder. ${ipcErrorMessage(failure)}`);
    }
  }

  const entries: MenuEntry[] = [
    {
      label: "Change directory…",
      icon: <FolderPen />,
      disabled: isPending,
      // The chooser sees and makes only folders of this computer.
      onSelect: () =>
        isLocalHq
          ? run(() => change(async () => (await api.dialogOpenDirectory()) || null))
          : setTyping(true),
    },
  ];
  if (folder) {
    entries.push(
      {
        label: "Open in Finder",
        icon: <FolderOpen />,
        // Opening would make the missing folder on this computer.
        unavailable: isLocalHq ? null : "The folder is on your HQ's computer",
        onSelect: () => open(folder),
      },
      {
        label: "Reset to auto-generated",
        icon: <RotateCcw />,
        disabled: isPending,
        onSelect: () => run(() => change(async () => "")),
      },
    );
  }

  return (
    <>
      <DropdownMenu entries={entries} align="start">
        <button
          type="button"
          title={folder ? `Working Directory: ${folder}` : "Set working directory"}
          className={`${STRIP_TRIGGER_CLASS} shrink-1000`}
        >
          <Folder className="size-3.5" />
          {folder ? (
            <Path {...splitWorkspacePath(folder)} />
          ) : (
            <span className="whitespace-nowrap @max-[44rem]:sr-only">Set directory…</span>
          )}
          <ChevronDown className="size-3 @max-[32rem]:hidden" />
        </button>
      </DropdownMenu>
      {isTyping && (
        <RemoteFolderDialog
          agentId={agent.id}
          folder={folder ?? ""}
          onClose={() => setTyping(false)}
        />
      )}
    </>
  );
}

/** Only the parent gives up room: in a grid it doesn't count for the button's least width. */
const Path = ({ parent, name }: { parent: string; name: string }) => (
  <span className="grid max-w-80 grid-flow-col @max-[27rem]:sr-only">
    {parent && (
      <span className="min-w-4 truncate text-ink-faint @max-[40rem]:hidden">{parent}</span>
    )}
    <span className="w-max max-w-[min(10rem,14cqw)] truncate">{name}</span>
  </span>
);

function open(folder: string): void {
  api.openPath(folder).catch((failure) => showFailure(ipcErrorMessage(failure)));
}

import { Fragment } from "react";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import type { RecoveryControls } from "../../transcript/controls.ts";
import { Spinner } from "../../ui/spinner.tsx";
import { OpenTranscript } from "../late-parts.ts";
import { type SelectedChat, useAgentName } from "../selected-chat.ts";
import { UnopenedChat } from "./new-chat.tsx";
import { SpokenNews } from "./spoken-news.tsx";

interface TranscriptProps {
  chat: SelectedChat;
  recovery: RecoveryControls;
}

/** The conversation on show, or why there is nothing of it yet. */
export function Transcript({ chat, recovery }: TranscriptProps) {
  const projection = useChatStore((state) => state.projections[chat.key]);
  const openError = useChatStore((state) => state.openErrorByConversation[chat.key]);
  const agentName = useAgentName(chat);
  const notYet = (
    <p
      key={chat.key}
      className="m-auto flex animate-appear-late items-center gap-2.5 p-8 text-ink-muted"
    >
      {openError ?? (
        <>
          <Spinner />
          Loading transcript…
        </>
      )}
    </p>
  );
  if (!projection) {
    return chat.row?.lastSeq === 0 ? (
      <UnopenedChat chatKey={chat.key}>{notYet}</UnopenedChat>
    ) : (
      notYet
    );
  }
  return (
    <Fragment key={chat.key}>
      <OpenTranscript {...{ chat, projection, recovery }} meanwhile={notYet} />
      <SpokenNews projection={projection} agentName={agentName || "The agent"} />
    </Fragment>
  );
}

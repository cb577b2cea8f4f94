import { useStore } from "zustand";
import { useCreationDraft } from "../agent-parts/creation/creation-draft.ts";
import { BROWSER_TOOL } from "../agent-parts/tools/tool-table.ts";
import { Button } from "../ui/button.tsx";
import { FailureNotice } from "../ui/failure-notice.tsx";
import { Notice } from "../ui/notice.tsx";
import { SectionHeading } from "../ui/section-heading.tsx";
import type { AgentCreation } from "./agent-creation.ts";
import { isAvailable } from "./creation-setup.ts";

interface Props {
  creation: AgentCreation;
}

/** What became of the draft and what to do next, in sight however far the form is scrolled. */
export function CreationFooter({ creation }: Props) {
  const { phase, error, wrongField, createdId } = useCreationDraft();
  return (
    <footer className="@container shrink-0 overflow-hidden border-line border-t [scrollbar-gutter:stable]">
      <div className="mx-auto flex max-w-3xl flex-col gap-3 @2xl:px-8 px-5 py-3">
        {error && wrongField !== "name" && (
          <FailureNotice tone={phase === "draft" ? "bad" : "warn"}>{error}</FailureNotice>
        )}
        {!error && phase === "chat-error" && (
          <Notice role="alert">Agent created. Open chat to continue.</Notice>
        )}
        <div className="flex flex-wrap items-center justify-end gap-2">
          {createdId ? (
            <Created creation={creation} />
          ) : phase === "uncertain" ? (
            <Uncertain creation={creation} />
          ) : (
            <Submit creation={creation} />
          )}
        </div>
      </div>
    </footer>
  );
}

function Submit({ creation }: Props) {
  const setup = useStore(creation.view, (view) => view.setup);
  const { draft, phase } = useCreationDraft();
  // Stays on during a check: a click that brings the window back begins one, and would be lost.
  const isReady = setup?.status === "ready" && isAvailable(setup.models, draft.model);
  const canCreate = isReady && draft.name.trim() !== "";
  return (
    <>
      {phase === "draft" && <p className="grow text-ink-muted">Your agent opens in a new chat</p>}
      <Button type="submit" look="primary" busy={phase === "submitting"} disabled={!canCreate}>
        {phase === "submitting" ? "Creating…" : "Create and open chat"}
      </Button>
    </>
  );
}

function Uncertain({ creation }: Props) {
  const { crewletChecked, request } = useCreationDraft();
  return (
    <>
      <Button look="primary" data-focus="check-crewlet" onClick={creation.checkCrewlet}>
        Check crewlet
      </Button>
      {crewletChecked && (
        <Button disabled={request !== null} onClick={creation.startNewDraft}>
          Start a new draft
        </Button>
      )}
    </>
  );
}

function Created({ creation }: Props) {
  const { draft, phase, request } = useCreationDraft();
  const disabled = request !== null;
  return (
    <>
      <div className="grow">
        <SectionHeading>Agent created</SectionHeading>
        <p role="status" className="text-ink-muted text-small">
          {phase === "chat-pending" && "Opening empty chat…"}
          {phase === "chat-ready" && "Chat is ready. Select Open chat to continue."}
        </p>
      </div>
      <div className="flex flex-wrap gap-2">
        <Button
          look="primary"
          data-focus="open-chat"
          disabled={disabled}
          onClick={creation.retryChat}
        >
          Open chat
        </Button>
        <Button disabled={disabled} onClick={() => creation.viewAgent()}>
          View agent
        </Button>
        {draft.tools.includes(BROWSER_TOOL) && (
          <Button disabled={disabled} onClick={() => creation.viewAgent(true)}>
            Review browser setup
          </Button>
        )}
      </div>
    </>
  );
}

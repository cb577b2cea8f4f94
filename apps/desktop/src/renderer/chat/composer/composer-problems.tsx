import { useStore } from "zustand";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useSpoken } from "../../lib/say.ts";
import { Button } from "../../ui/button.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { NoticeBox } from "../../ui/notice.tsx";
import type { DraftStore } from "./draft.ts";
import { validateImageGroup } from "./images.ts";

interface ComposerProblemsProps {
  conversationKey: ConversationKey;
  draft: DraftStore;
  maxImages: number;
}

/** Why an image could not be added, and why the agent's last question or run took no answer or stop. */
export function ComposerProblems({ conversationKey, draft, maxImages }: ComposerProblemsProps) {
  const failure = useStore(draft, (state) => state.failure);
  const refusal = useChatStore(
    (state) => state.commandIssuesByConversation[conversationKey]?.apiError.error,
  );
  const problem = refusal ?? failure;
  useSpoken(problem);
  const dismiss = () => {
    if (refusal === undefined) draft.setState({ failure: null });
    else useChatStore.getState().clearCommandIssue(conversationKey);
  };
  return (
    <>
      <ImageProblem draft={draft} maxImages={maxImages} />
      {problem && (
        <NoticeBox
          tone="bad"
          action={
            <Button look="quiet" size="small" onClick={dismiss}>
              Dismiss
            </Button>
          }
        >
          {/* An HQ may tell a provider's whole answer, which must leave room for the message box. */}
          <span className="wrap-anywhere block max-h-40 overflow-y-auto">{problem}</span>
        </NoticeBox>
      )}
    </>
  );
}

type ImageProblemProps = Pick<ComposerProblemsProps, "draft" | "maxImages">;

export function ImageProblem({ draft, maxImages }: ImageProblemProps) {
  const { images, imageProblem } = useStore(draft);
  return <FailureLine>{validateImageGroup(images, maxImages) ?? imageProblem}</FailureLine>;
}

import { Send } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { subagentDraft, writtenBehind } from "../../chat-state/subagent-rows.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { isComposing } from "../../hands/is-composing.ts";
import { Button } from "../../ui/button.tsx";
import { TextArea } from "../../ui/field.tsx";

interface SubagentComposerProps {
  subagentId: string;
  placeholder: string;
  disabled?: boolean;
  autoFocus?: boolean;
  onSend: (text: string) => void;
}

/** The draft belongs to the sub-agent: its card and its row in the panel show the same text. */
export function SubagentComposer({
  subagentId,
  placeholder,
  disabled = false,
  autoFocus = false,
  onSend,
}: SubagentComposerProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  const selected = useChatStore((state) => state.selectedKey);
  const { value: draft, write } = useDraft(...subagentDraft(selected, subagentId), "");
  const sending = useChatStore(({ subagentUi }) => subagentUi[subagentId]?.sending ?? null);
  const isRefused = useChatStore(({ subagentUi }) => subagentUi[subagentId]?.notice != null);
  const text = writtenBehind(sending, draft).trimEnd();
  const canSend = !disabled && sending === null && text !== "";
  /** What was sent while the one before it was still on its way. */
  const [next, setNext] = useState("");
  // Until it leaves it stands in the field. Whoever changes it there, or takes it back, sends it anew.
  if (!text.startsWith(next)) setNext("");
  const send = () => {
    if (sending !== null) setNext(text);
    if (!canSend) return;
    // The button is disabled from here on, and would take the keyboard with it.
    field.current?.focus();
    onSend(text);
  };
  const sendNext = useEffectEvent(() => {
    setNext("");
    if (!isRefused) onSend(next);
  });
  useEffect(() => {
    if (next && sending === null) sendNext();
  }, [next, sending]);
  return (
    <div className="flex flex-wrap items-end justify-end gap-2">
      <TextArea
        ref={field}
        label={placeholder.replace("…", "")}
        labelHidden
        rows={2}
        grows={false}
        className="relative min-w-0 flex-1 basis-72"
        placeholder={placeholder}
        value={draft}
        disabled={disabled}
        autoFocus={autoFocus}
        onChange={({ target }) => write(target.value)}
        onKeyDown={(event) => {
          const isSend = event.key === "Enter" && (event.metaKey || event.ctrlKey);
          if (!isSend || isComposing(event.nativeEvent)) return;
          event.preventDefault();
          send();
        }}
      />
      {/* As wide with either word, so that the text beside it stays as it is. */}
      <Button size="small" className="min-w-26" disabled={!canSend} onClick={send}>
        <Send aria-hidden="true" />
        {sending === null ? "Send" : "Sending…"}
      </Button>
    </div>
  );
}

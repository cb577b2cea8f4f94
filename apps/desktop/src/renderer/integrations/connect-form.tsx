import { type FormEvent, useRef, useState } from "react";
import type { AccountService } from "../../shared/connected-accounts.ts";
import { useRefusal } from "../asking/use-refusal.ts";
import { focusUnlessWriting } from "../hands/focus-unless-writing.ts";
import { isComposing } from "../hands/is-composing.ts";
import type { StartSignIn } from "../hq-state/account-sign-in.ts";
import { useSignInBusy } from "../hq-state/connected-accounts-store.ts";
import { Button } from "../ui/button.tsx";
import { TextField } from "../ui/field.tsx";

const LABEL_SUGGESTIONS = ["Work", "Personal"];

interface ConnectFormProps {
  service: AccountService;
  startSignIn: StartSignIn;
  /** In lower case. */
  usedLabels: readonly string[];
  onDone: (started: boolean) => void;
}

/** Asks what the new account is to be called, and starts its sign-in. */
export function ConnectForm({ service, startSignIn, usedLabels, onDone }: ConnectFormProps) {
  const [text, setText] = useState("");
  const [error, setError] = useRefusal([`The ${service.title} account`, "connected"]);
  const [isSending, setSending] = useState(false);
  const isSignInBusy = useSignInBusy();
  const field = useRef<HTMLInputElement>(null);
  const label = text.trim();
  const maySend = label !== "" && !isSending && !isSignInBusy;

  async function submit(event: FormEvent) {
    event.preventDefault();
    if (!maySend) return;
    setError(null);
    setSending(true);
    const refusal = await startSignIn({
      type: "connect",
      serviceId: service.id,
      label,
      redirect: "loopback",
    });
    setSending(false);
    if (refusal === null) return onDone(true);
    setError(refusal);
    focusUnlessWriting(field.current);
  }

  return (
    <form
      className="flex flex-col gap-3 rounded-control bg-raised p-3"
      onSubmit={submit}
      onKeyDown={(event) => {
        if (event.key !== "Escape" || isComposing(event.nativeEvent)) return;
        // In a chat the same key would stop the reply.
        event.stopPropagation();
        if (!isSending) onDone(false);
      }}
    >
      <TextField
        ref={field}
        label={`Label for the new ${service.title} account`}
        compact
        autoFocus
        maxLength={40}
        value={text}
        error={error}
        onChange={(event) => setText(event.currentTarget.value)}
      />
      <div className="flex gap-2 empty:hidden">
        {LABEL_SUGGESTIONS.filter((one) => !usedLabels.includes(one.toLowerCase())).map((one) => (
          <Button
            key={one}
            size="small"
            aria-pressed={text === one}
            className="aria-pressed:bg-accent-soft aria-pressed:text-accent aria-pressed:ring-accent/50"
            onClick={() => setText(one)}
          >
            {one}
          </Button>
        ))}
      </div>
      <p className="text-ink-faint text-small">
        Your browser opens the {service.title} sign-in page. This card updates when you finish.
      </p>
      <div className="flex gap-2">
        <Button type="submit" look="primary" busy={isSending} disabled={!maySend}>
          Continue in browser
        </Button>
        <Button look="quiet" disabled={isSending} onClick={() => onDone(false)}>
          Cancel
        </Button>
      </div>
    </form>
  );
}

import { type FormEvent, useId, useRef, useState } from "react";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { Button } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { inputClass } from "../../ui/field.tsx";
import { LinkButton } from "../../ui/link-button.tsx";
import { ScreenHeading } from "../../ui/screen.tsx";
import { LABEL_CLASS } from "../../ui/section-heading.tsx";
import { passwordRule } from "./password-settings.ts";
import type { AccountSignIn } from "./use-account-flow.ts";

const SIGN_IN_WITH = {
  google: "You still sign in with Google.",
  apple: "You still sign in with Apple.",
};

export function PasswordScreen({ flow }: { flow: AccountSignIn }) {
  const { busy, email, provider, passwordSettings: settings } = flow;
  const [password, setPassword] = useState("");
  const [isShown, setShown] = useState(false);
  const [isTooShort, setTooShort] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  useFocusAfter(busy, field);
  const id = useId();
  const error =
    isTooShort && settings
      ? `This password is too short. Use at least ${settings.min_length} characters.`
      : flow.error;

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (busy) return;
    if (settings && password.length < settings.min_length) {
      setTooShort(true);
      field.current?.focus();
    } else if (password) flow.submitPassword(password);
  };

  return (
    <>
      <ScreenHeading title="Create a password">
        {email && (
          <>
            Your new account is <Address>{email}</Address>
          </>
        )}
        Every orvanta account needs a password.{" "}
        {provider ? SIGN_IN_WITH[provider] : "You still sign in with a code from your email."}
      </ScreenHeading>
      <form onSubmit={submit} className="flex flex-col gap-4">
        {/* Tells a password manager whose password it saves. */}
        <input type="email" autoComplete="username" value={email} readOnly hidden />
        <div className="flex flex-col gap-1.5">
          <label htmlFor={id} className={LABEL_CLASS}>
            Password
          </label>
          <div className="relative">
            <input
              ref={field}
              id={id}
              type={isShown ? "text" : "password"}
              autoComplete="new-password"
              // biome-ignore lint/a11y/noAutofocus: the screen is this one question
              autoFocus
              disabled={busy}
              value={password}
              onChange={(event) => {
                setPassword(event.target.value);
                setTooShort(false);
              }}
              aria-invalid={error ? true : undefined}
              aria-describedby={`${id}-rule ${id}-error`}
              className={cx(inputClass, "h-10 pr-16")}
            />
            <LinkButton
              disabled={busy}
              aria-label={isShown ? "Hide password" : "Show password"}
              onClick={() => setShown(!isShown)}
              className="absolute inset-y-2 right-3 text-small"
            >
              {isShown ? "Hide" : "Show"}
            </LinkButton>
          </div>
          {settings && (
            <p id={`${id}-rule`} className="text-ink-faint text-small">
              {passwordRule(settings)}
            </p>
          )}
          <FailureLine id={`${id}-error`}>{error}</FailureLine>
        </div>
        <Button type="submit" look="primary" size="large" busy={busy}>
          {busy ? "Creating your account…" : "Create account"}
        </Button>
      </form>
      <LinkButton disabled={busy} onClick={flow.backToEmail} className="mx-auto">
        {provider ? "Start again" : "Use a different email"}
      </LinkButton>
    </>
  );
}

/** Stands on a line of its own, and breaks anywhere rather than leave the screen. */
export function Address({ children }: { children: string }) {
  return <strong className="block break-all font-medium text-ink">{children}.</strong>;
}

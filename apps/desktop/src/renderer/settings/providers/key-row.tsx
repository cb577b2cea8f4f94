/*
 * Shows one saved key with the state of its last check and the buttons to check, renew or remove
 * it. Pressing Remove changes only local state, which swaps the buttons for a question; the
 * removal itself starts in the parent once the user says yes. If the key is the last one of a
 * provider that needs keys, the question also names the agents that would be left without one.
 */
import { useRef, useState } from "react";
import type { RuntimeProvider } from "../../../shared/models.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import type { KeyCheck } from "../../providers/key-checks.ts";
import { providersOf } from "../../providers/model-chain.ts";
import { oauthConfig } from "../../providers/provider-catalog.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { Question } from "../../ui/question.tsx";
import { listInWords } from "../../words/list-in-words.ts";
import type { Connecting } from "./provider-card.tsx";
import { keyCheckLine } from "./provider-keys.ts";
import type { CheckedKey } from "./use-provider-keys.ts";

interface KeyRowProps {
  provider: RuntimeProvider;
  entry: CheckedKey;
  /** The provider has no other. */
  isLast: boolean;
  /** This key or another. */
  isRemoving: boolean;
  onCheck: () => void;
  onConnect: (connecting: Connecting) => void;
  onRemove: () => void;
}

/**
 * The const assertion keeps the literal types "quiet" and "small". As plain strings they might not
 * fit the button's props.
 */
const ROW_BUTTON = { look: "quiet", size: "small" } as const;

/**
 * The rest pattern gathers the three callbacks, so on.onCheck and the like are the parent's.
 */
export function KeyRow({ provider, entry, isLast, isRemoving, ...on }: KeyRowProps) {
  const { name, isOAuth, check } = entry;
  // Undefined for a plain key, and also when the provider has no sign-in settings. It decides
  // between Re-login and Update and which method the dialog offers.
  const signIn = isOAuth ? oauthConfig(provider.id) : undefined;
  // Confirming doesn't reset this. The question stays, busy while the removal runs, and goes with
  // the row when the key leaves the list; after a failure it can be answered again.
  const [isAsking, setAsking] = useState(false);
  // Passed on as a ref because the Remove button isn't rendered while the question is open;
  // current is filled again when the buttons return.
  const removeButton = useRef<HTMLButtonElement>(null);

  return (
    <li className="flex flex-wrap items-center gap-x-2 gap-y-1 py-2 pr-2 pl-4">
      <div className="flex min-w-0 grow basis-42 flex-col">
        <div className="flex items-center gap-2">
          <span title={name} className="truncate font-medium">
            {name}
          </span>
          {signIn && <Badge tone="accent">{signIn.badgeLabel}</Badge>}
          <span aria-hidden className="text-ink-faint">
            ••••••••
          </span>
        </div>
        <KeyCheckStatus check={check} />
      </div>
      {isAsking ? (
        <Question
          yes="Yes, remove"
          busy={isRemoving}
          asker={removeButton}
          onYes={on.onRemove}
          onNo={() => setAsking(false)}
          className="ml-auto"
        >
          Remove key? {isLast && !provider.keyless && <Left provider={provider} />}
        </Question>
      ) : (
        <div className="ml-auto flex flex-wrap items-center justify-end">
          {!provider.keyless && (
            <Button
              {...ROW_BUTTON}
              aria-label={`Check again: key ${name} of ${provider.label}`}
              disabled={check === "checking"}
              onClick={on.onCheck}
            >
              Check again
            </Button>
          )}
          <Button
            {...ROW_BUTTON}
            onClick={() => on.onConnect({ keyName: name, methods: signIn ? "oauth" : "key" })}
          >
            {signIn ? "Re-login" : "Update"}
          </Button>
          <Button
            {...ROW_BUTTON}
            ref={removeButton}
            disabled={isRemoving}
            aria-label={`Remove key ${name} from ${provider.label}`}
            onClick={() => setAsking(true)}
          >
            Remove
          </Button>
        </div>
      )}
    </li>
  );
}

/** What the removal of a provider's last key means for the agents that live on it. */
function Left({ provider: { id, label } }: Pick<KeyRowProps, "provider">) {
  const agents = useAgentsStore((store) => store.agents);
  // An agent counts if any provider that providersOf finds in its config is this one, fallbacks
  // included: with zeta/small only as a fallback, Mira is still listed. Agents without a config
  // are passed over.
  const users = agents.filter(({ config }) => config && providersOf(config).includes(id));
  const names = listInWords(users.map(({ name }) => name));
  return names && `${names} will have no key for ${label}.`;
}

/**
 * The element is rendered even without text: screen readers announce changes reliably only in a
 * status region that already exists, and the minimum height keeps the row from jumping.
 */
function KeyCheckStatus({ check }: { check: KeyCheck | undefined }) {
  const line = check && keyCheckLine(check);
  return (
    <span
      role="status"
      className={cx("min-h-4.5 text-small", line?.tone === "bad" ? "text-bad" : "text-ink-faint")}
    >
      {line?.text}
    </span>
  );
}

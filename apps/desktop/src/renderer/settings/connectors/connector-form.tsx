/*
 * The form for a new connector, whose draft lives in a store outside the component so that it
 * survives closing the dialog. Typing edits that store; submitting checks the draft, turns it into
 * a configuration and hands it to `onAdd`. The draft is emptied after a successful add or on
 * Cancel, and a failure leaves it as it was. Whether an add is under way is also tracked outside
 * the component, so a form that is opened again still knows of it.
 */
import { Trash2 } from "lucide-react";
import { type ChangeEvent, type FormEvent, useState } from "react";
import { bringMadeIntoView } from "../../asking/bring-made-into-view.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useUnderWay } from "../../hq-state/use-under-way.ts";
import { createHqStore } from "../../lib/hq-store.ts";
import { Button } from "../../ui/button.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { TextField } from "../../ui/field.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { SECTION_HEADING_CLASS } from "../../ui/section-heading.tsx";
import { Select } from "../../ui/select.tsx";
import {
  type ConnectorDraft,
  connectorConfig,
  draftFault,
  EMPTY_DRAFT,
  isFilledIn,
  type Variable,
} from "./connector-draft.ts";
import type { ConnectorFlows } from "./use-connector-flows.ts";

/**
 * `as const` keeps the values as literals, so that the Select hands `edit` a transport type and
 * not just a string.
 */
const TYPES = [
  { value: "streamable-http", label: "Standard (HTTP)" },
  { value: "sse", label: "SSE" },
  { value: "stdio", label: "Command (stdio)" },
] as const;

/** Outlives a look elsewhere, but only in the page's memory, since it may hold secrets. */
const useNewConnector = createHqStore(() => EMPTY_DRAFT);
/**
 * Takes a partial draft: callers pass only the field that changed, and the others keep their
 * values.
 */
const edit = useNewConnector.setState;
/**
 * `EMPTY_DRAFT` names every field, so passing it to `edit` leaves nothing of the old draft, client
 * secret included.
 */
const forget = () => edit(EMPTY_DRAFT);

interface ConnectorFormProps {
  onAdd: ConnectorFlows["add"];
  onCancel: () => void;
}

export function ConnectorForm({ onAdd, onCancel }: ConnectorFormProps) {
  const draft = useNewConnector();
  const [fault, setFault] = useState<string | null>(null);
  // The form may be left and opened again while its connector is added.
  const [isSending, underWay] = useUnderWay("new connector");
  const { failure, run } = useWrite("New connector");
  // Two sources feed one notice: `failure` from the write, and `fault` from the check before
  // sending or from `onAdd`. The write's failure is shown first.
  const error = failure ?? fault;
  // Gives the props that all plain text fields share and ties each to its place in the draft.
  // `type` and `variables` are excluded because they are not free text and have controls of their
  // own.
  const field = (name: Exclude<keyof ConnectorDraft, "type" | "variables">) => ({
    compact: true,
    autoComplete: "off",
    spellCheck: false,
    value: draft[name],
    // The computed key makes one handler serve every field: typing in the URL field calls `edit({
    // url: … })`.
    onChange: (event: ChangeEvent<HTMLInputElement>) => edit({ [name]: event.currentTarget.value }),
  });

  // The steps depend on their order. The page's own submit is stopped first, then the draft is
  // checked, and only a draft without a fault goes on to `underWay`, which marks the sending.
  function submit(event: FormEvent) {
    event.preventDefault();
    const found = draftFault(draft);
    // Set even when it is null, so that a fault from an earlier try does not stay in the notice.
    setFault(found);
    if (found) return;
    underWay(async () => {
      // `setFault` goes along so that `onAdd` can put a message of its own into this form's
      // notice.
      const isAdded = await run(() => bringMadeIntoView(onAdd(connectorConfig(draft), setFault)));
      // `draft` is the object that this render submitted. The fields stay editable during sending,
      // and an edit puts another object into the store, so the comparison fails and the newer text
      // is kept instead of being wiped by the older add.
      if (isAdded && useNewConnector.getState() === draft) forget();
    });
  }

  // Unlike closing the dialog by other means, Cancel throws the draft away before it leaves. The
  // button is disabled while sending, so it can't empty a draft that is on its way.
  function cancel() {
    forget();
    onCancel();
  }

  return (
    <form className="flex min-h-0 flex-col gap-4" onSubmit={submit}>
      {/* The fields scroll, so that a failure and the buttons stay in sight. */}
      <div className="-my-1 -mr-3.5 -ml-6 flex min-h-0 flex-col gap-4 overflow-y-auto py-1 pr-1 pl-6 [scrollbar-gutter:stable]">
        <div className="grid grid-cols-2 gap-3">
          <TextField label="Name" placeholder="e.g. github, jira" {...field("name")} />
          <Select
            label="Type"
            compact
            options={TYPES}
            value={draft.type}
            onChange={(type) => edit({ type })}
          />
        </div>
        {draft.type === "stdio" ? (
          <>
            <TextField
              label="Command"
              placeholder="npx -y github-mcp-server"
              {...field("command")}
            />
            <TextField
              label="Arguments"
              placeholder="Space-separated arguments"
              {...field("args")}
            />
          </>
        ) : (
          <>
            <TextField label="URL" placeholder="https://mcp.example.com/mcp" {...field("url")} />
            <fieldset className="min-w-0">
              <legend className={SECTION_HEADING_CLASS}>OAuth client (optional)</legend>
              <p className="text-ink-faint text-small">
                Fill these in only if the service gave you a client ID and a client secret.
              </p>
              <div className="mt-3 grid grid-cols-2 gap-3">
                <TextField label="Client ID" {...field("clientId")} />
                <TextField label="Client secret" type="password" {...field("clientSecret")} />
                <TextField
                  label="Authorization server"
                  className="col-span-2"
                  placeholder="https://auth.example.com"
                  hint="The server that issued the client ID. Leave it empty if you do not know it."
                  {...field("issuer")}
                />
              </div>
            </fieldset>
          </>
        )}
        <Variables variables={draft.variables} onChange={(variables) => edit({ variables })} />
      </div>
      <FailureNotice>{error}</FailureNotice>
      <footer className="flex justify-end gap-2 pt-1">
        <Button disabled={isSending} onClick={cancel}>
          Cancel
        </Button>
        <Button type="submit" look="primary" busy={isSending} disabled={!isFilledIn(draft)}>
          Connect
        </Button>
      </footer>
    </form>
  );
}

/**
 * Edits the list of environment variables without state of its own: each change builds a new array
 * and passes it to `onChange`, which writes it into the draft. A new row begins with a random id
 * and empty texts, and its name field takes the focus when it appears.
 */
function Variables(props: {
  variables: readonly Variable[];
  onChange: (variables: readonly Variable[]) => void;
}) {
  const { variables, onChange } = props;
  // Replaces only the row with this id and keeps the other objects and the order. It goes by id
  // and not by position, so removing a row above does not send an edit to the wrong one. This
  // `edit` hides the module's function of the same name inside this component.
  const edit = (id: string, change: Partial<Variable>) =>
    onChange(variables.map((one) => (one.id === id ? { ...one, ...change } : one)));
  // Shared by the name and value fields of each row. Their labels are hidden from view, so the
  // numbered label, such as "Value of variable 2", is what tells assistive technology which row it
  // is in.
  const cell = {
    compact: true,
    mono: true,
    labelHidden: true,
    spellCheck: false,
    className: "flex-1",
  };

  return (
    <fieldset className="flex min-w-0 flex-col gap-2">
      <legend className={`${SECTION_HEADING_CLASS} mb-2`}>Environment Variables</legend>
      <ul className="flex flex-col gap-2 empty:hidden">
        {variables.map(({ id, key, value }, index) => (
          <li key={id} className="relative flex gap-2">
            <TextField
              {...cell}
              label={`Name of variable ${index + 1}`}
              placeholder="KEY"
              autoFocus
              value={key}
              onChange={(event) => edit(id, { key: event.currentTarget.value })}
            />
            <TextField
              {...cell}
              label={`Value of variable ${index + 1}`}
              placeholder="value"
              value={value}
              onChange={(event) => edit(id, { value: event.currentTarget.value })}
            />
            <IconButton
              label={`Remove variable ${index + 1}`}
              tooltip={null}
              onClick={() => onChange(variables.filter((one) => one.id !== id))}
            >
              <Trash2 />
            </IconButton>
          </li>
        ))}
      </ul>
      <Button
        size="small"
        className="self-start"
        onClick={() => onChange([...variables, { id: crypto.randomUUID(), key: "", value: "" }])}
      >
        + Add variable
      </Button>
    </fieldset>
  );
}

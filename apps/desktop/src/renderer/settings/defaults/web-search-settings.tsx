import { type FormEvent, useState } from "react";
import { providerSecretKey } from "../../../shared/provider-credentials.ts";
import { useKeptFresh } from "../../asking/use-kept-fresh.ts";
import { useRead } from "../../asking/use-read.ts";
import { useWrite } from "../../asking/use-write.ts";
import { removeCredential, saveCredential } from "../../hq-state/credentials.ts";
import { api } from "../../lib/api.ts";
import { openWebAddress } from "../../lib/web-address.ts";
import { Button } from "../../ui/button.tsx";
import { TitledCard } from "../../ui/card.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { TextField } from "../../ui/field.tsx";
import { LinkButton } from "../../ui/link-button.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";

const CREDENTIAL = providerSecretKey("brave");
const KEY_PAGE = "brave.com/search/api";
const STORED_KEY = "••••••••••••••••";

/** What stands for the stored key, or null when there is none. */
const readMaskedKey = async (): Promise<string | null> =>
  (await api.credentialsList()).includes(CREDENTIAL) ? STORED_KEY : null;

/** The two ends of a short key would be most of it. */
const mask = (key: string): string =>
  key.length < 20 ? STORED_KEY : `${key.slice(0, 6)}••••••${key.slice(-4)}`;

export function WebSearchSettings() {
  const { value: masked, failure, reload, refresh, put } = useRead(readMaskedKey);
  useKeptFresh(refresh);
  const [typed, setTyped] = useState("");
  const writing = useWrite(["The key for web search", "changed"]);
  const key = typed.trim();

  const write = (change: () => Promise<unknown>, shown: string | null) =>
    writing.run(change, () => {
      put(shown);
      setTyped("");
      reload();
    });
  const save = (event: FormEvent) => {
    event.preventDefault();
    if (key) write(() => saveCredential(CREDENTIAL, key, true), mask(key));
  };
  const remove = () => write(() => removeCredential(CREDENTIAL), null);

  return (
    <TitledCard
      level={3}
      title="Web search"
      description={
        <>
          Agents with the <code className="font-mono text-ink text-small">web_search</code> tool
          enabled will use this Brave Search API key. Get one at{" "}
          <span className="whitespace-nowrap">
            <LinkButton onClick={() => openWebAddress(`https://${KEY_PAGE}/`)}>
              {KEY_PAGE}
            </LinkButton>
            .
          </span>
        </>
      }
    >
      {failure !== null && (
        <ReadFailure onRetry={reload}>Could not read the keys from your HQ.</ReadFailure>
      )}
      {masked === undefined && failure === null && <Reading>Loading…</Reading>}
      {masked === null && (
        <form onSubmit={save} className="flex gap-2">
          <TextField
            compact
            label="Brave Search API key"
            labelHidden
            className="min-w-0 flex-1"
            type="password"
            autoComplete="off"
            placeholder="BSA-xxxxxxxxxxxxxxxx"
            value={typed}
            readOnly={writing.busy}
            onChange={(event) => setTyped(event.target.value)}
          />
          <Button type="submit" disabled={!key} busy={writing.busy}>
            {writing.busy ? "Saving..." : "Save"}
          </Button>
        </form>
      )}
      {masked && (
        <div className="flex items-center justify-between gap-2">
          <span className="truncate font-mono text-ink-muted">{masked}</span>
          <Button busy={writing.busy} onClick={remove}>
            Remove
          </Button>
        </div>
      )}
      <FailureLine>{writing.failure}</FailureLine>
    </TitledCard>
  );
}

/*
 * Picks what a tool call in a chat looks like: a confirmation, a service card for connecting an
 * account, or the plain row that the caller passed in. A held action is looked up first, by the
 * call's id, and only then does the tool's name count. A connect call still falls back to the row
 * until the HQ's capability and the accounts snapshot are there and its input fits them.
 */
import { type ReactNode, use } from "react";
import { CONNECT_ACCOUNT_TOOL, parseConnectCardInput } from "../chat-state/connect-card.ts";
import { useConnectedAccountsStore } from "../hq-state/connected-accounts-store.ts";
import { useHqCapability, useSignsInHere } from "../hq-state/use-hq-capability.ts";
import { connectOffer } from "./account-words.ts";
import { ConfirmCard } from "./confirm-card.tsx";
import { HeldActionsContext } from "./held-actions.ts";
import { ServiceCard } from "./service-card.tsx";

interface Call {
  readonly toolCallId: string;
  readonly name: string;
  readonly input: unknown;
  readonly isError?: boolean;
}

/** A tool call that needs the user for an account is a card; any other stays its plain `row`. */
export function AccountCall({ call, row }: { call: Call; row: ReactNode }) {
  const action = use(HeldActionsContext)?.get(call.toolCallId);
  if (action) return <ConfirmCard key={action.id} action={action} place="chat" />;
  if (call.name !== CONNECT_ACCOUNT_TOOL || call.isError) return row;
  // A component of its own, so its hooks run for connect calls alone.
  return <ConnectAccountCall toolCallId={call.toolCallId} input={call.input} row={row} />;
}

const CHAT_CARD_NOTE =
  "You confirm each send or delete. You can remove the account in Settings > Connectors.";

function ConnectAccountCall(props: { toolCallId: string; input: unknown; row: ReactNode }) {
  const { toolCallId, input, row } = props;
  const hasAccounts = useHqCapability("accounts-v1");
  const snapshot = useConnectedAccountsStore((state) => state.snapshot);
  const signsInHere = useSignsInHere();
  const wanted = hasAccounts && snapshot && parseConnectCardInput(input, snapshot);
  if (!wanted) return row;

  const { service, account } = wanted;
  // An input that names an account shows just that one and offers no further connecting; otherwise
  // all accounts of the service are listed.
  const accounts = account
    ? [account]
    : snapshot.accounts.filter(({ serviceId }) => serviceId === service.id);
  return (
    <div className="flex flex-col gap-2">
      <ServiceCard
        service={service}
        accounts={accounts}
        chat={{ place: `chat ${toolCallId}`, connect: !account }}
      />
      {(accounts.length > 0 || connectOffer(service, signsInHere) === "here") && (
        <p className="text-ink-faint text-small">{CHAT_CARD_NOTE}</p>
      )}
    </div>
  );
}

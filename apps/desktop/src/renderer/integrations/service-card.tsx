/*
 * Draws the card of one service: a header with the connect button, the form it opens, the notice
 * of a sign-in, a row for each account and, outside a chat, what agents sent or deleted there. A
 * sign-in lives in the shared store under a `place`, and a card shows only the one whose place is
 * its own. The form and the rows get the same `startSignIn`, so whatever they start is followed on
 * this card. Parts come and go as the store changes, so the card moves the focus by hand to its
 * heading, connect button or notice.
 */
import { Cable, Calendar, type LucideIcon, Mail } from "lucide-react";
import { useId, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { compareText } from "../../shared/compare.ts";
import type { AccountService, ConnectedAccount } from "../../shared/connected-accounts.ts";
import { useToastIfLeft } from "../asking/use-refusal.ts";
import { focusUnlessWriting } from "../hands/focus-unless-writing.ts";
import type { StartSignIn } from "../hq-state/account-sign-in.ts";
import { useConnectedAccountsStore, useSignInBusy } from "../hq-state/connected-accounts-store.ts";
import { useSignsInHere } from "../hq-state/use-hq-capability.ts";
import { Button } from "../ui/button.tsx";
import { Card } from "../ui/card.tsx";
import { SECTION_HEADING_CLASS } from "../ui/section-heading.tsx";
import { AccountRow } from "./account-row.tsx";
import { connectOffer, offerLine, rowActions } from "./account-words.ts";
import { actionCard } from "./action-words.ts";
import { CardIcon } from "./card-icon.tsx";
import { ConfirmCard } from "./confirm-card.tsx";
import { ConnectForm } from "./connect-form.tsx";
import { SignInNotice } from "./sign-in-notice.tsx";

interface ServiceCardProps {
  service: AccountService;
  accounts: readonly ConnectedAccount[];
  /** In a chat the card only helps to sign in; `connect` is false when it is about one account. */
  chat?: { readonly place: string; readonly connect: boolean };
}

/**
 * Keyed by capability id; a capability that isn't here gets the `Cable` icon.
 */
const CAPABILITY_ICON = new Map<string, LucideIcon>([
  ["email", Mail],
  ["calendar", Calendar],
]);

/** Of what agents sent and deleted, beside all that still asks. */
const NEWEST_SHOWN = 3;

const LIST = "flex flex-col divide-y divide-line border-line border-t *:py-3 *:last:pb-0";

/** One outside service with the user's accounts there. */
export function ServiceCard({ service, accounts, chat }: ServiceCardProps) {
  const { title, capabilityId } = service;
  // A card in a chat brings a place of its own, so it and the card outside the chat for the same
  // service don't show each other's sign-in.
  const place = chat?.place ?? service.id;
  // Selects the title itself and not the snapshot, so the card is drawn again only when that text
  // changes. It is undefined until there is a snapshot, and the line under the heading is then
  // left out.
  const capability = useConnectedAccountsStore(
    ({ snapshot }) => snapshot?.capabilities.find(({ id }) => id === capabilityId)?.title,
  );
  const signsInHere = useSignsInHere();
  // Null for a sign-in that another card started, which keeps its notice off this one.
  const signIn = useConnectedAccountsStore(({ signIn }) =>
    signIn?.place === place ? signIn : null,
  );
  const isSignInBusy = useSignInBusy();
  const sayIfLeft = useToastIfLeft();
  const [isFormOpen, setFormOpen] = useState(false);
  const titleId = useId();
  const heading = useRef<HTMLHeadingElement>(null);
  const connectButton = useRef<HTMLButtonElement>(null);
  const notice = useRef<HTMLDivElement>(null);

  const Heading = chat ? "h2" : "h4";
  // Decides twice: only "here" brings the connect button, and `rowActions` gets the same value for
  // what each row may offer.
  const offer = connectOffer(service, signsInHere);
  // Where there is such a line, it also takes the place of "No … accounts yet" on a card without
  // accounts.
  const line = offerLine(service, signsInHere, chat !== undefined);
  // An account that is still signing in doesn't count: with that one alone the button still reads
  // "Connect account", and in a chat it stays the primary one.
  const hasOne = accounts.some(({ status }) => status !== "signing_in");
  const focusHeading = () => heading.current?.focus();

  // Starts a sign-in under this card's place and hands the refusal back to the form or row that
  // asked, which can then deal with it itself.
  const startSignIn: StartSignIn = async (operation) => {
    const refusal = await useConnectedAccountsStore.getState().startSignIn(place, operation);
    // Read from the store again after the wait: the `signIn` of the enclosing render is from
    // before the attempt.
    const { signIn } = useConnectedAccountsStore.getState();
    // The card says it too, but a user who has left it still waits for the browser.
    const hasFailed = signIn?.phase === "unsent";
    sayIfLeft(hasFailed ? `The sign-in to ${title} did not start: ${signIn.message}` : null);
    return refusal;
  };

  // The form calls this when it is done; `started` tells whether a sign-in came of it, and so
  // where the focus goes.
  function closeForm(started: boolean) {
    // The connect button isn't drawn while the form is open. Without the flush its ref would still
    // be null on the next line, and the focus would be lost with the form.
    flushSync(() => setFormOpen(false));
    focusUnlessWriting((started ? notice : connectButton).current);
  }

  return (
    // A chat may hold it many times, and landmarks of one name can't be told apart.
    <Card {...(!chat && { labelledBy: titleId })} className="flex flex-col gap-3 text-ui">
      <header className="flex flex-wrap items-center gap-3">
        {chat && <CardIcon icon={CAPABILITY_ICON.get(capabilityId) ?? Cable} />}
        <div className="min-w-0 grow">
          <Heading
            ref={heading}
            id={titleId}
            tabIndex={-1}
            className={`${SECTION_HEADING_CLASS} outline-none`}
          >
            {title}
          </Heading>
          {capability && <p className="text-ink-faint text-small">{capability}</p>}
        </div>
        {offer === "here" && !isFormOpen && chat?.connect !== false && (
          <Button
            ref={connectButton}
            look={chat && !hasOne ? "primary" : "secondary"}
            disabled={isSignInBusy}
            onClick={() => setFormOpen(true)}
          >
            {hasOne ? "Connect another account" : "Connect account"}
          </Button>
        )}
      </header>
      {isFormOpen && (
        <ConnectForm
          service={service}
          startSignIn={startSignIn}
          usedLabels={accounts.map(({ label }) => label.toLowerCase())}
          onDone={closeForm}
        />
      )}
      {signIn && (
        <SignInNotice signIn={signIn} ref={notice} takesFocus={!isFormOpen} onGone={focusHeading} />
      )}
      {accounts.length > 0 ? (
        <ul aria-label={`${title} accounts`} className={LIST}>
          {accounts.map((account) => (
            <AccountRow
              key={account.id}
              account={account}
              actions={rowActions(account, offer, chat !== undefined)}
              startSignIn={startSignIn}
              primary={chat?.connect === false}
              onGone={focusHeading}
            />
          ))}
        </ul>
      ) : (
        !line && <p className="text-ink-muted">No {title} accounts yet.</p>
      )}
      {!chat && <HeldActions title={title} accounts={accounts} />}
      {line && <p className="text-ink-muted">{line}</p>}
    </Card>
  );
}

/**
 * Lists the actions of these accounts, newest first: the first `newest` of them and, however old,
 * each that still asks. Say there are 50 and the one at index 10 asks. At first 4 show; "Show
 * older" raises `newest` to 30 and then to 300, which shows all 50, and the button turns into
 * "Show fewer", which goes back to 3.
 */
function HeldActions({
  title,
  accounts,
}: {
  title: string;
  accounts: readonly ConnectedAccount[];
}) {
  // Added to this computer's time below, so that `actionCard` judges what still asks by the
  // server's clock.
  const serverOffset = useConnectedAccountsStore((state) => state.serverOffset);
  /** Grows tenfold at each press of "Show older": the years may bring thousands. */
  const [newest, setNewest] = useState(NEWEST_SHOWN);
  // The filter stands outside the selector, which would otherwise give a new array at each call
  // and look like a change every time. As `filter` copies, the sort in place leaves the store's
  // own list as it was.
  const actions = useConnectedAccountsStore(({ snapshot }) => snapshot?.actions)
    ?.filter(({ accountId }) => accounts.some(({ id }) => id === accountId))
    .sort((a, b) => compareText(b.createdAt, a.createdAt));
  // Comes after the hooks, which have to run in the same order at each render. No snapshot and no
  // matching action both draw nothing.
  if (!actions?.length) return null;
  const now = Date.now() + serverOffset;
  const shown = actions.filter(
    (action, index) => index < newest || actionCard(action, undefined, now).asking,
  );
  // Compares with what is really shown, so no button appears when the older ones all still ask.
  // Once the list has been extended the button stays, as the way back.
  const areOlder = shown.length < actions.length;
  return (
    <>
      <ul aria-label={`${title} sends and deletes`} className={LIST}>
        {shown.map((action) => (
          <li key={action.id}>
            <ConfirmCard action={action} place="account" />
          </li>
        ))}
      </ul>
      {(areOlder || newest > NEWEST_SHOWN) && (
        <Button
          look="quiet"
          size="small"
          className="-ml-2 self-start"
          onClick={() => setNewest(areOlder ? newest * 10 : NEWEST_SHOWN)}
        >
          {areOlder ? "Show older" : "Show fewer"}
        </Button>
      )}
    </>
  );
}

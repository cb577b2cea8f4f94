import { Link } from "@tanstack/react-router";
import { ArrowLeft } from "lucide-react";
import { useCallback } from "react";
import { useAccountText } from "../../account/use-account-text.ts";
import { useCreationDraft } from "../../agent-parts/creation/creation-draft.ts";
import {
  accountOfScope,
  isAnotherPerson,
  isSameHq,
  readCreationTarget,
} from "../../agent-parts/creation/creation-target.ts";
import { useRead } from "../../asking/use-read.ts";
import { buttonClass } from "../../ui/button.tsx";

/** The way back to a new agent's draft, if it is of the same user and HQ. */
export function ReturnToCreationDraft() {
  const account = useAccountText();
  const scope = useCreationDraft((draft) => draft.scope);
  const isOwn = scope !== null && !isAnotherPerson(accountOfScope(scope), account);
  const readTarget = useCallback(
    async () => (isOwn ? readCreationTarget(account) : null),
    [isOwn, account],
  );
  const target = useRead(readTarget).value;

  if (!isOwn || !target || !isSameHq(target.scope, scope)) return null;
  return (
    <Link to="/deploy" className={buttonClass()}>
      <ArrowLeft />
      Return to agent draft
    </Link>
  );
}

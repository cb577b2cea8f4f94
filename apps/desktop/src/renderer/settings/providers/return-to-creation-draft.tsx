import { Link } from "@tanstack/react-router";
import { ArrowLeft } from "lucide-react";
import { useAccountText } from "../../account/use-account-text.ts";
import { useCreationDraft } from "../../agent-parts/creation/creation-draft.ts";
import { isAnotherPerson, readCreationTarget } from "../../agent-parts/creation/creation-target.ts";
import { useRead } from "../../asking/use-read.ts";
import { buttonClass } from "../../ui/button.tsx";

/** The way back to a new agent's draft, if it is of the same user and HQ. */
export function ReturnToCreationDraft() {
  const account = useAccountText();
  const { scope, account: author } = useCreationDraft();
  const target = useRead(readCreationTarget).value;

  if (scope === null || target?.scope !== scope || isAnotherPerson(author, account)) return null;
  return (
    <Link to="/deploy" className={buttonClass()}>
      <ArrowLeft />
      Return to agent draft
    </Link>
  );
}

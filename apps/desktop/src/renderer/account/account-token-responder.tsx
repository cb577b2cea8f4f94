import { useEffect, useState } from "react";
import { api } from "../lib/api.ts";
import { createTokenResponder } from "./token-responder.ts";
import { useAccountAuth } from "./use-account-auth.ts";

export function AccountTokenResponder() {
  const auth = useAccountAuth();
  const [responder] = useState(createTokenResponder);

  useEffect(() => responder.update(auth));
  useEffect(
    () =>
      api.onAccountTokenRequest((requestId) => {
        // Unanswered, the main process goes on with the bearer that it has.
        responder.answer(requestId).catch(() => {});
      }),
    [responder],
  );
  return null;
}

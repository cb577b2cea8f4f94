import { useWhileTrue } from "../asking/once-untrue.ts";
import { NoticeBox, type NoticeProps } from "./notice.tsx";

/** Like a `FailureLine`, for what isn't about one control. */
export function FailureNotice({ forget, ...notice }: NoticeProps & { forget?: () => void }) {
  if (!useWhileTrue(notice.children, forget)) return null;
  return <NoticeBox tone="bad" role="alert" {...notice} />;
}

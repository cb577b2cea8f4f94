import { NoticeBox, type NoticeProps } from "./notice.tsx";

/** Like a `FailureLine`, for what isn't about one control. */
export function FailureNotice(notice: NoticeProps) {
  if (!notice.children) return null;
  return <NoticeBox tone="bad" role="alert" {...notice} />;
}

/** Why the last action failed, under the controls that started it. */
export const ErrorLine = ({ error }: { error: string | null }) =>
  error && (
    <p role="alert" className="wrap-anywhere text-bad text-small">
      {error}
    </p>
  );

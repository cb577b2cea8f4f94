/*
 * Shows a notice whose link leads to the settings where remote access is set up.
 */
import { Link } from "@tanstack/react-router";
import { linkClass } from "../../ui/link-button.tsx";
import { Notice } from "../../ui/notice.tsx";

export const SetUpRemoteAccess = () => (
  <Notice>
    <Link to="/settings" className={linkClass}>
      Set up remote access in Settings &gt; General.
    </Link>
  </Notice>
);

import { Notice } from "../ui/notice.tsx";

/** Says so where the way to one of these addresses of an HQ isn't encrypted. */
export function ReadableAddressNote({ addresses }: { addresses: readonly (string | undefined)[] }) {
  if (!addresses.some(isReadable)) return null;
  return (
    <Notice tone="warn" role="status">
      This connection is not encrypted. Others on the network can read your keys, chats and files.
    </Notice>
  );
}

/** What stays on this computer crosses no network. */
function isReadable(address = ""): boolean {
  const { protocol, hostname } = URL.parse(address.trim()) ?? {};
  const isPlain = protocol === "http:" || protocol === "ws:";
  return isPlain && !/^(?:127(?:\.\d+){3}|\[::1\]|(?:.+\.)?localhost)$/.test(hostname ?? "");
}

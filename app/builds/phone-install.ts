/** Manages the download link for phones. Only one link exists at a time: a new one closes the previous one. */
import type { Result } from "../bridge/records.ts";
import { type InstallLink, serveApkOnce } from "./install-server.ts";
import { lanAddresses } from "./lan-address.ts";

const NO_NETWORK =
  "This computer is not on a Wi-Fi or local network, so a phone cannot reach it. Connect to the same Wi-Fi as your phone and try again.";

type Collaborators = {
  /** Called when a link is over: `completed` if a phone has downloaded the file. */
  onOver: (link: { file: string; completed: boolean }) => void;
  addresses?: () => Promise<string[]>;
};

export function createPhoneInstall({ onOver, addresses = () => lanAddresses() }: Collaborators) {
  let current: InstallLink | null = null;
  let latest = 0;

  function stop() {
    latest++;
    current?.close();
  }

  return {
    stop,
    async start(file: string): Promise<Result<{ url: string; expiresAt: number }>> {
      stop();
      const own = latest;
      const [address] = await addresses();
      if (!address) return { ok: false, error: NO_NETWORK };
      const link = await serveApkOnce({
        file,
        address,
        onOver(completed) {
          if (current !== link) return;
          // Forget the link, so that `stop` can't close it: the phone may request the file again.
          current = null;
          onOver({ file, completed });
        },
      });
      if (own !== latest) {
        link.close();
        return { ok: false, error: "The install link was closed." };
      }
      current = link;
      return { ok: true, url: link.url, expiresAt: link.expiresAt };
    },
  };
}

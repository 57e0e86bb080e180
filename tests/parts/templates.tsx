/** The Templates dialog of a workspace whose server first rejects the request for its templates. */
import type { RpcStub } from "capnweb";
import { createRoot } from "react-dom/client";
import type { WorkspaceStub } from "../../app/web/foundation/open-workspace.ts";
import { UiProvider } from "../../app/web/ui/index.ts";
import { TemplatesDialog } from "../../app/web/workspace/templates/templates-dialog.tsx";
import type { Brimlo } from "../../server-api/index.ts";

let tries = 0;
const overseer = {
  async listBlueprints() {
    // The first request sees 0 and fails. Each later one gets an empty list, so a retry leads to a
    // dialog without templates.
    if (tries++ === 0) throw new Error("Something went wrong on the server. Try again.");
    return [];
  },
} as unknown as WorkspaceStub;

document.body.replaceChildren();
// `brimlo` is an empty object, so this setup only suits parts of the dialog that call none of its
// methods.
createRoot(document.body.appendChild(document.createElement("div"))).render(
  <UiProvider>
    <TemplatesDialog
      overseer={overseer}
      brimlo={{} as RpcStub<Brimlo>}
      outputId="document"
      workspace={{ id: "w", title: "Shop" }}
      onClose={() => {}}
    />
  </UiProvider>,
);

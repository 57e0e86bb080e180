import { RpcTarget } from "capnweb";
import type { ConnectorResource, GatekeeperFrame } from "../../server-api/index.ts";
import { framePage } from "./frame-page.ts";
import PAGE from "./picker.html?raw";
import type { Choice } from "./service.ts";

/** The methods that the picker's page can call. They expose only the choices, nothing else of the account. */
class PickerUi extends RpcTarget {
  #title: string;
  #choices: () => Choice[] | null;
  constructor(title: string, choices: () => Choice[] | null) {
    super();
    this.#title = title;
    this.#choices = choices;
  }
  describe() {
    return { title: this.#title, choices: this.#choices() };
  }
}

/** A page where the person selects one resource of a connected account, or enters a URL if the service has no list. */
export const pickerFrame = ({ title }: ConnectorResource, choices: () => Choice[] | null): GatekeeperFrame => ({
  ui: new PickerUi(title, choices),
  iframeHtml: framePage(PAGE),
});

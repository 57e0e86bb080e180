import { RpcTarget } from "capnweb";
import type { ConnectorResource, GatekeeperFrame } from "../../server-api/index.ts";
import { framePage } from "./frame-page.ts";
import PAGE from "./picker.html?raw";
import type { Choice } from "./service.ts";

/** What the picker's page may ask: the choices, and nothing else of the account. */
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

/** A page on which a person picks one resource of a connected account, or writes an address where there is nothing to list. */
export const pickerFrame = ({ title }: ConnectorResource, choices: () => Choice[] | null): GatekeeperFrame => ({
  ui: new PickerUi(title, choices),
  iframeHtml: framePage(PAGE),
});

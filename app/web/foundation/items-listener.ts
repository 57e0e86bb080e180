import { RpcTarget } from "capnweb";

/**
 * Collects the items that a subscription sends. After a reconnect, the old items stay visible until the new session has sent its complete
 * list.
 */
export class ItemsListener<Item extends { id: number }> extends RpcTarget {
  #items = new Map<number, Item>();
  #ready = false;
  #show: ((items: Item[]) => void) | null;
  constructor(show: (items: Item[]) => void) {
    super();
    this.#show = show;
  }
  entry(item: Item) {
    this.#items.set(item.id, item);
    this.#tell();
  }
  removed(id: number) {
    this.#items.delete(id);
    this.#tell();
  }
  ready() {
    this.#ready = true;
    this.#tell();
  }
  cancel() {
    this.#show = null;
  }
  #tell() {
    if (this.#ready) this.#show?.([...this.#items.values()].sort((a, b) => a.id - b.id));
  }
}

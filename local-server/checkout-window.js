/** The payment provider's window, with the names by which pages know it. It shows a page of this server. */
globalThis.Razorpay = class {
  #options;
  #failed = [];
  constructor(options) {
    this.#options = options;
  }
  /**
   * Listeners for other events are dropped silently.
   */
  on(event, listener) {
    if (event === "payment.failed") this.#failed.push(listener);
  }
  open() {
    const { order_id: orderId, handler, modal } = this.#options;
    const pages = "CHECKOUT_PAGES";
    const container = Object.assign(document.createElement("div"), { className: "razorpay-container" });
    container.style.cssText =
      "position: fixed; inset: 0; z-index: 2147483647; display: grid; place-items: center; background: rgb(0 0 0 / 0.5)";
    const frame = Object.assign(document.createElement("iframe"), {
      className: "razorpay-checkout-frame",
      title: "Payment",
      src: pages + encodeURIComponent(orderId),
    });
    frame.style.cssText =
      "width: min(440px, 94vw); height: min(380px, 94vh); border: 0; border-radius: 16px; box-shadow: 0 24px 80px rgb(0 0 0 / 0.4)";
    // The page's message event also delivers what other windows send, so anything not from this
    // payment frame is ignored.
    const hear = ({ source, data }) => {
      if (source !== frame.contentWindow) return;
      if (data?.event === "failed") {
        // A failed payment leaves the frame and the message listener in place, so a later attempt
        // can still end in success.
        for (const listener of this.#failed) listener({ error: { description: data.problem } });
        return;
      }
      // Any other message ends the checkout. With the listener gone, one outcome is reported: the
      // proof for "paid", a dismissal for everything else.
      removeEventListener("message", hear);
      container.remove();
      if (data?.event === "paid") handler(data.proof);
      else modal?.ondismiss?.();
    };
    addEventListener("message", hear);
    frame.addEventListener("load", () => frame.focus());
    container.append(frame);
    document.body.append(container);
  }
};

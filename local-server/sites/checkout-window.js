/** Simulates the payment provider's checkout script, with its global name. The window shows a page of this server. */
globalThis.Razorpay = class {
  #options;
  /**
   * Listeners for failed payments. `on` ignores other events.
   */
  #failed = [];
  constructor(options) {
    this.#options = options;
  }
  on(event, listener) {
    if (event === "payment.failed") this.#failed.push(listener);
  }
  open() {
    // A subscription has no order ID, so its own ID then selects the page.
    const { order_id: orderId = this.#options.subscription_id, handler, modal } = this.#options;
    const pages = "CHECKOUT_PAGES";
    const make = (tag, properties, style) => {
      const element = Object.assign(document.createElement(tag), properties);
      element.style.cssText = style;
      return element;
    };
    const container = make(
      "div",
      { className: "razorpay-container" },
      "position: fixed; inset: 0; z-index: 2147483647; display: grid; place-items: center; background: rgb(0 0 0 / 0.5)",
    );
    const sheet = make(
      "div",
      {},
      `position: relative; width: min(440px, 94vw); height: min(420px, 94vh); border-radius: 16px; overflow: hidden;
       box-shadow: 0 24px 80px rgb(0 0 0 / 0.4); background: light-dark(#f8f8f7, #161615); color: light-dark(#171717, #ececea)`,
    );
    const frame = make(
      "iframe",
      { className: "razorpay-checkout-frame", title: "Payment", src: pages + encodeURIComponent(orderId) },
      "width: 100%; height: 100%; border: 0",
    );
    const close = make(
      "button",
      { type: "button", textContent: "×", title: "Close payment" },
      `position: absolute; top: 12px; right: 12px; width: 32px; height: 32px; border: 0; border-radius: 8px; cursor: pointer;
       font: 22px/1 system-ui, sans-serif; background: none; color: light-dark(#5d5c57, #a6a59f)`,
    );
    close.setAttribute("aria-label", "Close payment");

    // Leaves the window open, so the payer can try again after a declined payment.
    const fail = (description) => {
      for (const listener of this.#failed) listener({ error: { description } });
    };
    // Both listeners are on the shop page's window and outlive the container unless removed. The
    // `true` must match the one at registration, or the key listener would stay and keep
    // swallowing Escape.
    const remove = () => {
      removeEventListener("message", hear);
      removeEventListener("keydown", press, true);
      container.remove();
    };
    const dismiss = () => {
      remove();
      modal?.ondismiss?.();
    };
    /**
     * Count loaded pages and received messages: each page of the server posts one message. A page without one is the browser's own error
     * page.
     */
    let loaded = 0;
    let heard = 0;
    const hear = ({ source, data }) => {
      // Any window can post messages to this one, so those that don't come from the frame are
      // ignored and not counted.
      if (source !== frame.contentWindow) return;
      heard++;
      if (data?.problem) fail(data.problem);
      if (data?.event === "closed") return dismiss();
      if (data?.event !== "paid") return;
      // Removes the window without `dismiss`, so a paid order doesn't also report a cancellation.
      remove();
      handler(data.proof);
    };
    const press = (event) => {
      if (event.key !== "Escape") return;
      // Don't close the dialog below.
      event.stopPropagation();
      dismiss();
    };
    const lookAtPage = () => {
      // If the frame loaded twice but sent one message, 1 < 2 shows that a page failed to report.
      // A window closed during the wait is left alone.
      if (heard >= loaded || !container.isConnected) return;
      const problem = "The payment page can’t be reached. Check whether the purchase went through before you try again.";
      fail(problem);
      const message = make("p", { textContent: problem }, "margin: 0; padding: 64px 32px; font: 14px/1.5 system-ui, sans-serif");
      message.setAttribute("role", "alert");
      // The failed page gives way to the message, while the close button stays and gets the focus
      // for keyboard users.
      frame.replaceWith(message);
      close.focus();
    };
    frame.addEventListener("load", () => {
      loaded++;
      frame.focus();
      // On a slow computer, the page's message arrives after its load event.
      setTimeout(lookAtPage, 3_000);
    });
    // The listeners are set before the container joins the document, because that is when the
    // frame begins to load.
    addEventListener("message", hear);
    // Listens in the capture phase, so Escape is handled before listeners on elements further down
    // see it.
    addEventListener("keydown", press, true);
    close.addEventListener("click", dismiss);
    sheet.append(frame, close);
    container.append(sheet);
    document.body.append(container);
  }
};

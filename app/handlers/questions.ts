import type { WebContents } from "electron";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerQuestionIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  const watched = new WeakSet<WebContents>();
  const detach = (page: WebContents) => services.questions.detach(page.id);

  /** A chat that is gone must not keep a question to itself, and a reload or a crash takes it away like the end of its page. */
  function watch(page: WebContents) {
    if (watched.has(page)) return;
    watched.add(page);
    page.on("did-start-navigation", (event) => {
      if (event.isMainFrame && !event.isSameDocument) detach(page);
    });
    page.on("render-process-gone", () => detach(page));
    page.once("destroyed", () => detach(page));
  }

  handleFromStudio("remote:questions-attach", ({ sender }) => {
    watch(sender);
    return services.questions.attach(sender.id);
  });
  handleFromStudio("remote:questions-detach", ({ sender }) => {
    detach(sender);
    return true;
  });
  handleFromStudio("remote:question-answer", (_message, { id, response, checkboxChecked }) =>
    services.questions.answer(typeof id === "string" ? id : "", Number(response), Boolean(checkboxChecked)),
  );
}

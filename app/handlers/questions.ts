import type { Bridge } from "./bridge.ts";
import { watchPageLifetime } from "./page-lifetime.ts";
import type { ShellServices } from "./services.ts";

export function registerQuestionIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  const detach = (page: number) => services.questions.detach(page);
  // A closed chat must not keep a question to itself.
  const watch = watchPageLifetime(detach);

  handleFromStudio("remote:questions-attach", ({ sender }) => {
    watch(sender);
    return services.questions.attach(sender.id);
  });
  handleFromStudio("remote:questions-detach", ({ sender }) => {
    detach(sender.id);
    return true;
  });
  handleFromStudio("remote:question-answer", (_message, { id, response, checkboxChecked }) =>
    services.questions.answer(typeof id === "string" ? id : "", Number(response), Boolean(checkboxChecked)),
  );
}
